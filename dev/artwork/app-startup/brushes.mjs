// What the scenes are painted with. Coordinates are those of one frame, 300 wide and 400 high.
let lastId = 0

/** The same picture on every run. */
export function randomFrom(seed) {
  let state = seed
  return () => {
    state = (state * 1664525 + 1013904223) % 4294967296
    return state / 4294967296
  }
}

export function sky(...colors) {
  const id = `sky${++lastId}`
  const stops = colors.map((color, index) => `<stop offset="${index / (colors.length - 1)}" stop-color="${color}"/>`)
  return `<linearGradient id="${id}" x2="0" y2="1">${stops.join('')}</linearGradient><path fill="url(#${id})" d="M0 0h300v400H0z"/>`
}

export function glow(x, y, radius, color, strength = 0.8, squash = 1) {
  const id = `glow${++lastId}`
  return `<radialGradient id="${id}"><stop stop-color="${color}" stop-opacity="${strength}"/><stop offset=".35" stop-color="${color}" stop-opacity="${strength * 0.4}"/><stop offset="1" stop-color="${color}" stop-opacity="0"/></radialGradient><ellipse cx="${x}" cy="${y}" rx="${radius}" ry="${radius * squash}" fill="url(#${id})"/>`
}

/** A beam that widens downwards and fades. */
export function beam(x, y, width, length, color, strength = 0.35) {
  const id = `beam${++lastId}`
  return `<linearGradient id="${id}" x2="0" y2="1"><stop stop-color="${color}" stop-opacity="${strength}"/><stop offset="1" stop-color="${color}" stop-opacity="0"/></linearGradient><path fill="url(#${id})" filter="url(#soft3)" d="M${x - 6} ${y}h12l${width / 2} ${length}h${-width - 12}z"/>`
}

/** A ridge of hills or roofs from the left edge to the right, filled down to the ground. */
export function ridge(seed, y, height, color, steps = 9, isAngular = false) {
  const random = randomFrom(seed)
  const points = Array.from({ length: steps + 1 }, (_, index) => [(index * 300) / steps, y - random() * height])
  const line = points
    .map(([x, top], index) => {
      if (index === 0) return `M0 400V${top}`
      const [lastX, lastTop] = points[index - 1]
      return isAngular ? `V${top}H${x}` : `C${lastX + 14} ${lastTop} ${x - 14} ${top} ${x} ${top}`
    })
    .join('')
  return `<path fill="${color}" d="${line}V400H0z"/>`
}

export function rain(seed, color = '#dfe8ff', count = 130) {
  const random = randomFrom(seed)
  const drops = Array.from({ length: count }, () => {
    const [x, y, length] = [random() * 320, random() * 400, 8 + random() * 22]
    return `M${x.toFixed(1)} ${y.toFixed(1)}l${(-length * 0.16).toFixed(1)} ${length.toFixed(1)}`
  })
  return `<path stroke="${color}" stroke-width=".8" opacity=".34" d="${drops.join('')}"/>`
}

export function snow(seed, count = 110) {
  const random = randomFrom(seed)
  const flakes = Array.from({ length: count }, () => {
    const near = random()
    return `<circle cx="${(random() * 300).toFixed(1)}" cy="${(random() * 400).toFixed(1)}" r="${(0.5 + near * near * 3).toFixed(1)}" opacity="${(0.9 - near * 0.5).toFixed(2)}"/>`
  })
  return `<g fill="#fff">${flakes.join('')}</g>`
}

/** Lights out of focus. */
export function bokeh(seed, colors, [top, bottom], count = 26, size = 16) {
  const random = randomFrom(seed)
  return Array.from({ length: count }, () => {
    const color = colors[Math.floor(random() * colors.length)]
    const [x, y, radius] = [random() * 300, top + random() * (bottom - top), size * (0.35 + random() * 0.8)]
    return `<circle cx="${x.toFixed(0)}" cy="${y.toFixed(0)}" r="${radius.toFixed(1)}" fill="${color}" opacity="${(0.16 + random() * 0.4).toFixed(2)}" style="mix-blend-mode:screen"/>`
  }).join('')
}

/** Somebody in a long coat, seen from behind; y is the ground. */
export function person(x, y, size, color, { hair = color, lean = 0, rim = '' } = {}) {
  const edge = rim
    ? `<path fill="none" stroke="${rim}" stroke-width="1.6" stroke-linecap="round" opacity=".8" d="M6-98q4 4 3 11M4-78q10 3 12 15l4 29"/>`
    : ''
  return `<g transform="translate(${x} ${y}) scale(${size}) rotate(${lean})"><path fill="${color}" d="M-8 0l-1-27h-8l-3-7 4-29q2-12 13-15 1-3 1-7h6q0 4 1 7 11 3 13 15l4 29-3 7H9L8 0H2L1-24-1-24-2 0z"/><path fill="${hair}" d="M-8.5-88q-1.500-15 8.500-15t8.500 15q-1 9-8.500 9t-8.500-9z"/>${edge}</g>`
}

export function lantern(x, y, size, color = '#ff9a3c') {
  return `${glow(x, y, 46 * size, color, 0.75)}<g transform="translate(${x} ${y}) scale(${size})"><path fill="#ffe3a6" d="M-9-11h18l4 11-4 12H-9l-4-12z"/><path fill="${color}" opacity=".75" d="M-13 0l4-11h5V12h-5zM13 0L9-11H5V12h4z"/><path fill="#5b1a12" d="M-8-14H8v4H-8zM-8 11H8v3H-8z"/></g>`
}

/** What stands above the line lies, broken by ripples, below it. */
export function ripples(seed, y, color, count = 30) {
  const random = randomFrom(seed)
  const lines = Array.from({ length: count }, () => {
    const depth = random()
    const [x, top, length] = [random() * 300, y + depth * (400 - y), 12 + depth * 60]
    return `M${x.toFixed(0)} ${top.toFixed(0)}h${length.toFixed(0)}`
  })
  return `<path stroke="${color}" stroke-width="1.4" stroke-linecap="round" opacity=".3" d="${lines.join('')}"/>`
}

/** Lit and dark windows of a house. */
export function windows(seed, [x, y, columns, rows], [width, height, gap], lit = '#ffc877', dark = '#1b1d33') {
  const random = randomFrom(seed)
  const panes = []
  for (let row = 0; row < rows; row++) {
    for (let column = 0; column < columns; column++) {
      const isLit = random() < 0.38
      const [left, top] = [x + column * (width + gap), y + row * (height + gap * 1.4)]
      panes.push(
        `<path fill="${isLit ? lit : dark}" opacity="${isLit ? 0.55 + random() * 0.45 : 0.6}" d="M${left} ${top}h${width}v${height}h${-width}z"/>`,
      )
    }
  }
  return panes.join('')
}
