// Draws the letter that invites to a premiere, and how it appears, in half a minute: node dev/artwork/premiere/letter.mjs
// It needs the font "Noto Serif CJK SC", and ffmpeg.
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { readFile, writeFile } from 'node:fs/promises'
import { chromium } from 'playwright-core'

/**
 * Builds two SVG drawings as text, the cover and the inner page of the letter, and lets a Chromium
 * page turn them into pictures. Both share the gradients, the frame and the curtain images, which
 * are embedded as data addresses. First each drawing is saved as a still in WebP. Then the cover
 * is loaded again, appear() poses it for one moment after another, and every pose is sent as a
 * JPEG to ffmpeg, which writes the film.
 */
const statics = new URL('../../../public/static/', import.meta.url)
const target = new URL('launch/premiere-invitation/', statics)
const picture = async (name) =>
  `data:image/webp;base64,${(await readFile(new URL(`premiere-ui/${name}.webp`, statics))).toString('base64')}`
const [curtain, swag] = await Promise.all([picture('curtain'), picture('swag')])

const SERIF = 'font-family="Noto Serif CJK SC"'
const GOLD = 'url(#gold)'
/** Gold that is printed on paper. */
const PRINT = '#b98644'

/**
 * Both drawings include these definitions. Their ids don't clash because the page holds one
 * drawing at a time. The gold is measured in user space and reflected, so it runs on across
 * neighbouring lines instead of starting anew in each shape.
 */
const defs = `
  <linearGradient id="gold" gradientUnits="userSpaceOnUse" x1="0" y1="0" x2="150" y2="190" spreadMethod="reflect">
    <stop offset="0" stop-color="#f9e3ae"/><stop offset=".3" stop-color="#c8923f"/><stop offset=".52" stop-color="#fbe9bd"/>
    <stop offset=".76" stop-color="#b97f31"/><stop offset="1" stop-color="#f0cf8c"/>
  </linearGradient>
  <linearGradient id="letters" x1="0" y1="0" x2="0" y2="1">
    <stop offset="0" stop-color="#fff3d0"/><stop offset=".45" stop-color="#eec77d"/><stop offset=".55" stop-color="#c98f3d"/><stop offset="1" stop-color="#f6dca0"/>
  </linearGradient>
  <filter id="raised" x="-20%" y="-20%" width="140%" height="140%">
    <feDropShadow dx="0" dy="1.2" stdDeviation="1.1" flood-color="#1c0206" flood-opacity=".8"/>
  </filter>`

/** It comes down from behind the curtain. */
const frame = (color) => {
  // Only the left half is drawn. The mirror maps x to 287 - x, so the side line at 11 returns at
  // 276 and both lower lines meet at 143.5, the middle of the letter.
  const half = `
    <path d="M11 0V540M51 569H143.500M11 540V555A14 14 0 0 1 25 569H51"/>
    <path d="M16 546V560Q16 564 20 564H47M16 546c0 7 7 8 7 2.500c0 -3.600 -4.400 -3.600 -4.400 -.6M47 564c-7 0 -8 -7 -2.500 -7c3.600 0 3.600 4.400 .6 4.400"/>`
  return `<g fill="none" stroke="${color}" stroke-width=".9" stroke-linecap="round">${half}<g transform="translate(287 0) scale(-1 1)">${half}</g></g>`
}

/** A line with room for something in its middle. */
const rule = (y, half, gap, color) => `
  <path d="M${143.5 - half} ${y}H${143.5 - gap}M${143.5 + gap} ${y}H${143.5 + half}" stroke="${color}" stroke-width=".7"/>
  <path d="M${143.5 - gap} ${y - 1.6}l1.600 1.600l-1.600 1.600l-1.600 -1.600zM${143.5 + gap} ${y - 1.6}l1.600 1.600l-1.600 1.600l-1.600 -1.600z" fill="${color}"/>`

/**
 * The ids night, spot, swag, frame and line and the class sign are what appear() looks for, so
 * they must be renamed in both places. As written here, the drawing is the finished cover: the
 * night is hidden, and the still needs no call of appear().
 */
const cover = `
  <svg viewBox="0 0 287 580" width="287" height="580" xmlns="http://www.w3.org/2000/svg"><defs>${defs}
    <radialGradient id="light" cx=".5" cy=".44" r=".62"><stop offset="0" stop-color="#ff9c5a" stop-opacity=".2"/><stop offset=".5" stop-color="#3a0309" stop-opacity=".12"/><stop offset="1" stop-color="#160104" stop-opacity=".72"/></radialGradient>
    <linearGradient id="foot" x1="0" y1="0" x2="0" y2="1"><stop offset="0" stop-color="#1c0206" stop-opacity="0"/><stop offset=".5" stop-color="#1c0206" stop-opacity=".62"/><stop offset="1" stop-color="#1c0206" stop-opacity=".5"/></linearGradient></defs>
    <image href="${curtain}" x="0" y="0" width="144" height="620" preserveAspectRatio="none"/>
    <image href="${curtain}" width="144" height="620" preserveAspectRatio="none" transform="translate(287 0) scale(-1 1)"/>
    <rect width="287" height="580" fill="url(#light)"/>
    <rect y="400" width="287" height="180" fill="url(#foot)"/>
    <g id="frame">${frame(GOLD)}</g>
    <image id="swag" href="${swag}" x="-101" y="-22" width="489" height="114" preserveAspectRatio="none" filter="url(#raised)"/>
    <g filter="url(#raised)" text-anchor="middle" ${SERIF} fill="url(#letters)">
      <text class="sign" x="146.500" y="158" font-size="17" font-weight="600" letter-spacing="6">首映礼</text>
      <text class="sign" x="143.500" y="244" font-size="74" font-weight="900">邀</text>
      <text class="sign" x="143.500" y="329" font-size="74" font-weight="900">请</text>
      <text class="sign" x="143.500" y="414" font-size="74" font-weight="900">函</text>
    </g>
    <g id="line">
      ${rule(462, 84, 6, GOLD)}
      <path d="M143.500 458l1 3l3 1l-3 1l-1 3l-1 -3l-3 -1l3 -1z" fill="${GOLD}"/>
    </g>
    <g id="night" visibility="hidden">
      <radialGradient id="spot" gradientUnits="userSpaceOnUse" cx="0" cy="0" r="100">
        <stop offset=".3" stop-color="#0b0103" stop-opacity="0"/><stop offset="1" stop-color="#0b0103"/>
      </radialGradient>
      <rect width="287" height="580" fill="url(#spot)"/>
    </g>
  </svg>`

/**
 * The gap of 30 to each side of the middle keeps the rule clear of the text. The baseline lies 3.4
 * below the rule, so the rule points at the middle of the letters.
 */
const caption = (y, text) => `
  ${rule(y, 80, 30, PRINT)}
  <text x="144.500" y="${y + 3.4}" font-size="9.500" letter-spacing="2" text-anchor="middle" ${SERIF} font-weight="600" fill="#94622a">${text}</text>`

/** A row of seats as one sees them from the last one. */
const seats = (y, size, count, color) =>
  Array.from({ length: count }, (_, place) => {
    // Centres the row on 143.5, with 12 percent of a seat between neighbours. For 11 seats of size
    // 12 the first begins at 70.3 and the last ends at 216.7; the arch, from 86 to 201, cuts both
    // ends off.
    const x = 143.5 + (place - (count - 1) / 2) * size * 1.12 - size / 2
    return `<rect x="${x}" y="${y}" width="${size}" height="40" rx="${size * 0.34}" fill="${color}"/>`
  }).join('')

/**
 * Used twice: to clip the scene and to draw the golden edge exactly over the cut.
 */
const ARCH = 'M86 488V442A57.500 34 0 0 1 201 442V488Z'
/**
 * Takes its light from the gradient called stage, which the inner page defines, so it can't be put
 * on the cover as it is.
 */
const theater = `
  <clipPath id="arch"><path d="${ARCH}"/></clipPath>
  <g clip-path="url(#arch)">
    <rect x="84" y="400" width="119" height="90" fill="url(#stage)"/>
    <path d="M143.500 410L112 474H175Z" fill="#fff3cf" opacity=".28"/>
    <ellipse cx="143.500" cy="470" rx="34" ry="4.500" fill="#fff0c4" opacity=".75"/>
    <image href="${curtain}" x="80" y="396" width="34" height="80" preserveAspectRatio="none"/>
    <image href="${curtain}" width="34" height="80" preserveAspectRatio="none" transform="translate(207 396) scale(-1 1)"/>
    <image href="${swag}" x="53" y="401" width="181" height="32" preserveAspectRatio="none"/>
    ${seats(474, 12, 11, '#5a0c14')}${seats(480, 14, 10, '#2c0409')}
  </g>
  <path d="${ARCH}" fill="none" stroke="${GOLD}" stroke-width="2"/>
  <path d="M82.500 491.500V442A61 37.500 0 0 1 204.500 442V491.500Z" fill="none" stroke="${PRINT}" stroke-width=".6"/>`

/**
 * The view begins at -10 and -7 and is 307 wide, which leaves 10 of bare paper left and right of
 * the 287 that the shared frame is drawn for.
 */
const content = `
  <svg viewBox="-10 -7 307 600" width="307" height="600" xmlns="http://www.w3.org/2000/svg"><defs>${defs}
    <radialGradient id="paper" cx=".5" cy=".36" r=".75"><stop offset="0" stop-color="#fffaf0"/><stop offset=".6" stop-color="#faeed9"/><stop offset="1" stop-color="#ecd6b2"/></radialGradient>
    <radialGradient id="stage" cx=".5" cy=".62" r=".6"><stop offset="0" stop-color="#ffd98c"/><stop offset=".45" stop-color="#b4482a"/><stop offset="1" stop-color="#3a0509"/></radialGradient>
    <linearGradient id="plate" x1="0" y1="0" x2="0" y2="1"><stop offset="0" stop-color="#8f1b22"/><stop offset="1" stop-color="#5c0d15"/></linearGradient></defs>
    <rect x="-10" y="-7" width="307" height="600" fill="url(#paper)"/>
    ${frame(PRINT)}
    <image href="${swag}" x="-101" y="-30" width="489" height="80" preserveAspectRatio="none" filter="url(#raised)"/>
    ${caption(240, '首映时间')}
    ${caption(296, '检票时间')}
    ${caption(346, '您的席位')}
    <path d="M74 359H213V370A4.500 4.500 0 0 0 213 379V390H74V379A4.500 4.500 0 0 0 74 370Z" fill="url(#plate)" stroke="${PRINT}" stroke-width=".8"/>
    <path d="M86 362V387M201 362V387" stroke="#e6cba9" stroke-width=".8" stroke-dasharray="1.600 2.200" opacity=".7"/>
    ${theater}
  </svg>`

/** Runs inside the browser: a light finds the curtain, the swag falls, and the letters come one after the other. */
function appear(second) {
  // Progress from 0 to 1 between two moments, held at the ends, quick at first and slow at last.
  // Halfway through it has already reached 1 - 0.5³ = 0.875.
  const part = (from, to) => 1 - (1 - Math.min(1, Math.max(0, (second - from) / (to - from)))) ** 3
  const set = (element, values) => Object.entries(values).forEach(([name, value]) => element.setAttribute(name, value))
  const find = (id) => document.getElementById(id)
  const [found, wide] = [part(0, 1), part(0.7, 2.4)]
  set(find('night'), { visibility: second < 2.6 ? 'visible' : 'hidden', opacity: 1 - part(1.9, 2.6) })
  // The hole in the dark starts near the upper left with radius 40, reaches the middle with about
  // 100 after a second, and grows to 520 by 2.4, more than enough to clear the letter.
  set(find('spot'), { cx: 30 + 113.5 * found, cy: 90 + 170 * found, r: 40 + 60 * found + 420 * wide })
  // Lifted by 100, the swag ends at y -8 and is out of sight.
  set(find('swag'), { transform: `translate(0 ${-100 * (1 - part(0.6, 1.7))})` })
  set(find('frame'), { opacity: part(1.7, 2.5) })
  set(find('line'), { opacity: part(2.1, 2.7) })
  document.querySelectorAll('.sign').forEach((sign, place) => {
    // Each sign starts 0.28 seconds after the one before it; the fourth arrives at 2.44. It
    // shrinks from 1.25 to 1 around a point 25 above its baseline. The y attribute itself is never
    // changed, so each pose depends on the given second alone and not on earlier calls.
    const [come, y] = [part(0.9 + place * 0.28, 1.6 + place * 0.28), Number(sign.getAttribute('y')) - 25]
    set(sign, {
      opacity: come,
      transform: `translate(143.5 ${y}) scale(${1.25 - 0.25 * come}) translate(-143.5 ${-y})`,
    })
  })
}

const browser = await chromium.launch({
  executablePath: process.env.CHROMIUM ?? '/usr/bin/chromium',
  args: ['--no-sandbox'],
})
/**
 * The viewport has room for the larger drawing of 307 by 600. With the scale of 3 its still
 * measures 921 by 1800 pixels.
 */
const page = await browser.newPage({ deviceScaleFactor: 3, viewport: { width: 320, height: 620 } })
const show = (drawing) => page.setContent(`<style>body{margin:0}svg{display:block}</style>${drawing}`)

for (const [name, drawing] of Object.entries({ cover, content })) {
  await show(drawing)
  const png = await page.locator('svg').screenshot()
  // Playwright takes screenshots as PNG or JPEG, so the page's own canvas encodes the WebP.
  const webp = await page.evaluate(
    async (source) => {
      const image = Object.assign(new Image(), { src: source })
      await image.decode()
      const canvas = Object.assign(document.createElement('canvas'), { width: image.width, height: image.height })
      canvas.getContext('2d').drawImage(image, 0, 0)
      return canvas.toDataURL('image/webp', 0.82)
    },
    `data:image/png;base64,${png.toString('base64')}`,
  )
  await writeFile(new URL(`${name}.webp`, target), Buffer.from(webp.split(',')[1], 'base64'))
}

/**
 * Both the speed told to ffmpeg and the clock of the drawing loop, so the film keeps its pace if
 * this changes.
 */
const FRAMES = 30
/**
 * Reads the pictures from its standard input. The film is scaled to 574 by 1160, twice the cover's
 * size; yuv420p with x264 needs both numbers even. The options are split at spaces, so none may
 * contain one.
 */
const coder = spawn(
  'ffmpeg',
  [
    ...`-y -loglevel error -f image2pipe -framerate ${FRAMES} -i - -vf scale=574:1160 -c:v libx264 -profile:v main`.split(
      ' ',
    ),
    ...'-preset veryslow -crf 25 -bf 0 -pix_fmt yuv420p -movflags +faststart'.split(' '),
    new URL('arrival.mp4', target).pathname,
  ],
  { stdio: ['pipe', 'inherit', 'inherit'] },
)
// The loop above left the inner page in the browser.
await show(cover)
// Frames 0 to 87, the last at 2.9 seconds, after the last movement has ended at 2.7.
for (let frame = 0; frame <= 2.9 * FRAMES; frame += 1) {
  await page.evaluate(appear, frame / FRAMES)
  const picture = await page.locator('svg').screenshot({ type: 'jpeg', quality: 95 })
  // A false answer means the pipe's buffer is full; waiting keeps pictures from piling up in
  // memory.
  if (!coder.stdin.write(picture)) await once(coder.stdin, 'drain')
}
coder.stdin.end()
// Closing the input tells ffmpeg that the film is complete, and it still has to finish the file
// before the script goes on.
await once(coder, 'close')
await browser.close()
