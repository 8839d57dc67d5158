/*
 * Turns a motif's name and a seed into a whole SVG picture, returned as one string. The seed picks
 * the palette and feeds the one source of chance, from which sun, lights and hills take their
 * numbers in that order; another order would change the picture of a seed. The layers are joined
 * from back to front, because SVG paints later shapes over earlier ones.
 */
import { createRandom } from '../../chance'
import { MOTIFS, type Motif, type MotifName, type Palette } from './motifs'

const PALETTES: readonly [Palette, ...Palette[]] = [
  ['#240612', '#3b0d1c', '#570f20', '#7d1424', '#a81c27', '#d2452f', '#ec7c48', '#f7b471', '#fde7c3'],
  ['#050b1c', '#0b1733', '#122650', '#1b3a6f', '#285391', '#3f76b4', '#6fa3cf', '#a9cbe2', '#f7f0d6'],
  ['#041512', '#08251f', '#0e3a31', '#165345', '#23705c', '#3d9378', '#72b799', '#b1d8bd', '#f6f1d3'],
  ['#14061f', '#240d36', '#3a1650', '#56236b', '#7a3683', '#a45297', '#cf7fa6', '#ecb3b4', '#fdeadb'],
  ['#1c0d05', '#33190a', '#522a10', '#7a4218', '#a66023', '#cf8436', '#e8ad5c', '#f5d394', '#fff6dc'],
]

const WIDTH = 480
const HEIGHT = 640
/**
 * Largest first, so that each smaller ring stays visible on top. Ring 0 takes palette[1], the
 * colour of the background, and ring 7, the sun itself, takes palette[8].
 */
const RING_RADII = [430, 330, 262, 204, 154, 112, 76, 46]

/** A cover cut from coloured paper: rings of light over hills, and in front what the story is about. */
export function drawCover(name: MotifName, seed: number): string {
  const random = createRandom(seed)
  const between = (least: number, most: number): number => Math.round(least + random() * (most - least))
  // Seed 7 takes palette 7 % 5 = 2. The fallback serves a seed that gives no valid index, such as
  // a negative one.
  const palette = PALETTES[seed % PALETTES.length] ?? PALETTES[0]
  // Widened to Motif, because only one entry of MOTIFS has `isSnowing` and the exact types
  // wouldn't let it be read from the others.
  const motif: Motif = MOTIFS[name]
  const sun = { x: between(130, 350), y: between(190, 290) }

  const rings = RING_RADII.map((radius, index) => circle(sun.x, sun.y, radius, palette[index + 1]))
  // Stars stay above 240 with radii of 1 to 2.5; snowflakes fall down to 620 with radii up to 4.5.
  const lights = Array.from({ length: 22 }, () =>
    circle(
      between(10, 470),
      between(14, motif.isSnowing ? 620 : 240),
      between(2, motif.isSnowing ? 9 : 5) / 2,
      palette[8],
    ),
  )
  // Each nearer hill is lower, flatter and darker: tops at 356, 394 and 432, heights of 34, 28 and
  // 22.
  const hills = [4, 3, 2].map((shade, index) => hill(356 + index * 38, 34 - index * 6, palette[shade] ?? ''))
  return [
    `<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 ${WIDTH} ${HEIGHT}" width="900" height="1200">`,
    `<rect width="${WIDTH}" height="${HEIGHT}" fill="${palette[1]}"/>`,
    ...rings,
    ...(motif.isSnowing ? [] : lights),
    ...hills,
    motif.draw(palette, sun.x),
    ...(motif.isSnowing ? lights : []),
    '</svg>',
  ].join('')

  /** A ridge from the left edge to the right one. */
  function hill(top: number, height: number, color: string): string {
    // Five points 120 apart span the full width, from 0 to 480.
    const steps = [0, 1, 2, 3, 4].map((step) => [step * 120, top + between(-height, height)] as const)
    const curves = steps.slice(1).map(([x, y], index) => {
      // `slice(1)` shifts the index by one, so steps[index] is the point before this one. Both
      // control points keep the height of their own end, which makes the ridge level at each point
      // and free of kinks.
      const [, before] = steps[index] ?? [0, top]
      return `C${x - 70} ${before} ${x - 50} ${y} ${x} ${y}`
    })
    return `<path d="M0 ${steps[0]?.[1]}${curves.join('')}V${HEIGHT}H0z" fill="${color}"/>`
  }
}

const circle = (x: number, y: number, radius: number, color = ''): string =>
  `<circle cx="${x}" cy="${y}" r="${radius}" fill="${color}"/>`
