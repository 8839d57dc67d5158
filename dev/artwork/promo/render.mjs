// Makes the pictures that the local back end offers for promo videos. Run by hand, in a minute:
//   npm install --no-save @iconify-json/fluent-emoji && node dev/artwork/promo/render.mjs
// The people are "ToonHead" by Johan Melin (CC BY 4.0), the things are of "Fluent Emoji" (MIT).
import { readFile, writeFile } from 'node:fs/promises'
import { createAvatar } from '@dicebear/core'
import * as toonHead from '@dicebear/toon-head'
import { chromium } from 'playwright-core'
import { films, people, props } from './subjects.mjs'

const root = new URL('../../../', import.meta.url)
const result = new URL('service/promo/pictures/files/', root)
const icons = process.env.ICONS ?? new URL('node_modules/@iconify-json/fluent-emoji/icons.json', root)
const { icons: things } = JSON.parse(await readFile(icons, 'utf8'))

/** By its name's ending: how high it is, and how coarse it may be. */
const SIZES = { '': [1200, 0.82], '-preview': [960, 0.78], '-thumbnail': [384, 0.76] }

const asAddress = (type, bytes) => `data:${type};base64,${Buffer.from(bytes).toString('base64')}`
const still = async (name) => asAddress('image/jpeg', await readFile(new URL(`service/films/stills/${name}.jpg`, root)))

/**
 * A list with a single entry leaves the avatar library no choice, and a probability of 0 or 100
 * settles whether an optional part is there. So one look gives the same person on every run. Age
 * swaps the second clothes, grey hair, other eyes and skin in, and a beard shows only on the old
 * version.
 */
function drawPerson({ hair, rearHair, clothes, beard, eyes, color, cloth }, isOld) {
  const svg = createAvatar(toonHead, {
    hair: [hair],
    rearHair: rearHair ? [rearHair] : [],
    rearHairProbability: rearHair ? 100 : 0,
    beard: beard ? [beard] : [],
    beardProbability: beard && isOld ? 100 : 0,
    clothes: [clothes[isOld ? 1 : 0]],
    eyes: [isOld ? 'bow' : eyes],
    eyebrows: [isOld ? 'neutral' : 'happy'],
    mouth: ['smile'],
    hairColor: [isOld ? 'c9c6c2' : color],
    clothesColor: [isOld ? '545454' : cloth],
    skinColor: [isOld ? 'e8b596' : 'f1c3a5'],
    size: 960,
  }).toString()
  return asAddress('image/svg+xml', Buffer.from(svg))
}

function drawThing(name) {
  const { body, width = 32, height = 32 } = things[name]
  const size = `viewBox="0 0 ${width} ${height}" width="960" height="960"`
  // Only names with "umbrella" are recoloured, and only colours of six digits, since `redden` cuts
  // them at fixed places.
  const drawing = name.includes('umbrella') ? body.replace(/#[\dA-F]{6}\b/gi, redden) : body
  return asAddress('image/svg+xml', Buffer.from(`<svg xmlns="http://www.w3.org/2000/svg" ${size}>${drawing}</svg>`))
}

/** The umbrellas are purple, those of the stories are red. */
function redden(color) {
  // In `#rrggbb` green begins at 3 and blue at 5.
  const [green, blue] = [3, 5].map((start) => color.slice(start, start + 2))
  // A colour counts as purple when its blue is more than 16 above its green. Blue then moves to
  // red, and green fills both other places: `#8d65c5` has 197 against 101 and becomes `#c56565`.
  // Greys and warm colours stay as they are.
  return Number.parseInt(blue, 16) > Number.parseInt(green, 16) + 16 ? `#${blue}${green}${green}` : color
}

/** Runs in the browser. Puts a subject before a scene that is out of focus, and gives the picture in each size. */
async function compose({ backdrop, subject, isThing, hue, sizes }) {
  // The size of an image is known only once it is decoded, and the scales below are reckoned from
  // it.
  const load = async (address) => {
    const image = new Image()
    image.src = address
    await image.decode()
    return image
  }
  const scene = await load(backdrop)
  const front = subject && (await load(subject))
  return Promise.all(
    Object.entries(sizes).map(async ([ending, [longest, quality]]) => {
      // With a subject the picture is 3:4, without one it keeps the shape of the scene. The longer
      // side gets `longest`: 1200 gives 900 by 1200, and a wide 16:9 scene at 384 gives 384 by
      // 216.
      const ratio = subject ? 3 / 4 : scene.width / scene.height
      const [width, height] = ratio < 1 ? [longest * ratio, longest] : [longest, longest / ratio]
      const canvas = new OffscreenCanvas(Math.round(width), Math.round(height))
      const pen = canvas.getContext('2d')
      // The larger ratio makes the scene cover the canvas. The extra quarter behind a subject
      // keeps the edges, which blurring makes see-through, outside: 540 by 960 on a canvas of 900
      // by 1200 is drawn 1125 wide, 112 pixels over on either side.
      const scale = Math.max(canvas.width / scene.width, canvas.height / scene.height) * (subject ? 1.25 : 1)
      const [wide, high] = [scene.width * scale, scene.height * scale]
      if (subject)
        pen.filter = `blur(${height / 45}px) saturate(1.15) brightness(${isThing ? 0.8 : 1.1}) hue-rotate(${hue}deg)`
      pen.drawImage(scene, (canvas.width - wide) / 2, (canvas.height - high) / 2, wide, high)
      // A filter stays set on the context, so it must be cleared or the subject would be blurred
      // too.
      pen.filter = 'none'
      if (subject && isThing) {
        const light = pen.createRadialGradient(width / 2, height * 0.46, 0, width / 2, height * 0.46, height * 0.55)
        light.addColorStop(0, 'rgba(255, 240, 214, 0.75)')
        light.addColorStop(1, 'rgba(255, 240, 214, 0)')
        pen.fillStyle = light
        pen.fillRect(0, 0, width, height)
        pen.filter = `blur(${height / 70}px)`
        pen.fillStyle = 'rgba(20, 10, 5, 0.5)'
        pen.beginPath()
        // The last angle, 7, is more than a full turn, so the ellipse is closed.
        pen.ellipse(width / 2, height * 0.765, width * 0.3, height * 0.026, 0, 0, 7)
        pen.fill()
        pen.filter = 'none'
        // A square of 72% of the width, centred. On 900 by 1200 it is 648 wide and reaches from
        // 276 down to 924, so its foot meets the shadow at 918.
        pen.drawImage(front, width * 0.14, height * 0.5 - width * 0.36, width * 0.72, width * 0.72)
      } else if (subject) {
        pen.shadowColor = 'rgba(10, 10, 30, 0.45)'
        pen.shadowBlur = height / 30
        // The person is wider than the picture by 9% on either side and stands on its lower edge,
        // so that the shoulders run out of the frame.
        pen.drawImage(front, width * -0.09, height - width * 1.18, width * 1.18, width * 1.18)
      }
      const blob = await canvas.convertToBlob({ type: 'image/webp', quality })
      const bytes = new Uint8Array(await blob.arrayBuffer())
      return [ending, Array.from(bytes)]
    }),
  )
}

const browser = await chromium.launch({
  executablePath: process.env.CHROMIUM ?? '/usr/bin/chromium',
  args: ['--no-sandbox'],
})
const page = await browser.newPage()

async function render(name, details, sizes = SIZES) {
  // Playwright sends `compose` to the page as source text, so it can use no name of this module;
  // even the sizes must go in as an argument. `details` comes after the default hue and so may
  // replace it.
  for (const [ending, bytes] of await page.evaluate(compose, { hue: 0, ...details, sizes })) {
    await writeFile(new URL(`${name}${String(ending)}.webp`, result), Uint8Array.from(bytes))
  }
}

for (const [name, look] of Object.entries(people)) {
  const backdrop = await still(look.still)
  await render(`${name}-young`, { backdrop, subject: drawPerson(look, false) })
  await render(`${name}-old`, { backdrop, subject: drawPerson(look, true), hue: 25 })
}
/**
 * The version's index picks its backdrop, so this list must be at least as long as the longest
 * list of versions in `props`.
 */
const tables = ['kitchen-1', 'train-cover-2', 'stage-cover-2', 'snow-2']
for (const [name, versions] of Object.entries(props)) {
  for (const [index, thing] of versions.entries()) {
    await render(`${name}-${index + 1}`, {
      backdrop: await still(tables[index]),
      subject: drawThing(thing),
      isThing: true,
    })
  }
}
for (const film of films) {
  for (const name of [`${film}-cover-1`, `${film}-cover-2`]) {
    // Without a subject the cover is neither blurred nor cropped, only made smaller.
    await render(name, { backdrop: await still(name) }, { '-thumbnail': SIZES['-thumbnail'] })
  }
}
await browser.close()
