// Writes a picture of the display that DISPLAY names: npm run picture FILE.png
import { writeFile } from 'node:fs/promises'
import { thumbnail } from '@orvelle/shell/parts/thumbnail.ts'
import { xDisplay } from '@orvelle/shell/x11/x-display.ts'

const file = process.argv[2] ?? 'screen.png'
const x = await xDisplay()
const size = { width: x.screen.pixel_width, height: x.screen.pixel_height }
const picture = await thumbnail(x, x.root, { x: 0, y: 0, ...size }, size)
await writeFile(file, picture.toPNG())
console.log(`${file}: ${size.width} × ${size.height}`)
x.client.terminate()
