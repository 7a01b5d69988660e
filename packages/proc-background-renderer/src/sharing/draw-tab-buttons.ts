import type { ButtonPicture, SharingTabLooks, SharingTabRequest } from '@orvelle/lib-ipc/contracts/sharing-tab.ts'
import { drawings, type IconName } from '@orvelle/lib-components/icons/drawings.ts'
import { type ColorVariant, colorForId, numericColorForId, textColorForId } from '@orvelle/lib-design/user-colors.ts'

// In pixels at scale 1
const height = 28
const margin = 3
const padding = 10
const iconSize = 14
const iconGap = 6
const radius = 6
const font = "500 12.5px 'IBM Plex Sans'"
/** For a user whose colour isn't known yet. */
const neutral = { regular: '#515151', dark: '#303030' }

const buttons: Record<SharingTabRequest, { icon: IconName; text: string }> = {
  StartSharing: { icon: 'Screen', text: 'Share' },
  StopSharing: { icon: 'CloseIcon', text: 'Stop sharing' },
  StartDrawing: { icon: 'Pencil', text: 'Draw' },
  StopDrawing: { icon: 'Pencil', text: 'Stop drawing' },
  AllowRemoteControl: { icon: 'CursorIcon', text: 'Control' },
  PreventRemoteControl: { icon: 'CursorIcon', text: 'Stop control' },
  RequestFollow: { icon: 'Following', text: 'Ask to follow' },
}

/** Draws the sharing tab's buttons in the user's colour, for the display's scale. */
export async function drawTabButtons(colorId: number, scale: number): Promise<SharingTabLooks> {
  await import('@orvelle/lib-design/fonts/ibm-plex.css')
  await document.fonts.load(font)
  const look = (request: SharingTabRequest) => ({
    plain: draw(request, colorId, 'regular', scale),
    pointed: draw(request, colorId, 'dark', scale),
  })
  const names = Object.keys(buttons) as SharingTabRequest[]
  return {
    buttons: Object.fromEntries(names.map((name) => [name, look(name)])) as SharingTabLooks['buttons'],
    colour: colorId < 0 ? parseInt(neutral.regular.slice(1), 16) : numericColorForId(colorId),
  }
}

function draw(request: SharingTabRequest, colorId: number, variant: ColorVariant, scale: number): ButtonPicture {
  const { icon, text } = buttons[request]
  const canvas = new OffscreenCanvas(1, 1)
  const context = canvas.getContext('2d', { willReadFrequently: true })!
  context.font = font
  const width = Math.ceil(2 * (margin + padding) + iconSize + iconGap + context.measureText(text).width)
  canvas.width = Math.round(width * scale)
  canvas.height = Math.round(height * scale)
  context.scale(scale, scale)

  // The shadow sets the button off from a window of the same colour.
  context.shadowColor = 'rgb(0 0 0 / 40%)'
  context.shadowBlur = margin * scale
  context.fillStyle = colorId < 0 ? neutral[variant] : colorForId(colorId, variant)
  context.beginPath()
  context.roundRect(margin, margin, width - 2 * margin, height - 2 * margin, radius)
  context.fill()
  context.shadowColor = 'transparent'

  const textColor = textColorForId(colorId)
  context.fillStyle = context.strokeStyle = textColor
  context.font = font
  context.textBaseline = 'middle'
  context.fillText(text, margin + padding + iconSize + iconGap, height / 2 + 0.5)

  const { size, shapes } = drawings[icon]
  const iconScale = iconSize / Math.max(...size)
  context.translate(margin + padding, (height - iconSize) / 2)
  context.scale(iconScale, iconScale)
  context.lineCap = context.lineJoin = 'round'
  for (const { path, fill, stroke, width: lineWidth = 1 } of shapes) {
    context.lineWidth = lineWidth
    if (fill !== 'none') context.fill(new Path2D(path), 'evenodd')
    if (stroke !== 'none') context.stroke(new Path2D(path))
  }
  const { data: pixels } = context.getImageData(0, 0, canvas.width, canvas.height)
  return { width: canvas.width, height: canvas.height, pixels: new Uint8Array(pixels.buffer) }
}
