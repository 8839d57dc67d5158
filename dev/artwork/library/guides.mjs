// Makes the examples of the four photos that a character is made of. Run by hand: node dev/artwork/library/guides.mjs
// The face is "ToonHead" by Johan Melin (CC BY 4.0); the rest is drawn to match it.
import { execFileSync } from 'node:child_process'
import { createAvatar } from '@dicebear/core'
import * as toonHead from '@dicebear/toon-head'
import { chromium } from 'playwright-core'

/**
 * Skin and hair are shared by the generated portrait and the heads drawn by hand, so that all four
 * pictures show the same person. They carry the `#` that SVG needs; the avatar options take it off
 * with `slice(1)`.
 */
const SKIN = '#f1c3a5'
const HAIR = '#2c1b18'
const LINE = 'stroke="#000" stroke-width="1.4" stroke-linejoin="round"'

/**
 * Each list holds a single choice, so nothing is left to chance for these features, and a
 * probability of 0 leaves the feature out. The SVG text is used twice: whole for the face, and
 * cropped as the head of the front view.
 */
const portrait = createAvatar(toonHead, {
  hair: ['sideComed'],
  rearHairProbability: 0,
  beardProbability: 0,
  clothes: ['tShirt'],
  mouth: ['smile'],
  eyes: ['happy'],
  eyebrows: ['neutral'],
  hairColor: [HAIR.slice(1)],
  clothesColor: ['ffffff'],
  skinColor: [SKIN.slice(1)],
}).toString()

/** Heads are drawn on the portrait's own grid, where a face reaches from 118 to 591. */
const onBody = (head, x = 300) => `<g transform="translate(${x - 384 * 0.4} ${8}) scale(0.4)">${head}</g>`

/**
 * Replaces the portrait's own root element with one that ends at y = 592, just below the chin. An
 * inner SVG clips what lies outside it, so the portrait's shoulders disappear. At 0.4 of the size
 * and 8 lower, the cut falls at 244.8, right where the drawn shirt begins at 246.
 */
const headFront = `<svg width="768" height="592" viewBox="0 0 768 592">${portrait.replace(/^<svg[^>]*>|<\/svg>$/g, '')}</svg>`
/**
 * Neck and ears come first because the hair has to cover their edges. The neck ends at 610, which
 * `onBody` turns into 252, so it reaches a little over the shirt.
 */
const headBack = `
  <path d="M336 480h97v130h-97z" fill="${SKIN}"/><path d="M336 556h97v30q-48 16-97 0z" fill="#000" fill-opacity="0.16"/>
  <path d="M236 400c-34-20-66 0-56 52 8 42 38 48 62 42zM532 400c34-20 66 0 56 52-8 42-38 48-62 42z" fill="${SKIN}" stroke="#000" stroke-width="3"/>
  <path d="M384 118c-124-4-190 104-172 262 8 90 34 142 72 164 20 12 34-6 52 4 24 14 38 4 52-4 18 10 36 12 52 0 20-10 34 6 50-6 36-26 58-76 66-158 18-158-48-258-172-262z"
    fill="${HAIR}" stroke="#000" stroke-width="3"/>
  <path d="M384 170c-20 60-24 120-16 190M300 210c-26 60-30 130-18 200M470 210c26 60 30 130 18 200" fill="none" stroke="#fff" stroke-opacity="0.09" stroke-width="9" stroke-linecap="round"/>`
/**
 * Looks to the right. The hair is painted over the face, and the ear last of all, so that it lies
 * on the hair.
 */
const headSide = `
  <path d="M318 460h104v150h-104z" fill="${SKIN}"/><path d="M330 560q60 34 92 4v34h-92z" fill="#000" fill-opacity="0.16"/>
  <path d="M262 330C262 190 330 140 420 146c86 8 124 74 122 160 0 24 4 40 14 58 10 20 26 42 22 52-4 12-26 10-32 14 4 14 8 22 2 32 6 12 2 22-6 28 4 22-2 44-16 56-34 26-96 30-150 10-70-26-114-96-114-226z"
    fill="${SKIN}" stroke="#000" stroke-width="3"/>
  <path d="M524 488c-18 8-34 8-50 0" fill="none" stroke="#3f2626" stroke-opacity="0.6" stroke-width="7" stroke-linecap="round"/>
  <ellipse cx="494" cy="400" rx="17" ry="26" fill="#4b2422"/><path d="M462 388c14-22 40-26 58-12l12-8" fill="none" stroke="#4b2422" stroke-width="10" stroke-linecap="round"/>
  <path d="M466 336c20-16 42-16 60-2" fill="none" stroke="${HAIR}" stroke-width="13" stroke-linecap="round"/>
  <path d="M548 300c-30-6-60-30-76-62-18 40-52 62-92 70-6 30-2 60-8 92-12-8-30-6-38 8-12 22-6 62 14 78-6 26-22 44-40 50-62-40-96-120-92-220 6-130 90-212 212-202 92 8 140 72 120 186z"
    fill="${HAIR}" stroke="#000" stroke-width="3"/>
  <path d="M350 402c30-16 52 8 46 44-4 34-26 54-46 46-22-10-24-74 0-90z" fill="${SKIN}" stroke="#000" stroke-width="3"/>
  <path d="M358 426c16-4 22 14 12 36" fill="none" stroke="#000" stroke-opacity="0.25" stroke-width="7" stroke-linecap="round"/>`

/**
 * Draws a half and its reflection about x = 300, the middle of the body: x becomes 600 − x, so a
 * shoe that begins at 236 has a twin that begins at 364.
 */
const mirrored = (half) => `${half}<g transform="matrix(-1 0 0 1 600 0)">${half}</g>`
const shoe = `<path d="M236 690h52c2 14 6 26 4 36-2 8-58 8-62 0-4-12 4-22 6-36z" fill="#fff" ${LINE}/><path d="M231 722h60v7q-30 7-60 0z" fill="#c1121f"/>`
const arm = `<path d="M200 366c-12 40-18 74-16 104-4 16 0 30 12 32 12 0 18-12 17-28 6-32 13-64 20-98z" fill="${SKIN}" ${LINE}/>`
/**
 * Arms and shoes lie at the back so that the clothes hide their open ends. The arms start at 366,
 * under sleeves that reach to 372 and beyond; the shoes start at 690, under trousers that end at
 * 696.
 */
const clothes = `
  ${mirrored(arm)}${mirrored(shoe)}
  <path d="M230 446h140c4 80 2 166-2 250h-58l-10-168-10 168h-58c-4-84-6-170-2-250z" fill="#31456b" ${LINE}/>
  <path d="M266 246c-34 8-58 18-66 48l-20 78 46 14 8-34c2 40 0 72-6 112 48 10 96 10 144 0-6-40-8-72-6-112l8 34 46-14-20-78c-8-30-32-40-66-48-14 12-54 12-68 0z" fill="#fff" ${LINE}/>`
const collarFront = `<path d="M266 246c10 30 58 30 68 0l8 3c-12 42-72 42-84 0z" fill="#000" fill-opacity="0.14"/>`
const collarBack = `<path d="M262 247c18 14 58 14 76 0l4 3c-20 20-64 20-84 0z" fill="#000" fill-opacity="0.14"/>`
/**
 * Here the order differs from `clothes`: the near arm has to lie on the shirt, so it follows it,
 * and a separate sleeve comes last to cover the top of the arm.
 */
const bodySide = `
  <path d="M262 690h54c14 12 44 14 50 26 2 10-4 13-12 13h-90c-8-10-4-26-2-39z" fill="#fff" ${LINE}/><path d="M262 721h104q2 9-12 9h-90z" fill="#c1121f"/>
  <path d="M252 440h92c8 90-4 168-24 254h-62c4-90-12-160-6-254z" fill="#31456b" ${LINE}/>
  <path d="M270 246c-24 14-30 52-28 96 2 40 4 76 2 114 34 8 72 8 106 0 2-40 6-78 2-116-4-44-14-80-40-94-12 10-32 10-42 0z" fill="#fff" ${LINE}/>
  <path d="M276 366c-6 40-4 74 6 104-2 20 6 32 18 32 13-2 16-16 11-34 4-34 7-66 7-102z" fill="${SKIN}" ${LINE}/>
  <path d="M296 276c-22 2-30 24-28 52l2 50c18 6 38 6 54 0l2-50c2-30-8-52-30-52z" fill="#fff" ${LINE}/>`

/**
 * The grid of 600 × 800 has the same proportions as the window of 480 × 640, so the figure fills
 * it at exactly 0.8. The shadow comes before the body to stay under the shoes.
 */
const person = (body) => `
  <svg viewBox="0 0 600 800" style="position:absolute;inset:0"><ellipse cx="300" cy="731" rx="112" ry="11" fill="#1f1a24" fill-opacity="0.18"/>${body}</svg>`
/**
 * Only the front view needs it, because the heads for the side and the back bring a neck along. It
 * goes beneath the clothes, so the shirt cuts it off.
 */
const neck = `<path d="M280 225h40v34q-20 10-40 0z" fill="${SKIN}"/>`
/**
 * The face overhangs the window: 22% on either side makes 144% of its width, which keeps it
 * centred. The portrait has to be encoded, since a `#` would end the data address and a quotation
 * mark the attribute.
 */
const PICTURES = {
  face: `<img src="data:image/svg+xml,${encodeURIComponent(portrait)}" style="position:absolute;left:-22%;bottom:-14%;width:144%">`,
  front: person(`${neck}${clothes}${collarFront}${onBody(headFront)}`),
  side: person(`${bodySide}${onBody(headSide, 296)}`),
  back: person(`${clothes}${collarBack}${onBody(headBack)}`),
}

const browser = await chromium.launch({
  executablePath: process.env.CHROMIUM ?? '/usr/bin/chromium',
  args: ['--no-sandbox'],
})
const page = await browser.newPage({ viewport: { width: 480, height: 640 } })
// One page serves all four pictures, since `setContent` replaces the whole document each time. The
// key becomes part of the file name.
for (const [name, content] of Object.entries(PICTURES)) {
  // The hidden overflow cuts off the parts of the face that reach beyond the window and keeps
  // scroll bars out of the picture.
  await page.setContent(
    `<body style="margin:0;overflow:hidden;background:radial-gradient(circle at 50% 40%,#fff,#e9dfe2)">${content}`,
  )
  const file = new URL(`../../../public/static/asset-library/youth-${name}.png`, import.meta.url).pathname
  await page.screenshot({ path: file })
  // Reads and overwrites the same file, reducing it to 128 colours and dropping its metadata. The
  // call blocks, so the file is finished before the next picture begins, and a failed conversion
  // stops the script.
  execFileSync('convert', [file, '-colors', '128', '-strip', '-define', 'png:compression-level=9', file])
}
await browser.close()
