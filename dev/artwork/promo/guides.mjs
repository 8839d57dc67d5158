// Makes the examples of good photos that the promo wizard shows. Run by hand:
//   npm install --no-save @iconify-json/fluent-emoji && node dev/artwork/promo/guides.mjs
// The person is "ToonHead" by Johan Melin (CC BY 4.0), the thing is of "Fluent Emoji" (MIT).
import { readFile, writeFile } from 'node:fs/promises'
import { createAvatar } from '@dicebear/core'
import * as toonHead from '@dicebear/toon-head'
import { chromium } from 'playwright-core'

/**
 * Three levels up from this folder lies the root of the project. Paths built on it do not depend
 * on where the script is started.
 */
const root = new URL('../../../', import.meta.url)
/**
 * A path given in ICONS is a plain text and so counts from the working folder, unlike the default,
 * which counts from the root.
 */
const icons = process.env.ICONS ?? new URL('node_modules/@iconify-json/fluent-emoji/icons.json', root)
const { icons: things } = JSON.parse(await readFile(icons, 'utf8'))
/**
 * `Buffer.from` takes a text as UTF-8 as well as bytes, so this one function serves drawings, the
 * still and screenshots.
 */
const asAddress = (type, bytes) => `data:${type};base64,${Buffer.from(bytes).toString('base64')}`

const face = createAvatar(toonHead, {
  hair: ['sideComed'],
  rearHairProbability: 0,
  beardProbability: 0,
  clothes: ['tShirt'],
  mouth: ['smile'],
  eyes: ['happy'],
  eyebrows: ['neutral'],
  hairColor: ['2c1b18'],
  clothesColor: ['ffffff'],
  skinColor: ['f1c3a5'],
}).toString()
/**
 * The body is only the inside of a drawing and needs an `<svg>` around it. An icon that names no
 * size of its own is taken as 32 by 32.
 */
const { body, width = 32, height = 32 } = things['red-paper-lantern']
const lantern = `<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 ${width} ${height}">${body}</svg>`
const scene = asAddress('image/jpeg', await readFile(new URL('service/films/stills/lanterns-cover-1.jpg', root)))

const svg = (text) => asAddress('image/svg+xml', text)
/**
 * Each key is the path of the result below `public/static/promo-creation`, without its ending.
 * `writeFile` makes no folders, so those of the keys must exist. Pictures are put in as data
 * addresses, so that the page has nothing to fetch.
 */
const PICTURES = {
  'people/reference-face': `<body style="background:radial-gradient(circle at 50% 40%,#fff,#e9dfe2)">
    <img src="${svg(face)}" style="position:absolute;left:-22%;bottom:-14%;width:144%">`,
  'guides/prop': `<body style="background:radial-gradient(circle at 50% 46%,#fff 40%,#ece7ea)">
    <i style="position:absolute;left:28%;top:77%;width:44%;height:4%;border-radius:50%;background:#1f1a2455;filter:blur(7px)"></i>
    <img src="${svg(lantern)}" style="position:absolute;left:14%;top:21%;width:72%">`,
  'guides/scene': `<body style="background:url(${scene}) center/cover">`,
}

const browser = await chromium.launch({
  executablePath: process.env.CHROMIUM ?? '/usr/bin/chromium',
  args: ['--no-sandbox'],
})
/**
 * The screenshot has the size of this window, so each guide comes out 360 by 480, upright at 3:4.
 */
const page = await browser.newPage({ viewport: { width: 360, height: 480 } })
for (const [name, html] of Object.entries(PICTURES)) {
  await page.setContent(`<style>body{margin:0;height:100vh;overflow:hidden;position:relative}</style>${html}`)
  await page.waitForTimeout(300)
  // Playwright takes screenshots as PNG or JPEG but not as WebP, so the picture goes back into the
  // page, where a canvas codes it anew.
  const still = asAddress('image/png', await page.screenshot())
  const bytes = await page.evaluate(async (address) => {
    const image = new Image()
    image.src = address
    await image.decode()
    const canvas = new OffscreenCanvas(image.width, image.height)
    canvas.getContext('2d').drawImage(image, 0, 0)
    const blob = await canvas.convertToBlob({ type: 'image/webp', quality: 0.82 })
    // The bytes leave the browser as a plain list of numbers and become bytes again when they are
    // written.
    return Array.from(new Uint8Array(await blob.arrayBuffer()))
  }, still)
  await writeFile(new URL(`public/static/promo-creation/${name}.webp`, root), Uint8Array.from(bytes))
}
await browser.close()
