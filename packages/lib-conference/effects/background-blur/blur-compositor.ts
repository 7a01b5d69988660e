import { ShaderCanvas } from './shader-canvas.ts'

/** `texel` is the size of a pixel of the camera's picture. */
const head = `
  in vec2 place;
  out vec4 colour;
  uniform vec2 texel;`

/**
 * The model's mask holds the confidence that a pixel is the person. This shader inverts it and softens its edges,
 * giving the confidence that a pixel is background.
 */
const smoothMask = `${head}
  uniform sampler2D mask;
  void main() {
    float centre = length(texture(mask, place).rgb);
    float sum = 0.0;
    float total = 0.0;
    for (float x = -9.0; x <= 9.0; x += 4.5) {
      for (float y = -9.0; y <= 9.0; y += 4.5) {
        vec4 background = vec4(1.0, 0.0, 0.0, 1.0) - texture(mask, place + vec2(x, y) * texel);
        float difference = centre - length(background.rgb);
        float weight = exp(-difference * difference / 8.0);
        sum += background.a * weight;
        total += weight;
      }
    }
    colour = vec4(sum / total);
  }`

/** A separable Gaussian blur: one pass per axis. Pixels of the person get almost no weight. */
const kernel = `
  float weightOf(float distance) { return exp(-distance * distance / 800.0); }`

const blurRows = `${head}
  ${kernel}
  uniform sampler2D frame;
  uniform sampler2D background;
  void main() {
    vec4 sum = vec4(0.0);
    float total = 0.0;
    for (float x = -10.0; x <= 10.0; x += 2.0) {
      vec2 other = place + vec2(x * texel.x, 0.0);
      float share = texture(background, other).r;
      sum += weightOf(x) * share * vec4(texture(frame, other).rgb, 1.0);
      total += weightOf(x);
    }
    colour = sum / total;
  }`

const composite = `${head}
  ${kernel}
  uniform sampler2D frame;
  uniform sampler2D background;
  uniform sampler2D rows;
  void main() {
    vec4 sharp = texture(frame, place);
    float share = texture(background, place).r;
    colour = sharp;
    if (share < 0.45) return;
    vec4 sum = vec4(0.0);
    for (float y = -10.0; y <= 10.0; y += 2.0) sum += weightOf(y) * texture(rows, place + vec2(0.0, y * texel.y));
    colour = vec4(mix(sharp.rgb, sum.rgb / sum.a, 0.5 + 0.5 * share), 1.0);
  }`

/** Draws camera frames with a blurred background. Until the first mask arrives, everything is blurred. */
export class BlurCompositor {
  readonly #canvas: ShaderCanvas
  readonly #programs
  readonly #layers

  constructor(canvas: HTMLCanvasElement) {
    const shaders = new ShaderCanvas(canvas)
    this.#canvas = shaders
    this.#programs = {
      smoothMask: shaders.createProgram(smoothMask, ['mask']),
      blurRows: shaders.createProgram(blurRows, ['frame', 'background']),
      composite: shaders.createProgram(composite, ['frame', 'background', 'rows']),
    }
    const [mask, background, frame, rows] = Array.from({ length: 4 }, () => shaders.createLayer())
    this.#layers = { mask: mask!, background: background!, frame: frame!, rows: rows! }
  }

  setMask(picture: TexImageSource): void {
    const { mask, background } = this.#layers
    this.#canvas.fill(mask, picture)
    this.#canvas.drawLayer(background, ...this.#sizeOver(4), this.#programs.smoothMask, [mask])
  }

  draw(picture: TexImageSource): void {
    const { frame, background, rows } = this.#layers
    this.#canvas.fill(frame, picture)
    this.#canvas.drawLayer(rows, ...this.#sizeOver(2), this.#programs.blurRows, [frame, background])
    this.#canvas.draw(this.#programs.composite, [frame, background, rows])
  }

  #sizeOver(divisor: number): [width: number, height: number] {
    const { width, height } = this.#canvas.canvas
    return [Math.ceil(width / divisor), Math.ceil(height / divisor)]
  }
}
