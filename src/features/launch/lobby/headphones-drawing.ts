/*
 * Builds the headphone mesh one part per timer task, then opens WebGL on the given canvas, loads
 * the parts into a single buffer and draws them, turning once if asked. Finished parts stay in a
 * module-level array, so a later drawing in the same page or worker goes on from what is already
 * built. Until the context exists, resize and settle just store their values, and the first draw
 * picks them up. The caller learns of the first picture, or of failure, through its callback.
 */
import { buildPart, CORNER_NUMBERS, HEADPHONE_PARTS } from './headphones-mesh'
import { CORNER_SHADER, LIGHT_SHADER } from './headphones-shaders'

export interface PictureSize {
  width: number
  height: number
  /** Pixels for each of the page's. */
  ratio: number
}

export interface DrawingOrder {
  size: PictureSize
  /** They turn around once, and settle. */
  isTurning: boolean
}

/** "lost": nothing can be drawn, or no longer. */
export type DrawingNews = 'drawn' | 'lost'

export interface HeadphonesDrawing {
  resize(size: PictureSize): void
  /** Ends the turn at once. */
  settle(): void
  stop(): void
}

const INTRO_MS = 2600
const FLOATS = Float32Array.BYTES_PER_ELEMENT
const { sin, cos, PI } = Math
/**
 * Its length is also the index of the next part to build, so a drawing stopped halfway leaves its
 * finished parts to the next one.
 */
const builtParts: Float32Array<ArrayBuffer>[] = []

/** Fast at first, then it settles: the curve from (0.23, 1) to (0.32, 1). */
function ease(share: number): number {
  const curve = (t: number, a: number, b: number): number =>
    3 * (1 - t) ** 2 * t * a + 3 * (1 - t) * t ** 2 * b + t ** 3
  // Halves the range to find the t whose x equals the share; 14 halvings leave it 1/16384 wide.
  // That t then gives the height.
  let [low, high] = [0, 1]
  for (let step = 0; step < 14; step++) {
    const middle = (low + high) / 2
    if (curve(middle, 0.23, 0.32) < share) low = middle
    else high = middle
  }
  // The search ends just short of 1. Without the exact 1 here, turn() would ask for frames for
  // ever.
  return share >= 1 ? 1 : curve((low + high) / 2, 1, 1)
}

/** One turn around, then seen a little from the side and from above. By columns. */
function rotationAt(progress: number): number[] {
  // At progress 0 the yaw is a full circle short of its final 0.76, so both ends face the same
  // way, while the pitch goes from 0.04 to -0.16.
  const yaw = 0.76 - 2 * PI * (1 - progress)
  const pitch = -0.16 + 0.2 * (1 - progress)
  const [sy, cy, sp, cp] = [sin(yaw), cos(yaw), sin(pitch), cos(pitch)]
  return [cy, sp * sy, -cp * sy, 0, cp, sp, sy, -sp * cy, cp * cy]
}

/**
 * A shader that doesn't compile also makes the link fail, so the one status check at the end
 * covers both.
 */
function createProgram(gl: WebGLRenderingContext): WebGLProgram | null {
  const program = gl.createProgram()
  for (const [type, source] of [
    [gl.VERTEX_SHADER, CORNER_SHADER],
    [gl.FRAGMENT_SHADER, LIGHT_SHADER],
  ] as const) {
    const shader = gl.createShader(type)
    if (!shader) return null
    gl.shaderSource(shader, source)
    gl.compileShader(shader)
    gl.attachShader(program, shader)
  }
  gl.linkProgram(program)
  return gl.getProgramParameter(program, gl.LINK_STATUS) ? program : null
}

function loadParts(gl: WebGLRenderingContext, program: WebGLProgram): void {
  const bytes = builtParts.reduce((sum, part) => sum + part.byteLength, 0)
  gl.bindBuffer(gl.ARRAY_BUFFER, gl.createBuffer())
  gl.bufferData(gl.ARRAY_BUFFER, bytes, gl.STATIC_DRAW)
  let offset = 0
  for (const part of builtParts) {
    gl.bufferSubData(gl.ARRAY_BUFFER, offset, part)
    offset += part.byteLength
  }
  // The order must match the one in which buildPart writes a corner. Each corner takes 36 bytes,
  // with these three at 0, 12 and 24.
  for (const [index, name] of ['place', 'normal', 'color'].entries()) {
    const location = gl.getAttribLocation(program, name)
    gl.enableVertexAttribArray(location)
    gl.vertexAttribPointer(location, 3, gl.FLOAT, false, CORNER_NUMBERS * FLOATS, index * 3 * FLOATS)
  }
}

/** Runs in a worker as in the page. */
export function drawHeadphones(
  canvas: HTMLCanvasElement | OffscreenCanvas,
  { size, isTurning }: DrawingOrder,
  tell: (news: DrawingNews) => void,
): HeadphonesDrawing {
  let gl: WebGLRenderingContext | null = null
  let frame = 0
  let progress = isTurning ? 0 : 1
  let rotation: WebGLUniformLocation | null = null
  let aspect: WebGLUniformLocation | null = null

  /** One part for each task: in the page all of them would hold it up just as it opens. */
  function build(): void {
    const part = HEADPHONE_PARTS[builtParts.length]
    if (!part) return begin()
    builtParts.push(buildPart(part))
    timer = setTimeout(build)
  }
  // Even the first step waits for a later task, so the caller holds the returned object before any
  // news arrives.
  let timer = setTimeout(build)

  function begin(): void {
    const options = { alpha: true, antialias: true, premultipliedAlpha: false }
    gl = canvas.getContext('webgl', options) as WebGLRenderingContext | null
    const program = gl && createProgram(gl)
    if (!gl || !program) return tell('lost')
    canvas.addEventListener('webglcontextlost', () => gl && tell('lost'))
    gl.useProgram(program)
    gl.enable(gl.DEPTH_TEST)
    loadParts(gl, program)
    rotation = gl.getUniformLocation(program, 'rotation')
    aspect = gl.getUniformLocation(program, 'aspect')
    // Draws before telling, so there is a picture on the canvas when the caller shows it.
    draw()
    tell('drawn')
    if (progress < 1) turn()
  }

  function turn(): void {
    const start = performance.now()
    const step = (): void => {
      // Progress follows the clock and not the number of frames, so slow devices turn for just as
      // long.
      progress = ease(Math.min(1, (performance.now() - start) / INTRO_MS))
      draw()
      if (progress < 1) frame = requestAnimationFrame(step)
    }
    frame = requestAnimationFrame(step)
  }

  function draw(): void {
    if (!gl) return
    const [width, height] = [Math.round(size.width * size.ratio), Math.round(size.height * size.ratio)]
    // Setting a canvas's size wipes it even when the number is the same, so it is set just on a
    // change.
    if (canvas.width !== width) canvas.width = width
    if (canvas.height !== height) canvas.height = height
    gl.viewport(0, 0, width, height)
    gl.clear(gl.COLOR_BUFFER_BIT + gl.DEPTH_BUFFER_BIT)
    gl.uniformMatrix3fv(rotation, false, rotationAt(progress))
    gl.uniform1f(aspect, size.width / size.height)
    const numbers = builtParts.reduce((sum, part) => sum + part.length, 0)
    gl.drawArrays(gl.TRIANGLES, 0, numbers / CORNER_NUMBERS)
  }

  return {
    resize(next) {
      size = next
      draw()
    },
    settle() {
      // A waiting step would work out progress from the clock again and undo the 1 set below.
      cancelAnimationFrame(frame)
      progress = 1
      draw()
    },
    stop() {
      clearTimeout(timer)
      cancelAnimationFrame(frame)
      const context = gl
      // Emptied before the context is given up, so the loss this causes isn't told as "lost".
      gl = null
      // Takes buffers and shaders with it: a browser has few contexts.
      context?.getExtension('WEBGL_lose_context')?.loseContext()
    },
  }
}
