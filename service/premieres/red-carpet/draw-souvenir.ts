/*
 * Draws a souvenir as SVG text: one photo in a golden frame before curtains and a carpet, cut
 * differently for each shot. The shot picks a cut and a set of flashes, and both go with the
 * frame's measures into one template string. Nothing is stored or fetched, so the same photo and
 * shot give the same text. The photo goes into the markup as it comes, so the caller must pass an
 * address that is fit for an attribute.
 */
import type { Shot } from './photo-jobs'

/** How each picture cuts the photo: closer, and from its side. */
const CUTS: Record<Shot, { zoom: number; x: number; y: number; lean: number }> = {
  look: { zoom: 1, x: 0, y: 0, lean: 0 },
  left: { zoom: 1.25, x: 0.06, y: -0.03, lean: -2 },
  front: { zoom: 1.12, x: 0, y: -0.02, lean: 0 },
  right: { zoom: 1.25, x: -0.06, y: -0.03, lean: 2 },
}
/**
 * In units of the 720 by 960 picture. The circles of "right" mirror those of "left" around the
 * middle at 360: 70 becomes 650 and 48 becomes 672.
 */
const FLASHES: Record<Shot, readonly (readonly [x: number, y: number, radius: number])[]> = {
  look: [],
  left: [
    [70, 150, 90],
    [48, 420, 60],
  ],
  front: [
    [90, 90, 70],
    [630, 90, 70],
  ],
  right: [
    [650, 150, 90],
    [672, 420, 60],
  ],
}
/**
 * The middle lies at 110 + 250 = 360 and 110 + 320 = 430. The rotation in the template names that
 * point in plain numbers, so a moved frame needs them changed too.
 */
const FRAME = { x: 110, y: 110, width: 500, height: 640 }

/**
 * Twelve strips of 60 fill the width of 720 exactly.
 */
const folds = Array.from(
  { length: 12 },
  (_, index) => `<rect x="${index * 60}" width="60" height="960" fill="url(#fold)"/>`,
).join('')

/** The viewer's own photo, between curtain, carpet and cameras. */
export function drawSouvenir(photo: string, shot: Shot): string {
  const { zoom, x, y, lean } = CUTS[shot]
  // The photo grows while the frame stays, and the clip path cuts off what sticks out.
  const [width, height] = [FRAME.width * zoom, FRAME.height * zoom]
  // Centres the enlarged photo, then shifts it by a share of the frame. For "left" the width is
  // 625, so this is 110 - 62.5 + 30 = 77.5, and the photo ends at 702.5, still beyond the frame's
  // 610. A shift of more than (zoom - 1) / 2 would bare an edge.
  const left = FRAME.x + (FRAME.width - width) / 2 + x * FRAME.width
  const top = FRAME.y + (FRAME.height - height) / 2 + y * FRAME.height
  const frame = `x="${FRAME.x}" y="${FRAME.y}" width="${FRAME.width}" height="${FRAME.height}" rx="20"`
  const flashes = FLASHES[shot].map(([cx, cy, r]) => `<circle cx="${cx}" cy="${cy}" r="${r}" fill="url(#flash)"/>`)
  return `<svg xmlns="http://www.w3.org/2000/svg" width="720" height="960" viewBox="0 0 720 960">
<defs>
<linearGradient id="fold"><stop stop-color="#3d0610"/><stop offset=".45" stop-color="#8f1526"/><stop offset="1" stop-color="#3d0610"/></linearGradient>
<linearGradient id="carpet" x2="0" y2="1"><stop stop-color="#7d0f1f"/><stop offset="1" stop-color="#d52a3f"/></linearGradient>
<linearGradient id="gold" x2="1" y2="1"><stop stop-color="#fff0c2"/><stop offset=".5" stop-color="#c8933f"/><stop offset="1" stop-color="#ffe3a0"/></linearGradient>
<linearGradient id="shade" x2="0" y2="1"><stop offset=".8" stop-color="#2a0408" stop-opacity="0"/><stop offset="1" stop-color="#2a0408" stop-opacity=".4"/></linearGradient>
<radialGradient id="flash"><stop stop-color="#fff"/><stop offset=".2" stop-color="#fff6dc" stop-opacity=".8"/><stop offset="1" stop-color="#fff6dc" stop-opacity="0"/></radialGradient>
<clipPath id="frame"><rect ${frame}/></clipPath>
</defs>
${folds}
<rect y="780" width="720" height="180" fill="#1c0206"/>
<path d="M230 780h260l170 180H60z" fill="url(#carpet)"/>
<path d="M230 780 60 960M490 780l170 180" stroke="url(#gold)" stroke-width="5"/>
<g transform="rotate(${lean} 360 430)">
<rect ${frame} fill="#2a0408"/>
<g clip-path="url(#frame)"><image href="${photo}" x="${left}" y="${top}" width="${width}" height="${height}" preserveAspectRatio="xMidYMid slice"/></g>
<rect ${frame} fill="url(#shade)" stroke="url(#gold)" stroke-width="12"/>
</g>
${flashes.join('')}
</svg>`
}
