/**
 * Exposes a scene to light again and again, until its grain is fine, and gives the picture as a data address.
 * Runs inside the browser, so it knows nothing from outside.
 */
export function expose({ shapes, scene, film, develop, width, height, exposures, quality }) {
  const canvas = Object.assign(document.createElement('canvas'), { width, height })
  const gl = canvas.getContext('webgl2', { preserveDrawingBuffer: true })
  for (const name of ['EXT_color_buffer_float', 'EXT_float_blend', 'OES_texture_float_linear']) gl.getExtension(name)

  const head = '#version 300 es\nprecision highp float;\nprecision highp int;\n'
  const corners = 'void main() { gl_Position = vec4(vec2(gl_VertexID & 1, gl_VertexID >> 1) * 4. - 1., 0, 1); }'

  function useProgram(source) {
    const program = gl.createProgram()
    const parts = [
      [gl.VERTEX_SHADER, head + corners],
      [gl.FRAGMENT_SHADER, head + source],
    ]
    for (const [type, text] of parts) {
      const shader = gl.createShader(type)
      gl.shaderSource(shader, text)
      gl.compileShader(shader)
      if (!gl.getShaderParameter(shader, gl.COMPILE_STATUS)) throw new Error(gl.getShaderInfoLog(shader))
      gl.attachShader(program, shader)
    }
    gl.linkProgram(program)
    gl.useProgram(program)
    gl.uniform2f(gl.getUniformLocation(program, 'size'), width, height)
    return program
  }

  /** Light adds up here; its smaller copies serve the glow. */
  function loadFilm() {
    const texture = gl.createTexture()
    gl.bindTexture(gl.TEXTURE_2D, texture)
    gl.texStorage2D(gl.TEXTURE_2D, 7, gl.RGBA32F, width, height)
    gl.texParameteri(gl.TEXTURE_2D, gl.TEXTURE_MIN_FILTER, gl.LINEAR_MIPMAP_LINEAR)
    gl.texParameteri(gl.TEXTURE_2D, gl.TEXTURE_WRAP_S, gl.CLAMP_TO_EDGE)
    gl.texParameteri(gl.TEXTURE_2D, gl.TEXTURE_WRAP_T, gl.CLAMP_TO_EDGE)
    gl.bindFramebuffer(gl.FRAMEBUFFER, gl.createFramebuffer())
    gl.framebufferTexture2D(gl.FRAMEBUFFER, gl.COLOR_ATTACHMENT0, gl.TEXTURE_2D, texture, 0)
    gl.viewport(0, 0, width, height)
  }

  loadFilm()
  const camera = useProgram(shapes + scene + film)
  gl.enable(gl.BLEND)
  gl.blendFunc(gl.ONE, gl.ONE)
  for (let exposure = 0; exposure < exposures; exposure++) {
    gl.uniform1i(gl.getUniformLocation(camera, 'exposure'), exposure)
    gl.drawArrays(gl.TRIANGLES, 0, 3)
    gl.finish()
  }
  gl.disable(gl.BLEND)
  gl.bindFramebuffer(gl.FRAMEBUFFER, null)
  gl.generateMipmap(gl.TEXTURE_2D)
  // The scene says in its #defines how it wants to be developed.
  useProgram(shapes + scene.match(/^#define .*\n/gm)?.join('') + develop)
  gl.drawArrays(gl.TRIANGLES, 0, 3)
  return canvas.toDataURL('image/jpeg', quality)
}
