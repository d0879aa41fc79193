/*
 * Draws YUV frames with WebGL, leaving the colour conversion to the fragment shader. Each plane of
 * a frame is uploaded to a texture of its own, and a rectangle over the whole canvas samples all
 * three. Textures and the rectangle are made once, while the shader program is rebuilt when the
 * frame height calls for another colour matrix. If the canvas gives no WebGL context, the CPU
 * renderer takes over.
 */
import { createCpuYuvRenderer } from './cpu-renderer'
import {
  type FrameRenderer,
  i420Layout,
  isDrawableFrame,
  LIMITED_RANGE,
  type YuvMatrix,
  yuvMatrixFor,
  yuvToRgbRows,
} from './i420'

/**
 * Four corners as x and y, in the order of a triangle strip: bottom left, bottom right, top left,
 * top right.
 */
const QUAD = new Float32Array([-1, -1, 1, -1, -1, 1, 1, 1])
/**
 * The order is that of the planes in `i420Layout` and also gives the texture units. The names must
 * match those used in the shader's `main`.
 */
const SAMPLERS = ['planeY', 'planeU', 'planeV']

// The first row of a frame is its top, but the first row of a texture is its bottom.
const VERTEX_SHADER = `
attribute vec2 position;
varying vec2 place;
void main() {
  place = vec2((position.x + 1.0) / 2.0, (1.0 - position.y) / 2.0);
  gl_Position = vec4(position, 0.0, 1.0);
}`

/**
 * The matrix is written into the source as constants, so another matrix needs another program.
 */
function fragmentShader(matrix: YuvMatrix): string {
  const { black, lumaSpan, neutral, chromaSpan } = LIMITED_RANGE
  // `toFixed` also gives whole weights a decimal point: 1 becomes 1.000000. This shader language
  // does not turn integers into floats.
  const rows = yuvToRgbRows(matrix).map(
    (row) => `dot(yuv, vec3(${row.map((weight) => weight.toFixed(6)).join(', ')}))`,
  )
  // A sample comes as 0 to 1, so it is scaled back to its byte first: 235 gives (235 - 16) / 219 =
  // 1. The `.0` after the range values works only while they are whole numbers.
  return `
precision mediump float;
varying vec2 place;
uniform sampler2D ${SAMPLERS.join(', ')};
void main() {
  vec3 yuv = vec3(
    (texture2D(planeY, place).r * 255.0 - ${black}.0) / ${lumaSpan}.0,
    (texture2D(planeU, place).r * 255.0 - ${neutral}.0) / ${chromaSpan}.0,
    (texture2D(planeV, place).r * 255.0 - ${neutral}.0) / ${chromaSpan}.0
  );
  gl_FragColor = vec4(clamp(vec3(${rows.join(', ')}), 0.0, 1.0), 1.0);
}`
}

/** Draws frames with WebGL, or without it where the canvas has none. */
export function createYuvRenderer(canvas: HTMLCanvasElement): FrameRenderer {
  const gl = canvas.getContext('webgl', { preserveDrawingBuffer: false })
  // A failed request leaves the canvas without a context, so the CPU renderer can still ask for a
  // 2D one.
  if (!gl) return createCpuYuvRenderer(canvas)
  const textures = SAMPLERS.map(() => gl.createTexture())
  const quad = gl.createBuffer()
  // It stays bound, because `buildProgram` points the `position` attribute at whatever buffer is
  // bound.
  gl.bindBuffer(gl.ARRAY_BUFFER, quad)
  gl.bufferData(gl.ARRAY_BUFFER, QUAD, gl.STATIC_DRAW)
  // Rows of U and V can have any length.
  gl.pixelStorei(gl.UNPACK_ALIGNMENT, 1)
  let program: { matrix: YuvMatrix; handle: WebGLProgram } | undefined
  // The size that the textures have room for. Zero matches no drawable frame, so the first one
  // allocates.
  let drawn = { width: 0, height: 0 }

  return {
    kind: 'webgl',
    draw(frame) {
      if (!isDrawableFrame(frame)) return
      const { width, height, data } = frame
      if (canvas.width !== width || canvas.height !== height)
        Object.assign(canvas, { width, height })
      gl.viewport(0, 0, width, height)
      const matrix = yuvMatrixFor(height)
      // Going from a height of 718 to 720 changes the matrix and so the program.
      if (program?.matrix !== matrix) {
        if (program) gl.deleteProgram(program.handle)
        program = { matrix, handle: buildProgram(gl, matrix) }
      }
      const isSameSize = drawn.width === width && drawn.height === height
      for (const [unit, plane] of i420Layout(width, height).planes.entries()) {
        // A view, not a copy. At 320×240, U starts at 76,800 and V at 96,000, each 19,200 bytes
        // long.
        const bytes = data.subarray(plane.offset, plane.offset + plane.width * plane.height)
        gl.activeTexture(gl.TEXTURE0 + unit)
        gl.bindTexture(gl.TEXTURE_2D, textures[unit]!)
        const format = [gl.LUMINANCE, gl.UNSIGNED_BYTE, bytes] as const
        // Storage of the right size is overwritten in place; only a new size allocates again.
        if (isSameSize)
          gl.texSubImage2D(gl.TEXTURE_2D, 0, 0, 0, plane.width, plane.height, ...format)
        else allocate(gl, plane, format)
      }
      drawn = { width, height }
      gl.drawArrays(gl.TRIANGLE_STRIP, 0, 4)
    },
    dispose() {
      for (const texture of textures) gl.deleteTexture(texture)
      gl.deleteBuffer(quad)
      if (program) gl.deleteProgram(program.handle)
    },
  }
}

/**
 * Works on the texture that is bound at the time, so the caller binds it first.
 */
function allocate(
  gl: WebGLRenderingContext,
  { width, height }: { width: number; height: number },
  [format, type, bytes]: readonly [number, number, Uint8Array],
): void {
  gl.texImage2D(gl.TEXTURE_2D, 0, format, width, height, 0, format, type, bytes)
  // WebGL 1 samples a texture whose sides are not powers of two as black unless it uses no mipmaps
  // and is clamped at the edges. Linear filtering also smooths the half-size colour planes.
  for (const filter of [gl.TEXTURE_MIN_FILTER, gl.TEXTURE_MAG_FILTER])
    gl.texParameteri(gl.TEXTURE_2D, filter, gl.LINEAR)
  for (const axis of [gl.TEXTURE_WRAP_S, gl.TEXTURE_WRAP_T])
    gl.texParameteri(gl.TEXTURE_2D, axis, gl.CLAMP_TO_EDGE)
}

/**
 * Leaves the new program in use, with its attribute and samplers set, so the caller can draw at
 * once.
 */
function buildProgram(gl: WebGLRenderingContext, matrix: YuvMatrix): WebGLProgram {
  const program = gl.createProgram()
  const sources = [
    [gl.VERTEX_SHADER, VERTEX_SHADER],
    [gl.FRAGMENT_SHADER, fragmentShader(matrix)],
  ] as const
  for (const [type, source] of sources) {
    const shader = gl.createShader(type)!
    gl.shaderSource(shader, source)
    gl.compileShader(shader)
    gl.attachShader(program, shader)
    // It lives as long as the program.
    gl.deleteShader(shader)
  }
  gl.linkProgram(program)
  // Must come before the samplers are set, as `uniform1i` writes to the program in use.
  gl.useProgram(program)
  const position = gl.getAttribLocation(program, 'position')
  gl.enableVertexAttribArray(position)
  gl.vertexAttribPointer(position, 2, gl.FLOAT, false, 0, 0)
  for (const [unit, name] of SAMPLERS.entries())
    gl.uniform1i(gl.getUniformLocation(program, name), unit)
  return program
}
