export interface DesktopCaptureSource {
  id: string
  name: string
  thumbnailDataURL: string
  display_id: string
}
