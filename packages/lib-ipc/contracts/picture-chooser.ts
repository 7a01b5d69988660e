import { defineService } from '../rpc/service-descriptor.ts'

/** Served to the settings dialog alone. The page never names a path, so it can read only what the user chooses. */
export interface PictureChooser {
  /** The chosen file's content, which is empty if the file is unreadable or too large; null if the user cancels. */
  choosePicture(): Promise<Uint8Array<ArrayBuffer> | null>
}

export const pictureChooser = defineService<PictureChooser>('picture-chooser', { choosePicture: 'function' })
