// Draws the stage of a premiere, in a few seconds: node dev/artwork/premiere/render.mjs [curtain swag frame hall foyer carpet]
import { readFile, writeFile } from 'node:fs/promises'
import { chromium } from 'playwright-core'

/**
 * Renders each picture with a fragment shader in a headless Chromium and saves it as WebP. For
 * each name, the text of cloth.glsl and of the picture's own shader are joined and sent to draw(),
 * which returns a data address that is decoded here and written below the static folder.
 */
const target = new URL('../../../public/static/', import.meta.url)
const PICTURES = {
  curtain: { width: 320, height: 560, quality: 0.72 },
  swag: { width: 900, height: 210, quality: 0.78 },
  frame: { width: 252, height: 252, quality: 0.86 },
  hall: { width: 540, height: 1080, quality: 0.8 },
  foyer: { width: 540, height: 1080, quality: 0.78, path: 'launch/premiere-v12/checkin-hall-dynamic' },
  carpet: { width: 540, height: 1080, quality: 0.76, path: 'launch/premiere-v3/carpet-world' },
}

const source = (name) => readFile(new URL(`${name}.glsl`, import.meta.url), 'utf8')
/**
 * SwiftShader computes WebGL on the processor, so no graphics card is needed.
 */
const browser = await chromium.launch({
  executablePath: process.env.CHROMIUM ?? '/usr/bin/chromium',
  args: ['--no-sandbox', '--use-angle=swiftshader', '--enable-unsafe-swiftshader', '--ignore-gpu-blocklist'],
})
const page = await browser.newPage()
const cloth = await source('cloth')
for (const name of process.argv.length > 2 ? process.argv.slice(2) : Object.keys(PICTURES)) {
  // The cloth comes first because GLSL needs functions declared before they are used.
  const picture = await page.evaluate(draw, { ...PICTURES[name], fragment: cloth + (await source(name)) })
  // Pictures without a path of their own go to premiere-ui under their name.
  const { path = `premiere-ui/${name}` } = PICTURES[name]
  await writeFile(new URL(`${path}.webp`, target), Buffer.from(picture.split(',')[1], 'base64'))
}
await browser.close()

/** Runs inside the browser, so it knows nothing from outside. */
function draw({ width, height, quality, fragment }) {
  const canvas = Object.assign(document.createElement('canvas'), { width, height })
  const gl = canvas.getContext('webgl2', { preserveDrawingBuffer: true })
  // The version must be the first line of a shader, so it is added here and can't stand in the
  // .glsl files.
  const head = '#version 300 es\nprecision highp float;\n'
  // Vertices 0, 1 and 2 land at (-1, -1), (3, -1) and (-1, 3): one triangle that covers the whole
  // canvas without any buffer.
  const corners = 'void main() { gl_Position = vec4(vec2(gl_VertexID & 1, gl_VertexID >> 1) * 4. - 1., 0, 1); }'
  const program = gl.createProgram()
  const parts = [
    [gl.VERTEX_SHADER, corners],
    [gl.FRAGMENT_SHADER, fragment],
  ]
  for (const [type, text] of parts) {
    const shader = gl.createShader(type)
    gl.shaderSource(shader, head + text)
    gl.compileShader(shader)
    // The error thrown here rejects page.evaluate, so the compiler's message reaches the terminal.
    if (!gl.getShaderParameter(shader, gl.COMPILE_STATUS)) throw new Error(gl.getShaderInfoLog(shader))
    gl.attachShader(program, shader)
  }
  gl.linkProgram(program)
  gl.useProgram(program)
  gl.uniform2f(gl.getUniformLocation(program, 'size'), width, height)
  gl.drawArrays(gl.TRIANGLES, 0, 3)
  return canvas.toDataURL('image/webp', quality)
}
