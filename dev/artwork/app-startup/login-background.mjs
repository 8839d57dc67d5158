import { glow, randomFrom } from './brushes.mjs'

const WIDTH = 720
const HEIGHT = 1560

/**
 * The hall just before the film begins. The form stands where the screen is; the user sits behind the others.
 * Short phones cut the picture at the top.
 */
export function loginBackground() {
  return (
    `<linearGradient id="hall" x2="0" y2="1">${stops('#12060d', '#2b0a16', '#5e1620', '#4a111a', '#1f070d', '#0c0306')}</linearGradient>` +
    `<path fill="url(#hall)" d="M0 0h${WIDTH}v${HEIGHT}H0z"/>` +
    glow(360, 640, 640, '#ff7a4d', 0.42, 1.05) +
    glow(360, 700, 380, '#ffd3a0', 0.3, 0.9) +
    dust() +
    curtain() +
    `<g transform="translate(${WIDTH}) scale(-1 1)">${curtain()}</g>` +
    glow(360, 1120, 420, '#ff8a5c', 0.3, 0.3) +
    rows.map(drawRow).join('')
  )
}

const stops = (...colors) =>
  colors.map((color, index) => `<stop offset="${index / (colors.length - 1)}" stop-color="${color}"/>`).join('')

/** Specks that show where the light goes. */
function dust() {
  const random = randomFrom(23)
  const specks = Array.from({ length: 70 }, () => {
    const [x, y, radius] = [110 + random() * 500, 60 + random() * 1000, 0.8 + random() * random() * 3.4]
    return `<circle cx="${x.toFixed(0)}" cy="${y.toFixed(0)}" r="${radius.toFixed(1)}" opacity="${(0.1 + random() * 0.3).toFixed(2)}"/>`
  })
  return `<g fill="#ffe0b8">${specks.join('')}</g>`
}

/** Velvet, gathered by a cord above the seats. */
function curtain() {
  const shape = 'M-10-10H142C150 380 128 700 64 1010q44 130 40 560H-10z'
  const folds = Array.from({ length: 7 }, (_, index) => {
    const [top, waist] = [index * 22, index * 10]
    return `<path d="M${top}-10C${top + 6} 380 ${waist + 20} 760 ${waist} 1010q${index * 5} 160 ${index * 6} 560h14q0-400-${index * 3 + 2}-560C${waist + 28} 760 ${top + 20} 380 ${top + 13}-10z"/>`
  }).join('')
  return (
    `<linearGradient id="velvet" x2="0" y2="1">${stops('#3a0810', '#7d121d', '#6a0f19', '#2a060c')}</linearGradient>` +
    `<path fill="#000" opacity=".4" filter="url(#soft9)" transform="translate(12 6)" d="${shape}"/>` +
    `<path fill="url(#velvet)" d="${shape}"/>` +
    `<g fill="#24040a" opacity=".5" filter="url(#soft3)">${folds}</g>` +
    `<path fill="none" stroke="#ff9a6a" stroke-width="3" opacity=".34" filter="url(#soft3)" d="M141-10C149 380 127 700 63 1010"/>` +
    '<path fill="none" stroke="#d99a4e" stroke-width="9" stroke-linecap="round" d="M-6 996q40 26 72 14"/><path fill="none" stroke="#8a5522" stroke-width="2" stroke-dasharray="3 6" d="M-6 999q40 26 72 14"/>'
  )
}

/** From behind, each on a head of the same size. */
const HAIR = {
  short: 'M-18-30q-3-29 18-29t18 29q0 14-6 20h-24q-6-6-6-20z',
  long: 'M-19-30q-4-30 19-30t19 30q2 26 6 40-25 8-50 0 4-14 6-40z',
  bun: 'M-17-28q-3-26 11-28-4-5-2-10 8-9 16 0 2 5-2 10 14 2 11 28 0 12-6 18h-22q-6-6-6-18z',
  cap: 'M-20-38q0-22 20-22t20 22l4 3q-2 5-6 5 0 14-6 20h-24q-6-6-6-20-4 0-6-5z',
}

/** From the front to the back of the hall; `at` is the place in the row. Two who lean towards each other came together. */
const rows = [
  {
    y: 1156,
    seat: 74,
    color: '#57111c',
    rim: 0.6,
    people: [
      ['short', 2],
      ['long', 5, 9],
      ['short', 6, -8],
      ['bun', 8],
    ],
  },
  {
    y: 1236,
    seat: 96,
    color: '#430c16',
    rim: 0.5,
    people: [
      ['cap', 1],
      ['long', 3],
      ['bun', 4, 6, 0.8],
      ['short', 5],
    ],
  },
  {
    y: 1338,
    seat: 126,
    color: '#2e0810',
    rim: 0.38,
    people: [
      ['short', 1, 8],
      ['long', 2, -9],
      ['cap', 5],
    ],
  },
  { y: 1470, seat: 168, color: '#1b050a', rim: 0.26, people: [['bun', 3]] },
]

function drawRow({ y, seat, color, rim, people }, row) {
  const offset = (row % 2 ? -0.5 : -0.1) * seat
  const seats = Array.from({ length: Math.ceil(WIDTH / seat) + 2 }, (_, index) =>
    drawSeat(offset + index * seat, y, seat, color, rim),
  )
  const heads = people.map(([hair, at, lean = 0, size = 1]) => {
    const place = `translate(${offset + (at + 0.5) * seat} ${y}) scale(${(seat / 100) * size}) rotate(${lean})`
    return `<g transform="${place}">${drawPerson(HAIR[hair], rim)}</g>`
  })
  return heads.join('') + seats.join('') + `<path fill="${color}" d="M0 ${y + seat * 0.7}h${WIDTH}v${HEIGHT}H0z"/>`
}

function drawSeat(left, y, size, color, rim) {
  const [x, width, round] = [left + size * 0.05, size * 0.9, size * 0.26]
  const edge = `M${x} ${y + round}q0-${round} ${round}-${round}h${width - 2 * round}q${round} 0 ${round} ${round}`
  return `<path fill="${color}" d="${edge}v${size}h${-width}z"/><path fill="none" stroke="#ff9a6a" stroke-width="${size * 0.018}" opacity="${rim}" d="${edge}"/>`
}

/** The light of the screen catches hair and shoulders: the same shape, a little higher, lies behind. */
function drawPerson(hair, rim) {
  const shape = `<path d="M-40 30q-2-33 22-38 12-2 12-12H6q0 10 12 12 24 5 22 38z"/><path d="${hair}"/>`
  return `<g fill="#ffb483" opacity="${rim + 0.15}" transform="translate(0 -2.200)">${shape}</g><g fill="#16050b">${shape}</g>`
}
