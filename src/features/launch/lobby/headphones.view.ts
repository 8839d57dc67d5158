import type { PageScope, ViewContext, ViewModule } from '@/platform/view-link'
import { buildPart, CORNER_NUMBERS, HEADPHONE_PARTS } from './headphones-mesh'
import { CORNER_SHADER, LIGHT_SHADER } from './headphones-shaders'

export interface HeadphonesState {
  id: string
  active: boolean
}

const INTRO_MS = 2600
const FLOATS = Float32Array.BYTES_PER_ELEMENT
const { sin, cos, PI } = Math

/** Fast at first, then it settles: the curve from (0.23, 1) to (0.32, 1). */
function ease(share: number): number {
  const curve = (t: number, a: number, b: number): number =>
    3 * (1 - t) ** 2 * t * a + 3 * (1 - t) * t ** 2 * b + t ** 3
  let [low, high] = [0, 1]
  for (let step = 0; step < 14; step++) {
    const middle = (low + high) / 2
    if (curve(middle, 0.23, 0.32) < share) low = middle
    else high = middle
  }
  return share >= 1 ? 1 : curve((low + high) / 2, 1, 1)
}

/** One turn around, then seen a little from the side and from above. By columns. */
function rotationAt(progress: number): number[] {
  const yaw = 0.76 - 2 * PI * (1 - progress)
  const pitch = -0.16 + 0.2 * (1 - progress)
  const [sy, cy, sp, cp] = [sin(yaw), cos(yaw), sin(pitch), cos(pitch)]
  return [cy, sp * sy, -cp * sy, 0, cp, sp, sy, -sp * cy, cp * cy]
}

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

/** Draws into the element until it is stopped. The flat picture stands wherever this can't be done. */
function startDrawing(root: HTMLElement, page: PageScope): () => void {
  const shared = page.shared('lobby-headphones', () => ({ parts: [] as Float32Array<ArrayBuffer>[], wasTurned: false }))
  const canvas = document.createElement('canvas')
  const events = new AbortController()
  const { signal } = events
  const stillness = matchMedia('(prefers-reduced-motion: reduce)')
  const resizes = new ResizeObserver(() => draw())
  let gl: WebGLRenderingContext | null = null
  let timer: ReturnType<typeof setTimeout> | undefined
  let frame = 0
  let progress = 1
  let rotation: WebGLUniformLocation | null = null
  let aspect: WebGLUniformLocation | null = null

  function stop(): void {
    events.abort()
    clearTimeout(timer)
    cancelAnimationFrame(frame)
    resizes.disconnect()
    root.classList.remove('has-webgl')
    canvas.remove()
    // Takes buffers and shaders with it: a browser has few contexts.
    gl?.getExtension('WEBGL_lose_context')?.loseContext()
    gl = null
  }

  /** One part for each task: all of them would hold the page up just as it opens. */
  function build(): void {
    const part = HEADPHONE_PARTS[shared.parts.length]
    if (!part) return begin()
    shared.parts.push(buildPart(part))
    timer = setTimeout(build)
  }

  function begin(): void {
    canvas.className = 'lobby-headphones-canvas'
    root.append(canvas)
    gl = canvas.getContext('webgl', { alpha: true, antialias: true, premultipliedAlpha: false })
    const program = gl && createProgram(gl)
    if (!gl || !program) return stop()
    gl.useProgram(program)
    gl.enable(gl.DEPTH_TEST)
    gl.bindBuffer(gl.ARRAY_BUFFER, gl.createBuffer())
    gl.bufferData(
      gl.ARRAY_BUFFER,
      shared.parts.reduce((bytes, part) => bytes + part.byteLength, 0),
      gl.STATIC_DRAW,
    )
    let offset = 0
    for (const part of shared.parts) {
      gl.bufferSubData(gl.ARRAY_BUFFER, offset, part)
      offset += part.byteLength
    }
    for (const [index, name] of ['place', 'normal', 'color'].entries()) {
      const location = gl.getAttribLocation(program, name)
      gl.enableVertexAttribArray(location)
      gl.vertexAttribPointer(location, 3, gl.FLOAT, false, CORNER_NUMBERS * FLOATS, index * 3 * FLOATS)
    }
    rotation = gl.getUniformLocation(program, 'rotation')
    aspect = gl.getUniformLocation(program, 'aspect')
    canvas.addEventListener('webglcontextlost', stop, { signal })
    turn()
    root.classList.add('has-webgl')
    resizes.observe(root)
  }

  function turn(): void {
    const isTurning = !shared.wasTurned && !stillness.matches && !document.hidden
    shared.wasTurned = true
    progress = isTurning ? 0 : 1
    draw()
    if (!isTurning) return
    const start = performance.now()
    const step = (): void => {
      progress = ease(Math.min(1, (performance.now() - start) / INTRO_MS))
      draw()
      if (progress < 1) frame = requestAnimationFrame(step)
    }
    const finish = (): void => {
      if (!document.hidden && !stillness.matches) return
      cancelAnimationFrame(frame)
      progress = 1
      draw()
    }
    frame = requestAnimationFrame(step)
    document.addEventListener('visibilitychange', finish, { signal })
    stillness.addEventListener('change', finish, { signal })
  }

  function draw(): void {
    if (!gl) return
    const [width, height] = [canvas.clientWidth || 260, canvas.clientHeight || 210]
    const ratio = Math.min(devicePixelRatio || 1, 2)
    const [pixelWidth, pixelHeight] = [Math.round(width * ratio), Math.round(height * ratio)]
    if (canvas.width !== pixelWidth) canvas.width = pixelWidth
    if (canvas.height !== pixelHeight) canvas.height = pixelHeight
    gl.viewport(0, 0, pixelWidth, pixelHeight)
    gl.clear(gl.COLOR_BUFFER_BIT + gl.DEPTH_BUFFER_BIT)
    gl.uniformMatrix3fv(rotation, false, rotationAt(progress))
    gl.uniform1f(aspect, width / height)
    const numbers = shared.parts.reduce((sum, part) => sum + part.length, 0)
    gl.drawArrays(gl.TRIANGLES, 0, numbers / CORNER_NUMBERS)
  }

  timer = setTimeout(build)
  return stop
}

/** Headphones of gold that turn once. */
export function headphonesView({ page }: ViewContext<object>): ViewModule<{ state: HeadphonesState }> {
  let root: HTMLElement | null = null
  let stop: (() => void) | undefined

  function destroy(): void {
    stop?.()
    stop = undefined
    root = null
  }

  return {
    change(_name, { id, active }) {
      const element = active ? page.find(id) : null
      if (element && element === root) return
      destroy()
      if (!element) return
      root = element
      stop = startDrawing(element, page)
    },
    destroy,
  }
}
