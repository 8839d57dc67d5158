// Draws the pictures of the welcome and sign-in pages. Run by hand; everything takes about 40 minutes:
//   node dev/artwork/app-startup/render.mjs [--draft] [left-1 welcome-bg brand-logo login-bg …]
import { execFileSync } from 'node:child_process'
import { readFile, readdir, rm, writeFile } from 'node:fs/promises'
import { fileURLToPath } from 'node:url'
import { chromium } from 'playwright-core'
import { expose } from './expose.mjs'
import { loginBackground } from './login-background.mjs'

/**
 * The slash at the end matters: file names are resolved against this address, and without it the
 * last folder would be replaced instead of entered.
 */
const target = new URL('../../../public/static/app-startup/', import.meta.url)
/**
 * Cuts every photographed scene down to 6 exposures, which leaves more grain. The painted
 * pictures, logo and sign-in page, come out the same either way.
 */
const isDraft = process.argv.includes('--draft')
/**
 * Whatever is not an option counts as a picture name. An empty list means that everything is
 * drawn.
 */
const wanted = process.argv.slice(2).filter((name) => !name.startsWith('--'))

// Twice the size on a screen of 440 px. The film in the middle is wider.
const FORMATS = {
  left: { width: 264, height: 352, exposures: 56, quality: 0.82 },
  center: { width: 372, height: 496, exposures: 64, quality: 0.76 },
  right: { width: 264, height: 352, exposures: 56, quality: 0.82 },
  welcome: { width: 720, height: 1440, exposures: 28, quality: 0.72 },
}

/**
 * Paths start from this module, not from the folder the command runs in, so `../lumo-logo.svg` is
 * found from anywhere.
 */
const source = (name) => readFile(new URL(name, import.meta.url), 'utf8')
/**
 * These three texts are the same for every scene and are read once. Promise.all keeps the order of
 * the list, so the names on the left must stay in the order of the files.
 */
const [shapes, film, develop] = await Promise.all(['shapes.glsl', 'film.glsl', 'develop.glsl'].map(source))
const browser = await chromium.launch({
  executablePath: process.env.CHROMIUM ?? '/usr/bin/chromium',
  args: [
    '--use-angle=swiftshader',
    '--enable-unsafe-swiftshader',
    '--ignore-gpu-blocklist',
    '--disable-gpu-watchdog',
    '--disable-gpu-rasterization',
  ],
})

/**
 * Photographs one scene: reads its shader, lets `expose` run in a fresh page and writes the JPEG
 * that comes back.
 */
async function photograph(name) {
  const page = await browser.newPage()
  const scene = await source(`scenes/${name}.glsl`)
  // The part before the first dash picks the format: `left-3` gives `left`, `welcome-bg` gives
  // `welcome`. A new scene file therefore has to begin with one of the keys of FORMATS.
  const format = FORMATS[name.split('-')[0]]
  // Playwright sends the function as text and its argument as data, so the shaders travel along as
  // strings. `exposures` stands after the spread because it has to override the number from the
  // format.
  const picture = await page.evaluate(expose, {
    shapes,
    scene,
    film,
    develop,
    ...format,
    exposures: isDraft ? 6 : format.exposures,
  })
  const file = name === 'welcome-bg' ? 'welcome-bg.jpg' : `frame-${name}.jpg`
  // The data address reads `data:image/jpeg;base64,…`; only what follows the comma is the picture.
  await writeFile(new URL(file, target), Buffer.from(picture.split(',')[1], 'base64'))
  await page.close()
}

/**
 * Takes a drawing as markup and saves it as a PNG. The window has the size of the picture, so the
 * screenshot needs no cropping. The clear body together with `omitBackground` keeps transparent
 * places transparent.
 */
async function paint(file, width, height, drawing) {
  const page = await browser.newPage({ viewport: { width, height } })
  await page.setContent(`<body style="margin:0;background:transparent">${drawing}`)
  await writeFile(file, await page.screenshot({ type: 'png', omitBackground: true }))
  await page.close()
}

async function paintLogo() {
  const logo = await source('../lumo-logo.svg')
  // Gives the root element a fixed size so that the logo fills the 192 px window. This relies on
  // the file containing `<svg ` with a space; only the first match is replaced.
  await paint(new URL('brand-logo.png', target), 192, 192, logo.replace('<svg ', '<svg width="192" height="192" '))
}

async function paintLogin() {
  const drawn = new URL('login-bg.png', target)
  // `soft3` and `soft9` are what the curtains of `loginBackground` refer to by id, so they must
  // stand in the same SVG. The grain turns noise into grey of varying opacity: alpha becomes 0.9 ×
  // noise − 0.28, so noise of 0.5 gives 0.17 and anything below about 0.31 vanishes.
  const grain = `<filter id="soft3"><feGaussianBlur stdDeviation="3"/></filter><filter id="soft9"><feGaussianBlur stdDeviation="9"/></filter>
<filter id="grain" x="0" y="0" width="1" height="1"><feTurbulence type="fractalNoise" baseFrequency=".9" numOctaves="2" seed="4"/><feColorMatrix values="0 0 0 0 .5  0 0 0 0 .5  0 0 0 0 .5  0 0 0 .9 -.28"/></filter>
<radialGradient id="edge" r=".78"><stop offset=".55" stop-opacity="0"/><stop offset="1" stop-opacity=".55"/></radialGradient>`
  const cover = 'M0 0h720v1560H0z'
  // The order is the order of painting: the hall, then the darkened edge, then the grain, which
  // needs everything beneath it to blend with. The size repeats the 720 × 1560 that
  // `loginBackground` draws on.
  const drawing = `<svg xmlns="http://www.w3.org/2000/svg" width="720" height="1560" viewBox="0 0 720 1560">${grain}${loginBackground()}<path fill="url(#edge)" d="${cover}"/><path filter="url(#grain)" style="mix-blend-mode:overlay" opacity=".5" d="${cover}"/></svg>`
  await paint(drawn, 720, 1560, drawing)
  // Waits until the WebP is written and throws if the conversion fails, so the PNG is removed only
  // once it has served its purpose.
  execFileSync('convert', [
    fileURLToPath(drawn),
    '-quality',
    '74',
    fileURLToPath(new URL('../auth/login-bg.webp', target)),
  ])
  await rm(drawn)
}

const scenes = (await readdir(new URL('scenes/', import.meta.url))).map((file) => file.replace('.glsl', ''))
/**
 * Pictures that are painted from SVG instead of being exposed from a shader. Their keys are also
 * the names accepted on the command line.
 */
const others = { 'brand-logo': paintLogo, 'login-bg': paintLogin }
for (const name of wanted.length ? wanted : [...scenes, ...Object.keys(others)]) {
  console.log(name)
  // A painter returns a promise, which is never null, so `photograph` runs only for names that are
  // not in `others`. Each picture is awaited before the next one begins.
  await (others[name]?.() ?? photograph(name))
}
// An open browser would keep the script from ending.
await browser.close()
