import { drawings, type IconName } from '@orvelle/lib-components/icons/drawings.ts'
import { colorForId, textColorForId } from '@orvelle/lib-design/user-colors.ts'
import type { ButtonPicture, SharingTabLooks, SharingTabRequest } from '@orvelle/lib-ipc/contracts/sharing-tab.ts'
import { mapValues } from 'es-toolkit'

// In pixels at scale 1
const height = 28
const margin = 3
const padding = 10
const iconSize = 14
const iconGap = 6
const radius = 6
const font = "500 12.5px 'IBM Plex Sans'"
/** The colour of all that begins a share. The tutorial shows a drawing of this button. */
const accent = { plain: '#ffd445', pointed: '#ffc812', text: '#252525' }
/** For a user whose colour isn't known yet. */
const neutral = { plain: '#515151', pointed: '#303030', text: '#ffffff' }

interface Button {
  icon: IconName
  text?: string
}

const buttons: Record<SharingTabRequest, Button> = {
  StartSharing: { icon: 'Screen', text: 'Share Window' },
  StopSharing: { icon: 'CloseIcon', text: 'Stop sharing' },
  StartDrawing: { icon: 'Pencil', text: 'Draw' },
  StopDrawing: { icon: 'Pencil', text: 'Stop drawing' },
  AllowRemoteControl: { icon: 'CursorIcon', text: 'Control' },
  PreventRemoteControl: { icon: 'CursorIcon', text: 'Stop control' },
  RequestFollow: { icon: 'Following', text: 'Ask to follow' },
}

/** Draws the sharing tab's buttons for the display's scale. All but the first are in the user's colour. */
export async function drawTabButtons(colorId: number, scale: number): Promise<SharingTabLooks> {
  await import('@orvelle/lib-design/fonts/ibm-plex.css')
  await document.fonts.load(font)
  const own =
    colorId < 0
      ? neutral
      : { plain: colorForId(colorId), pointed: colorForId(colorId, 'dark'), text: textColorForId(colorId) }
  return mapValues(buttons, (button, request) => {
    const { plain, pointed, text } = request === 'StartSharing' ? accent : own
    return {
      plain: draw(button, plain, text, scale),
      pointed: draw(button, pointed, text, scale),
      folded: draw({ icon: button.icon }, plain, text, scale),
    }
  })
}

function draw({ icon, text }: Button, fill: string, textColor: string, scale: number): ButtonPicture {
  const canvas = new OffscreenCanvas(1, 1)
  const context = canvas.getContext('2d', { willReadFrequently: true })!
  context.font = font
  const textWidth = text ? iconGap + context.measureText(text).width : 0
  const width = Math.ceil(2 * (margin + padding) + iconSize + textWidth)
  canvas.width = Math.round(width * scale)
  canvas.height = Math.round(height * scale)
  context.scale(scale, scale)

  // The shadow sets the button off from a window of the same colour.
  context.shadowColor = 'rgb(0 0 0 / 40%)'
  context.shadowBlur = margin * scale
  context.fillStyle = fill
  context.beginPath()
  context.roundRect(margin, margin, width - 2 * margin, height - 2 * margin, radius)
  context.fill()
  context.shadowColor = 'transparent'

  context.fillStyle = context.strokeStyle = textColor
  context.font = font
  context.textBaseline = 'middle'
  if (text) context.fillText(text, margin + padding + iconSize + iconGap, height / 2 + 0.5)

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
