/** From the darkest paper to the light itself. */
export type Palette = readonly [string, string, string, string, string, string, string, string, string]

/**
 * A motif fills the 480 by 640 space of the cover and returns bare SVG elements, which the caller
 * places inside its own svg tag.
 */
export interface Motif {
  /** Words of a story that it fits. */
  words: readonly string[]
  /**
   * Moves the lights from behind the motif to in front of it, and makes them larger and spread
   * over almost the whole height.
   */
  isSnowing?: true
  /** `light` is how far to the right the sun or the moon stands. */
  draw(palette: Palette, light: number): string
}

/**
 * `more` is put straight after the closing quote of `fill`, so it has to begin with a space.
 */
const path = (d: string, color: string, more = ''): string => `<path d="${d}" fill="${color}"${more}/>`
const line = (d: string, color: string, width: number): string =>
  `<path d="${d}" fill="none" stroke="${color}" stroke-width="${width}" stroke-linecap="round"/>`
/**
 * Scales the shapes about their own point 0, 0 and then moves that point to x, y. Shapes are
 * therefore drawn around the spot on which they stand, with negative y upwards. Calls can be
 * nested, and then their scales multiply.
 */
const at = (x: number, y: number, scale: number, ...shapes: string[]): string =>
  `<g transform="translate(${x} ${y}) scale(${scale})">${shapes.join('')}</g>`
/**
 * A faint disc 2.6 times as wide lies under the bright one: radius 8 gets a halo of 20.8.
 */
const glow = (x: number, y: number, radius: number, color: string): string =>
  `<circle cx="${x}" cy="${y}" r="${radius * 2.6}" fill="${color}" opacity=".22"/><circle cx="${x}" cy="${y}" r="${radius}" fill="${color}"/>`

/** Somebody in a long coat, standing on the point 0, 0. */
const person = (color: string): string =>
  `<circle cx="0" cy="-62" r="9" fill="${color}"/>${path('M-15 0c-1-30 3-52 15-52s16 22 15 52z', color)}`

/**
 * The curve ends at the right edge at 548 - 8 - 22 = 518, and v122 takes it down to 640, the
 * bottom of the cover. A change to the curve's heights needs a new number there.
 */
const ground = (color: string): string => path('M0 548c90-34 170-22 250-8s160 8 230-22v122H0z', color)

/**
 * The tip is 120 above the point 0, 0 and the trunk reaches 14 below it, so a tree sinks a little
 * into the ground that was drawn before it.
 */
const pine = (color: string): string => path('M0-120l20 40h-9l17 34H15l20 46H4v14h-8V0h-31l20-46h-13l17-34h-9z', color)

/**
 * The order counts. The search for a story's motif takes the first entry with a fitting word, so a
 * text with both 河 and 树 gets the boat. The number and order of entries also decide which motif a
 * story without a fitting word gets. `as const satisfies` checks each entry and still keeps the
 * exact names for MotifName.
 */
export const MOTIFS = {
  boat: {
    words: ['渡口', '河', '船', '江', '桥', '码头', '海'],
    // The reflection is centred on `light`, so it lies straight below the sun.
    draw(palette, light) {
      const glints = [0, 1, 2, 3, 4, 5].map((row) => {
        // Odd rows are 22 wider on each side, which makes the edge flicker while the whole
        // narrows: the halves are 74, 87, 56, 69, 38 and 51.
        const half = 74 - row * 9 + (row % 2) * 22
        return line(`M${light - half} ${474 + row * 25}h${half * 2}`, palette[7], 5 - row * 0.5)
      })
      return [
        path('M0 452h480v188H0z', palette[2]),
        `<g opacity=".55">${glints.join('')}</g>`,
        at(
          240,
          540,
          1.25,
          path('M-112-16c30 12 60 16 112 16s84-4 112-20c-10 30-34 42-50 42H-62c-22 0-40-14-50-38z', palette[0]),
          at(38, -4, 1, person(palette[0])),
          line('M52-44L96 44', palette[0], 4),
          path('M-66-6v-26c4-24 62-24 66 0v26z', palette[0]),
          line('M-84-8v-46h14', palette[0], 3),
          glow(-68, -44, 7, palette[8]),
        ),
      ].join('')
    },
  },
  hut: {
    words: ['雪', '冬', '后山', '山'],
    isSnowing: true,
    // The ground takes the two lightest colours, as snow. The footprints begin below the middle of
    // the door, at 282 + 20 * 1.2 = 306, and step down and left towards the person.
    draw: (palette) =>
      [
        path('M0 500c80-40 170-36 250-10s150 20 230-16v166H0z', palette[7]),
        path('M0 566c110-34 200-8 290 2s130-8 190-26v98H0z', palette[8]),
        at(84, 520, 1.3, pine(palette[1])),
        at(140, 532, 0.9, pine(palette[2])),
        at(420, 508, 1.1, pine(palette[1])),
        at(
          282,
          522,
          1.2,
          path('M-52 0v-46L0-84l52 38V0z', palette[1]),
          path('M-66-40L0-94l66 54-8 8L0-78l-58 46z', palette[8]),
          path('M-24-34h20v20h-20z', palette[7]),
          path('M10-36h20V0H10z', palette[0]),
          glow(-14, -24, 8, palette[7]),
        ),
        ...[0, 1, 2, 3].map(
          (step) => `<ellipse cx="${306 - step * 17}" cy="${548 + step * 21}" rx="6" ry="3" fill="${palette[6]}"/>`,
        ),
        at(226, 628, 0.85, person(palette[0])),
      ].join(''),
  },
  rails: {
    words: ['车站', '火车', '铁路', '车票', '县城', '进城', '离开'],
    draw(palette, light) {
      const sleepers = [0, 1, 2, 3, 4, 5, 6, 7].map((row) => {
        // The power crowds the sleepers near the horizon and spreads them towards the viewer: row
        // 0 gives 0, row 3 about 0.24, row 7 gives 1.
        const depth = (row / 7) ** 1.7
        const half = 12 + depth * 150
        // Slides from below the sun at the horizon to the middle of the cover, 240, at the front.
        // The rails drawn over the sleepers run the same way, from `light` to 128 and 352.
        const middle = light + (240 - light) * depth
        return line(`M${middle - half} ${446 + depth * 186}h${half * 2}`, palette[0], 2 + depth * 9)
      })
      return [
        path('M0 436h480v204H0z', palette[2]),
        ...sleepers,
        line(`M${light - 6} 440L128 640M${light + 6} 440L352 640`, palette[7], 5),
        at(408, 600, 1.5, line('M0 0v-190h-34', palette[0], 6), glow(-34, -176, 9, palette[8])),
        at(
          382,
          604,
          1.35,
          person(palette[0]),
          path('M16-26h24v22H16z', palette[0]),
          line('M22-26v-6h12v6', palette[0], 3),
        ),
      ].join('')
    },
  },
  tree: {
    words: ['村', '学', '树', '老师', '校长', '同桌', '河堤', '童年'],
    // Trunk, crown, fruit and swing share one group, so they move and scale together; later shapes
    // cover earlier ones, which is why the bright dots follow the crown.
    draw: (palette) =>
      [
        ground(palette[1]),
        at(
          330,
          552,
          1.15,
          path('M-14 6c10-60 4-110-6-160l14-4 8 60 22-46 12 6-26 66c-4 30 0 56 8 80z', palette[0]),
          ...[
            [-60, -196, 50],
            [-6, -226, 58],
            [52, -200, 52],
            [-30, -168, 44],
            [30, -164, 46],
          ].map(([x, y, radius]) => `<circle cx="${x}" cy="${y}" r="${radius}" fill="${palette[0]}"/>`),
          ...[
            [-72, -212],
            [-20, -250],
            [40, -222],
            [66, -186],
            [-34, -176],
            [14, -196],
          ].map(([x, y]) => `<circle cx="${x}" cy="${y}" r="5" fill="${palette[6]}"/>`),
          line('M-66-160v112M-40-152v104', palette[0], 2.5),
          line('M-72-46h38', palette[0], 6),
        ),
        at(158, 556, 1.1, person(palette[0])),
        at(196, 558, 0.72, person(palette[0])),
      ].join(''),
  },
  window: {
    words: ['老屋', '灯', '裁缝', '缝纫', '厨房', '信', '家', '外婆', '母亲', '父亲'],
    // The person is drawn inside the house's group and so ends up at 0.66 * 1.5 = 0.99 of full
    // size. Its x of 35 is the middle of the door, which reaches from 18 to 52.
    draw: (palette) =>
      [
        ground(palette[1]),
        at(
          226,
          566,
          1.5,
          path('M-96 0v-78H96V0z', palette[0]),
          path('M-122-70c26-6 44-22 54-44H68c10 22 28 38 54 44l-6 10h-232z', palette[0]),
          path('M-62-56h44v36h-44z', palette[7]),
          line('M-40-56v36M-62-38h44', palette[0], 3),
          path('M18-58h34V0H18z', palette[6]),
          path('M18 0h34l34 46H-2z', palette[6], ' opacity=".35"'),
          glow(76, -48, 6, palette[8]),
          at(35, 0, 0.66, person(palette[0])),
        ),
        line('M300 380c-8-20 16-30 6-52s14-30 8-54', palette[6], 7),
      ].join(''),
  },
  field: {
    words: ['田', '晒谷', '麦', '秋', '谷', '稻'],
    // The furrows start 16 apart around `light` and end 118 apart around 240. The outer ones end
    // beyond the edges, row 4 at 240 + 472 = 712, where the viewBox cuts them off.
    draw: (palette, light) =>
      [
        path('M0 470c120-24 330-24 480 0v170H0z', palette[5]),
        ...[-3, -2, -1, 0, 1, 2, 3, 4].map((row) =>
          line(`M${light + row * 16} 458Q${light + row * 50} 520 ${240 + row * 118} 650`, palette[3], 7),
        ),
        at(122, 596, 1.5, person(palette[0]), path('M-4-58c22 6 40-2 58 10-18 2-36 10-54 2z', palette[8])),
        ...[0, 1, 2].map((bird) =>
          line(`M${300 + bird * 34} ${130 + (bird % 2) * 22}q9-10 16 0q8-10 16 0`, palette[0], 3),
        ),
      ].join(''),
  },
} as const satisfies Record<string, Motif>

export type MotifName = keyof typeof MOTIFS
/**
 * Object.keys keeps the order in which the motifs are written, on which the choice for a story
 * depends. The cast is needed because it returns plain strings.
 */
export const MOTIF_NAMES = Object.keys(MOTIFS) as MotifName[]
/**
 * `hasOwn` turns down names that each object inherits, such as 'toString'. A missing name becomes
 * '' and is turned down too.
 */
export const isMotif = (name = ''): name is MotifName => Object.hasOwn(MOTIFS, name)
