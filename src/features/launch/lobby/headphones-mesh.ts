/**
 * Describes the headphones as a list of parts, each a curved surface with a grid size and a
 * colour, and turns a part into a flat array of triangle corners. A surface maps u and v, both
 * from 0 to 1, to a point; buildPart samples it over the grid and estimates the normals from tiny
 * steps. The parts share one space, with x from cup to cup and y upward, so they can be drawn
 * together without being moved.
 */
type Point = [x: number, y: number, z: number]
/**
 * Must also work slightly above 1, because normalAt steps past the edge of the grid.
 */
type Surface = (u: number, v: number) => Point

interface Part {
  columns: number
  rows: number
  color: Point
  at: Surface
}

/** Nine numbers for each corner: its place, where its surface looks, its colour. */
export const CORNER_NUMBERS = 9

const GOLD: Point = [0.68, 0.6, 0.46]
const BAND: Point = [0.13, 0.135, 0.15]
const BLACK: Point = [0.065, 0.07, 0.085]
const { PI, sin, cos, sign, abs } = Math

/**
 * Keeps the sign apart, since a fractional power of a negative number is NaN: bend(-0.25, 0.5)
 * gives -0.5. Powers below 1 push values outward and make round shapes boxier.
 */
const bend = (value: number, power: number): number => sign(value) * abs(value) ** power

const ellipsoid = ([x, y, z]: Point, [width, height, depth]: Point, color: Point): Part => ({
  columns: 48,
  rows: 28,
  color,
  at(u, v) {
    const [a, b] = [2 * PI * u, PI * (v - 0.5)]
    return [x + width * cos(b) * cos(a), y + height * sin(b), z + depth * cos(b) * sin(a)]
  },
})

/** A rounded slab that looks to the side. */
const cup = (x: number, [width, height, depth]: Point, color: Point): Part => ({
  columns: 72,
  rows: 36,
  color,
  at(u, v) {
    const [a, b] = [2 * PI * u, PI * (v - 0.5)]
    const round = bend(cos(b), 0.55)
    return [
      x + width * bend(sin(b), 0.65),
      -0.52 + height * round * bend(cos(a), 0.6),
      depth * round * bend(sin(a), 0.6),
    ]
  },
})

const rail = (width: number, height: number, depth: number, thickness: number, color: Point): Part => ({
  columns: 96,
  rows: 12,
  color,
  at(u, v) {
    const [a, t] = [PI * u, 2 * PI * v]
    const out = thickness * cos(t)
    return [(width + out) * cos(a), 0.15 + (height + out) * sin(a), depth + thickness * sin(t)]
  },
})

const headband: Part = {
  columns: 96,
  rows: 24,
  color: BAND,
  at(u, v) {
    const a = PI * u
    // An open sheet without thickness, 0.48 wide, that sags in the middle: at the top its edges
    // are at 1.28 and its centre at 1.185.
    return [cos(a), 0.15 + 1.13 * sin(a) - 0.095 * sin(PI * v) * sin(a), (v - 0.5) * 0.48]
  },
}

/**
 * Only the centres change sign with the side. Sizes stay positive, so both sides keep the same
 * order of corners.
 */
const sideOf = (side: -1 | 1): Part[] => [
  ellipsoid([side, 0.05, 0], [0.043, 0.25, 0.043], [0.78, 0.76, 0.7]),
  ellipsoid([side, -0.13, 0], [0.075, 0.085, 0.075], GOLD),
  cup(1.015 * side, [0.185, 0.55, 0.39], GOLD),
  cup(1.188 * side, [0.022, 0.5, 0.35], [0.8, 0.73, 0.59]),
  cup(1.21 * side, [0.018, 0.474, 0.327], [0.63, 0.57, 0.47]),
  cup(0.83 * side, [0.125, 0.518, 0.365], BLACK),
  cup(0.724 * side, [0.012, 0.365, 0.24], [0.028, 0.031, 0.04]),
  ...(side === 1
    ? [
        ellipsoid([1.1, 0.035, 0.17], [0.055, 0.027, 0.055], [0.83, 0.77, 0.64]),
        ellipsoid([1.1, 0.018, -0.12], [0.036, 0.018, 0.07], GOLD),
      ]
    : []),
  ...[-2, -1, 0, 1, 2].map((place) =>
    ellipsoid([1.13 * side, -1.045, place * 0.045], [0.009, 0.009, 0.009], [0.022, 0.024, 0.03]),
  ),
]

export const HEADPHONE_PARTS: readonly Part[] = [
  headband,
  rail(1, 1.13, -0.25, 0.033, GOLD),
  rail(1, 1.13, 0.25, 0.033, GOLD),
  rail(0.97, 1.08, 0, 0.025, BLACK),
  ...sideOf(-1),
  ...sideOf(1),
]

const STEP = 0.0001

function normalAt(at: Surface, u: number, v: number, [x, y, z]: Point): Point {
  const [ax, ay, az] = at(u + STEP, v)
  const [bx, by, bz] = at(u, v + STEP)
  const [px, py, pz, qx, qy, qz] = [ax - x, ay - y, az - z, bx - x, by - y, bz - z]
  const normal: Point = [py * qz - pz * qy, pz * qx - px * qz, px * qy - py * qx]
  // Where a step doesn't move the point, the cross product is zero; dividing by 1 then gives zeros
  // and not NaN.
  const length = Math.hypot(...normal) || 1
  return [normal[0] / length, normal[1] / length, normal[2] / length]
}

/** Two triangles for each cell of the part's grid. */
export function buildPart({ columns, rows, color, at }: Part): Float32Array<ArrayBuffer> {
  const grid: number[][] = []
  for (let row = 0; row <= rows; row++) {
    for (let column = 0; column <= columns; column++) {
      const [u, v] = [column / columns, row / rows]
      const point = at(u, v)
      grid.push([...point, ...normalAt(at, u, v, point), ...color])
    }
  }
  const corners = new Float32Array(columns * rows * 6 * CORNER_NUMBERS)
  let offset = 0
  for (let row = 0; row < rows; row++) {
    for (let column = 0; column < columns; column++) {
      // A row holds columns + 1 points. With 48 columns, row 1 and column 2 give 51, and 100 above
      // it: triangles 51, 52, 100 and 100, 52, 101.
      const first = row * (columns + 1) + column
      const above = first + columns + 1
      for (const place of [first, first + 1, above, above, first + 1, above + 1]) {
        corners.set(grid[place] ?? [], offset)
        offset += CORNER_NUMBERS
      }
    }
  }
  return corners
}
