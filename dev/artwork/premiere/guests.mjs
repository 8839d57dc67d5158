// Draws three guests as they come, and as the cameras on the red carpet see them: node dev/artwork/premiere/guests.mjs
// The people are "ToonHead" by Johan Melin (CC BY 4.0).
import { readFile, writeFile } from 'node:fs/promises'
import { createAvatar } from '@dicebear/core'
import * as toonHead from '@dicebear/toon-head'
import { chromium } from 'playwright-core'

/**
 * Makes each guest's pictures in two steps: DiceBear builds the person as an SVG in Node, then a
 * Chromium page paints that person on a canvas and returns the encoded bytes. A guest gets one
 * portrait before a plain wall and one evening picture per entry of SHOTS before the blurred
 * carpet. The carpet picture is read from the same folder that receives the results, so it has to
 * be there first.
 */
const folder = new URL('../../../public/static/launch/premiere-v3/', import.meta.url)

const GUESTS = {
  young: {
    look: { hair: 'sideComed', rearHair: 'longWavy', color: '3b2219' },
    portrait: { file: 'portrait-young.jpg', clothes: 'tShirt', cloth: 'e9b44c', wall: ['#dbe9ee', '#9fbfcb'] },
    evening: { clothes: 'dress', cloth: 'c8933f' },
  },
  mature: {
    look: { hair: 'bun', color: '5b4a44' },
    portrait: { file: 'portrait-mature.jpg', clothes: 'turtleNeck', cloth: '5f7f78', wall: ['#f1e4d3', '#cfae8c'] },
    evening: { clothes: 'dress', cloth: '1f6f64' },
  },
  man: {
    look: { hair: 'undercut', beard: 'moustacheTwirl', color: '4a4340' },
    portrait: { file: 'portrait-man.webp', clothes: 'shirt', cloth: '6d8fb5', wall: ['#e2e4ec', '#a9b0c4'] },
    evening: { clothes: 'openJacket', cloth: '26262e' },
  },
}

/** From the left, the front and the right. `turn` is where the guest looks. */
const SHOTS = [
  { turn: -1, eyes: 'happy', mouth: 'smile' },
  { turn: 0, eyes: 'bow', mouth: 'laugh' },
  { turn: 1, eyes: 'wide', mouth: 'smile' },
]

/**
 * Pictures travel to the page as data addresses, so it needs no access to files and its canvas
 * stays readable.
 */
const asAddress = (type, bytes) => `data:${type};base64,${Buffer.from(bytes).toString('base64')}`

function drawPerson({ hair, rearHair, beard, color }, { clothes, cloth, eyes = 'happy', mouth = 'smile' }) {
  // DiceBear picks one entry from each list, so lists of one leave nothing to chance. The optional
  // parts are settled by a probability of 0 or 100.
  const options = {
    hair: [hair],
    rearHair: rearHair ? [rearHair] : [],
    rearHairProbability: rearHair ? 100 : 0,
    beard: beard ? [beard] : [],
    beardProbability: beard ? 100 : 0,
    clothes: [clothes],
    eyes: [eyes],
    mouth: [mouth],
    eyebrows: ['happy'],
    hairColor: [color],
    clothesColor: [cloth],
    skinColor: ['f1c3a5'],
    size: 960,
  }
  return asAddress('image/svg+xml', Buffer.from(createAvatar(toonHead, options).toString()))
}

/** Runs in the browser. */
async function photograph({ person, wall, world, turn = 0, type }) {
  const load = async (address) => {
    const image = new Image()
    image.src = address
    await image.decode()
    return image
  }
  const [width, height] = [540, 720]
  const canvas = new OffscreenCanvas(width, height)
  const pen = canvas.getContext('2d')

  // Beyond the radius the gradient is transparent, so filling the whole canvas paints just the
  // round light.
  function glow(x, y, radius, color) {
    const light = pen.createRadialGradient(x, y, 0, x, y, radius)
    light.addColorStop(0, color)
    light.addColorStop(1, 'transparent')
    pen.fillStyle = light
    pen.fillRect(0, 0, width, height)
  }

  if (wall) {
    const shade = pen.createLinearGradient(0, 0, 0, height)
    // The index serves as the gradient's offset, 0 at the top and 1 at the bottom. A third colour
    // would get offset 2, which addColorStop refuses.
    for (const [index, color] of wall.entries()) shade.addColorStop(index, color)
    pen.fillStyle = shade
    pen.fillRect(0, 0, width, height)
    glow(width * 0.3, height * 0.2, height * 0.5, 'rgb(255 255 255 / 50%)')
  } else {
    const scene = await load(world)
    pen.filter = 'blur(7px) brightness(1.7) saturate(1.1)'
    // The scene is 864 wide on a canvas of 540. Its left edge lies at -32 for turn -1, -162 for 0
    // and -292 for 1, so the background shifts with the view and still covers both sides.
    pen.drawImage(scene, -width * (0.3 + turn * 0.24), -height * 0.52, width * 1.6, width * 3.2)
    // Without this the guest would be blurred and brightened like the carpet.
    pen.filter = 'none'
    glow(width / 2, height * 0.5, height * 0.56, 'rgb(255 214 150 / 46%)')
  }
  pen.save()
  pen.translate(width / 2 + turn * width * 0.05, height)
  // The origin is now the middle of the lower edge, so mirroring and slanting leave the guest
  // standing in place. Only turn -1 mirrors; the front view gets neither.
  pen.transform(turn < 0 ? -1 : 1, 0, Math.abs(turn) * -0.05, 1, 0, 0)
  pen.shadowColor = 'rgb(10 4 10 / 50%)'
  pen.shadowBlur = 30
  pen.drawImage(await load(person), -width * 0.6, -width * 1.2, width * 1.2, width * 1.2)
  // Also drops the shadow, which would otherwise apply to the lights below.
  pen.restore()
  if (!wall) {
    // The front view has turn 0 and takes its main flash from the right, then a second one from
    // the left.
    const side = turn || 1
    pen.globalCompositeOperation = 'screen'
    glow(width * (0.5 + side * 0.47), height * 0.2, height * 0.34, 'rgb(255 246 226 / 92%)')
    if (!turn) glow(width * 0.03, height * 0.26, height * 0.28, 'rgb(255 246 226 / 80%)')
    glow(width * (0.5 + side * 0.42), height * 0.64, height * 0.12, 'rgb(255 240 214 / 76%)')
  }
  const blob = await canvas.convertToBlob({ type, quality: 0.82 })
  // A plain array of numbers survives the way from the page back to Node; a Blob would not.
  return Array.from(new Uint8Array(await blob.arrayBuffer()))
}

const browser = await chromium.launch({ executablePath: process.env.CHROMIUM ?? '/usr/bin/chromium' })
const page = await browser.newPage()
const world = asAddress('image/webp', await readFile(new URL('carpet-world.webp', folder)))

async function save(file, picture) {
  const type = file.endsWith('.jpg') ? 'image/jpeg' : 'image/webp'
  // Playwright sends the function as text, so photograph can use only what this object carries.
  await writeFile(new URL(file, folder), Uint8Array.from(await page.evaluate(photograph, { ...picture, type })))
}

for (const [name, { look, portrait, evening }] of Object.entries(GUESTS)) {
  await save(portrait.file, { person: drawPerson(look, portrait), wall: portrait.wall })
  // The turn goes to the camera, the eyes and mouth go to the drawing. The young guest's first
  // shot is young-shot-1.webp.
  for (const [index, { turn, ...face }] of SHOTS.entries()) {
    await save(`${name}-shot-${index + 1}.webp`, { person: drawPerson(look, { ...evening, ...face }), world, turn })
  }
}
await browser.close()
