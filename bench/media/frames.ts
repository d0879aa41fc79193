/*
 * Measures how long 300 video frames take to convert from YUV to RGB and draw, once with WebGL and
 * once on the CPU. Both renderers run through the same loop over four prepared frames, and each is
 * set beside a minimal version of the same conversion. Because WebGL works asynchronously, the
 * WebGL timings are closed by a pixel read that waits for the queue.
 */
import { createCpuYuvRenderer } from '@/media/video/frames/cpu-renderer'
import { type FrameRenderer, i420Layout, yuvToRgbRows } from '@/media/video/frames/i420'
import { createYuvRenderer } from '@/media/video/frames/yuv-renderer'
import { bench } from '../bench'

const FRAMES = 300
const [WIDTH, HEIGHT] = [1280, 720]
const { planes, bytes } = i420Layout(WIDTH, HEIGHT)

const frames = Array.from({ length: 4 }, () => {
  const data = new Uint8Array(bytes)
  // One getRandomValues call fills at most 65,536 bytes, so the frame is filled piece by piece.
  // subarray clamps its end, which makes a shorter last piece harmless.
  for (let at = 0; at < bytes; at += 65_536) crypto.getRandomValues(data.subarray(at, at + 65_536))
  return { width: WIDTH, height: HEIGHT, data }
})

const newCanvas = () =>
  Object.assign(document.createElement('canvas'), { width: WIDTH, height: HEIGHT })

/**
 * Cycles through the four frames, so two draws in a row never get the same data: draw 4 uses frame
 * 0 again, and draw 299 uses frame 3.
 */
function drawAll(draw: (frame: (typeof frames)[number]) => void): void {
  for (let at = 0; at < FRAMES; at++) draw(frames[at % frames.length]!)
}

function drawWith(create: (canvas: HTMLCanvasElement) => FrameRenderer): number {
  const canvas = newCanvas()
  const renderer = create(canvas)
  // One frame is drawn and waited for before the clock starts, so setup done on the first draw is
  // not measured.
  renderer.draw(frames[0]!)
  finish(canvas)
  const start = performance.now()
  drawAll((frame) => renderer.draw(frame))
  finish(canvas)
  return performance.now() - start
}

/** WebGL only queues its work, and reading a pixel waits for it. */
function finish(canvas: HTMLCanvasElement): void {
  // A canvas that already has a 2d context returns null here, and the call then does nothing.
  const gl = canvas.getContext('webgl')
  gl?.readPixels(0, 0, 1, 1, gl.RGBA, gl.UNSIGNED_BYTE, new Uint8Array(4))
}

export default bench({
  in: 'chromium',
  measures: [
    {
      name: `${FRAMES} frames of ${WIDTH} × ${HEIGHT} with WebGL`,
      atMost: 1.2,
      bare: drawBareTextures,
      ours: () => drawWith(createYuvRenderer),
    },
    {
      name: `${FRAMES} frames of ${WIDTH} × ${HEIGHT} without WebGL`,
      atMost: 1.2,
      bare: drawBarePixels,
      ours: () => drawWith(createCpuYuvRenderer),
    },
  ],
})

/** Uploads three textures and draws one quad with the plainest shader for each frame. */
function drawBareTextures(): number {
  const canvas = newCanvas()
  const gl = canvas.getContext('webgl')!
  const program = gl.createProgram()
  // Turns each matrix row into the text of a GLSL vec3, so the weights are constants in the
  // shader.
  const [red, green, blue] = yuvToRgbRows('709').map(
    (row) => `vec3(${row.map((weight) => weight.toFixed(6)).join()})`,
  )
  // The vertex shader maps corners from -1..1 to texture coordinates 0..1. The fragment shader's
  // 0.0627 and 0.502 are 16/255 and 128/255, the offsets that drawBarePixels subtracts from whole
  // bytes.
  for (const [type, source] of [
    [
      gl.VERTEX_SHADER,
      'attribute vec2 p; varying vec2 at; void main() { at = p * 0.5 + 0.5; gl_Position = vec4(p, 0, 1); }',
    ],
    [
      gl.FRAGMENT_SHADER,
      `precision mediump float; varying vec2 at; uniform sampler2D a, b, c; void main() {
        vec3 yuv = vec3(texture2D(a, at).r, texture2D(b, at).r, texture2D(c, at).r) - vec3(0.0627, 0.502, 0.502);
        gl_FragColor = vec4(dot(yuv, ${red}), dot(yuv, ${green}), dot(yuv, ${blue}), 1); }`,
    ],
  ] as const) {
    const shader = gl.createShader(type)!
    gl.shaderSource(shader, source)
    gl.compileShader(shader)
    gl.attachShader(program, shader)
  }
  gl.linkProgram(program)
  gl.useProgram(program)
  gl.bindBuffer(gl.ARRAY_BUFFER, gl.createBuffer())
  gl.bufferData(gl.ARRAY_BUFFER, new Float32Array([-1, -1, 1, -1, -1, 1, 1, 1]), gl.STATIC_DRAW)
  gl.enableVertexAttribArray(0)
  gl.vertexAttribPointer(0, 2, gl.FLOAT, false, 0, 0)
  // Plane, texture unit and sampler share one index: plane 0 is on unit 0 and is read as "a".
  for (const [unit, { width, height }] of planes.entries()) {
    gl.activeTexture(gl.TEXTURE0 + unit)
    gl.bindTexture(gl.TEXTURE_2D, gl.createTexture())
    const format = [gl.LUMINANCE, gl.UNSIGNED_BYTE, null] as const
    // null reserves the storage without filling it, so each frame can overwrite it with
    // texSubImage2D and allocate nothing.
    gl.texImage2D(gl.TEXTURE_2D, 0, gl.LUMINANCE, width, height, 0, ...format)
    // The default filter expects mipmaps, and WebGL 1 cannot repeat textures whose sides are not
    // powers of two. Without these settings the textures would be incomplete and read as black.
    gl.texParameteri(gl.TEXTURE_2D, gl.TEXTURE_MIN_FILTER, gl.LINEAR)
    gl.texParameteri(gl.TEXTURE_2D, gl.TEXTURE_WRAP_S, gl.CLAMP_TO_EDGE)
    gl.texParameteri(gl.TEXTURE_2D, gl.TEXTURE_WRAP_T, gl.CLAMP_TO_EDGE)
    gl.uniform1i(gl.getUniformLocation(program, 'abc'[unit]!), unit)
  }
  finish(canvas)
  const start = performance.now()
  drawAll(({ data }) => {
    for (const [unit, { offset, width, height }] of planes.entries()) {
      gl.activeTexture(gl.TEXTURE0 + unit)
      // A view into the frame, so no bytes are copied before the upload.
      const plane = data.subarray(offset, offset + width * height)
      const format = [gl.LUMINANCE, gl.UNSIGNED_BYTE, plane] as const
      gl.texSubImage2D(gl.TEXTURE_2D, 0, 0, 0, width, height, ...format)
    }
    gl.drawArrays(gl.TRIANGLE_STRIP, 0, 4)
  })
  finish(canvas)
  return performance.now() - start
}

/** Converts each pixel by the formula, and puts the result on the canvas. */
function drawBarePixels(): number {
  const context = newCanvas().getContext('2d')!
  const pixels = context.createImageData(WIDTH, HEIGHT)
  const out = pixels.data
  const [, u, v] = planes
  const start = performance.now()
  drawAll(({ data }) => {
    for (let row = 0, at = 0; row < HEIGHT; row++)
      for (let column = 0; column < WIDTH; column++, at++) {
        // Four pixels share one chroma sample. Row 3, column 5 has its light at 3 × 1280 + 5 =
        // 3845 and its chroma at 1 × 640 + 2 = 642.
        const chroma = (row >> 1) * u.width + (column >> 1)
        const light = (data[at]! - 16) * 1.164
        const cb = data[u.offset + chroma]! - 128
        const cr = data[v.offset + chroma]! - 128
        // The array is clamped, so values outside 0 to 255 need no check: light 254.9 with cr 127
        // gives about 482.6 and is stored as 255.
        out[at * 4] = light + 1.793 * cr
        out[at * 4 + 1] = light - 0.213 * cb - 0.533 * cr
        out[at * 4 + 2] = light + 2.112 * cb
        out[at * 4 + 3] = 255
      }
    context.putImageData(pixels, 0, 0)
  })
  return performance.now() - start
}
