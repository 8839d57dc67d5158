/**
 * Draws a scene frame by frame and sends the raw pictures to `address`. Runs inside the browser, so it knows nothing from
 * outside. Without a `firstMark` (-1) there is no edge mark.
 */
export async function draw({ shapes, scene, camera, develop, width, height, times, firstMark, address }) {
  const canvas = new OffscreenCanvas(width, height)
  const gl = canvas.getContext('webgl2', { antialias: false })
  // WebGL 2 can draw into the RGBA16F pictures below only after `EXT_color_buffer_float` has been
  // asked for.
  for (const name of ['EXT_color_buffer_float', 'OES_texture_float_linear']) gl.getExtension(name)

  const head = '#version 300 es\nprecision highp float;\nprecision highp int;\n'
  // The vertices 0, 1 and 2 land on (-1, -1), (3, -1) and (-1, 3): one triangle that covers the
  // whole picture and needs no buffer.
  const corners = 'void main() { gl_Position = vec4(vec2(gl_VertexID & 1, gl_VertexID >> 1) * 4. - 1., 0, 1); }'

  function createProgram(source) {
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
    return program
  }

  function createPicture(format, scale, levels) {
    // Rounded up, so that a part of a cell at the edge still has a pixel: 540 at a scale of 8
    // gives 68.
    const [width_, height_] = [width, height].map((length) => Math.ceil(length / scale))
    const texture = gl.createTexture()
    gl.bindTexture(gl.TEXTURE_2D, texture)
    gl.texStorage2D(gl.TEXTURE_2D, levels, format, width_, height_)
    gl.texParameteri(gl.TEXTURE_2D, gl.TEXTURE_MIN_FILTER, levels > 1 ? gl.LINEAR_MIPMAP_LINEAR : gl.LINEAR)
    gl.texParameteri(gl.TEXTURE_2D, gl.TEXTURE_WRAP_S, gl.CLAMP_TO_EDGE)
    gl.texParameteri(gl.TEXTURE_2D, gl.TEXTURE_WRAP_T, gl.CLAMP_TO_EDGE)
    const frame = gl.createFramebuffer()
    gl.bindFramebuffer(gl.FRAMEBUFFER, frame)
    gl.framebufferTexture2D(gl.FRAMEBUFFER, gl.COLOR_ATTACHMENT0, gl.TEXTURE_2D, texture, 0)
    return { texture, frame, width: width_, height: height_ }
  }

  /** Each value is a number, a truth or a picture. */
  function paint(program, target, values) {
    gl.useProgram(program)
    gl.bindFramebuffer(gl.FRAMEBUFFER, target.frame)
    gl.viewport(0, 0, target.width, target.height)
    gl.uniform2f(gl.getUniformLocation(program, 'size'), target.width, target.height)
    let unit = 0
    for (const [name, value] of Object.entries(values)) {
      const place = gl.getUniformLocation(program, name)
      // A whole number of seconds cannot be told from an integer by its value, so `time` is known
      // by its name. Any other number or truth is set as an integer; a new uniform with fractions
      // needs a case of its own here.
      if (name === 'time') gl.uniform1f(place, value)
      else if (typeof value !== 'object') gl.uniform1i(place, value)
      else {
        // Pictures get texture units in the order in which they are listed, from 0 again at each
        // call.
        gl.activeTexture(gl.TEXTURE0 + unit)
        gl.bindTexture(gl.TEXTURE_2D, value.texture)
        gl.uniform1i(place, unit++)
      }
    }
    gl.drawArrays(gl.TRIANGLES, 0, 3)
  }

  const lens = createProgram(shapes + scene + camera)
  // The scene says in its #defines how it wants to be developed.
  const bath = createProgram(`${scene.match(/^#define .*\n/gm)?.join('') ?? ''}${shapes}${develop}`)
  // Fills the place of `blurred`. In stage 0 that picture is itself being drawn, and WebGL refuses
  // to read a texture while drawing into it.
  const nothing = createPicture(gl.RGBA8, 64, 1)
  const exposed = createPicture(gl.RGBA16F, 1, 8)
  const blurred = createPicture(gl.RGBA16F, 8, 1)
  const developed = createPicture(gl.RGBA8, 1, 1)
  const film = createPicture(gl.RGBA8, 1, 1)

  const pixels = new Uint8Array(width * height * 4)
  for (const [index, time] of times.entries()) {
    paint(lens, exposed, { time })
    gl.activeTexture(gl.TEXTURE0)
    gl.bindTexture(gl.TEXTURE_2D, exposed.texture)
    // Painting fills only the largest level, so the smaller ones must be made anew for each frame
    // before the bath reads them.
    gl.generateMipmap(gl.TEXTURE_2D)
    paint(bath, blurred, { time, stage: 0, exposed, blurred: nothing })
    paint(bath, developed, { time, stage: 1, exposed, blurred })
    // The mark goes up by one a frame: with a `firstMark` of 768, the sixth frame carries 773. A
    // negative one is passed on unchanged.
    paint(bath, film, {
      stage: 2,
      exposed: developed,
      blurred: nothing,
      mark: firstMark < 0 ? firstMark : firstMark + index,
    })
    // Reads from `film`, which the last `paint` left bound. Rows come from the bottom up, so the
    // receiver has to flip them.
    gl.readPixels(0, 0, width, height, gl.RGBA, gl.UNSIGNED_BYTE, pixels)
    // Waiting for the answer keeps the frames in order and leaves `pixels` free to be filled
    // again.
    const { ok } = await fetch(address, { method: 'POST', body: pixels })
    if (!ok) throw new Error('The frame was not taken')
  }
}
