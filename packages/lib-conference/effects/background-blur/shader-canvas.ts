/** A texture that shaders sample or draw into. */
export interface Layer {
  texture: WebGLTexture
  width: number
  height: number
}

const vertexShader = `
  layout(location = 0) in vec2 corner;
  uniform float direction;
  out vec2 place;
  void main() {
    place = vec2(corner.x + 1.0, direction * corner.y + 1.0) / 2.0;
    gl_Position = vec4(corner, 0.0, 1.0);
  }`

/**
 * Runs fragment shaders on a canvas and on offscreen layers. Their `place` input goes from 0 to 1, from the top left.
 */
export class ShaderCanvas {
  readonly canvas: HTMLCanvasElement
  readonly #gl: WebGL2RenderingContext
  readonly #framebuffer: WebGLFramebuffer

  constructor(canvas: HTMLCanvasElement) {
    const gl = canvas.getContext('webgl2', { alpha: false, desynchronized: true })
    if (!gl) throw new Error('Cannot get context for output canvas')
    this.canvas = canvas
    this.#gl = gl
    this.#framebuffer = gl.createFramebuffer()
    gl.bindBuffer(gl.ARRAY_BUFFER, gl.createBuffer())
    gl.bufferData(gl.ARRAY_BUFFER, new Float32Array([-1, -1, 1, -1, -1, 1, 1, 1]), gl.STATIC_DRAW)
    gl.enableVertexAttribArray(0)
    gl.vertexAttribPointer(0, 2, gl.FLOAT, false, 0, 0)
  }

  /** `layerNames` are the shader's sampler names, in the order of the layers passed when drawing. */
  createProgram(fragmentShader: string, layerNames: string[]): WebGLProgram {
    const gl = this.#gl
    const program = gl.createProgram()
    gl.attachShader(program, this.#compile(gl.VERTEX_SHADER, vertexShader))
    gl.attachShader(program, this.#compile(gl.FRAGMENT_SHADER, fragmentShader))
    gl.linkProgram(program)
    if (!gl.getProgramParameter(program, gl.LINK_STATUS)) {
      throw new Error(gl.getProgramInfoLog(program) ?? 'Unknown error')
    }
    gl.useProgram(program)
    layerNames.forEach((name, unit) => gl.uniform1i(gl.getUniformLocation(program, name), unit))
    return program
  }

  /** A new layer is white. */
  createLayer(): Layer {
    const gl = this.#gl
    const layer = { texture: gl.createTexture(), width: 1, height: 1 }
    gl.bindTexture(gl.TEXTURE_2D, layer.texture)
    gl.texParameteri(gl.TEXTURE_2D, gl.TEXTURE_MIN_FILTER, gl.LINEAR)
    gl.texParameteri(gl.TEXTURE_2D, gl.TEXTURE_WRAP_S, gl.CLAMP_TO_EDGE)
    gl.texParameteri(gl.TEXTURE_2D, gl.TEXTURE_WRAP_T, gl.CLAMP_TO_EDGE)
    gl.texImage2D(gl.TEXTURE_2D, 0, gl.RGBA, 1, 1, 0, gl.RGBA, gl.UNSIGNED_BYTE, new Uint8Array(4).fill(255))
    return layer
  }

  fill(layer: Layer, picture: TexImageSource): void {
    const gl = this.#gl
    gl.bindTexture(gl.TEXTURE_2D, layer.texture)
    gl.texImage2D(gl.TEXTURE_2D, 0, gl.RGBA, gl.RGBA, gl.UNSIGNED_BYTE, picture)
  }

  /** Draws into the layer, resizing it first if needed. */
  drawLayer(target: Layer, width: number, height: number, program: WebGLProgram, layers: Layer[]): void {
    const gl = this.#gl
    if (target.width !== width || target.height !== height) {
      Object.assign(target, { width, height })
      gl.bindTexture(gl.TEXTURE_2D, target.texture)
      gl.texImage2D(gl.TEXTURE_2D, 0, gl.RGBA, width, height, 0, gl.RGBA, gl.UNSIGNED_BYTE, null)
    }
    gl.bindFramebuffer(gl.FRAMEBUFFER, this.#framebuffer)
    gl.framebufferTexture2D(gl.FRAMEBUFFER, gl.COLOR_ATTACHMENT0, gl.TEXTURE_2D, target.texture, 0)
    this.#draw(program, layers, width, height, 1)
    gl.bindFramebuffer(gl.FRAMEBUFFER, null)
  }

  draw(program: WebGLProgram, layers: Layer[]): void {
    this.#draw(program, layers, this.canvas.width, this.canvas.height, -1)
  }

  /** `direction` flips the y axis: a canvas's origin is at the bottom, a texture's at the top. */
  #draw(program: WebGLProgram, layers: Layer[], width: number, height: number, direction: 1 | -1): void {
    const gl = this.#gl
    gl.useProgram(program)
    gl.viewport(0, 0, width, height)
    gl.uniform1f(gl.getUniformLocation(program, 'direction'), direction)
    gl.uniform2f(gl.getUniformLocation(program, 'texel'), 1 / this.canvas.width, 1 / this.canvas.height)
    layers.forEach(({ texture }, unit) => {
      gl.activeTexture(gl.TEXTURE0 + unit)
      gl.bindTexture(gl.TEXTURE_2D, texture)
    })
    gl.activeTexture(gl.TEXTURE0)
    gl.drawArrays(gl.TRIANGLE_STRIP, 0, 4)
  }

  #compile(type: GLenum, source: string): WebGLShader {
    const gl = this.#gl
    const shader = gl.createShader(type)
    if (!shader) throw new Error("Couldn't create shader")
    gl.shaderSource(shader, `#version 300 es\nprecision highp float;\n${source}`)
    gl.compileShader(shader)
    if (!gl.getShaderParameter(shader, gl.COMPILE_STATUS)) throw new Error(`${gl.getShaderInfoLog(shader)}\n${source}`)
    return shader
  }
}
