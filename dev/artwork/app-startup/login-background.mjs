import { beam, bokeh, glow, lantern, randomFrom, ridge, ripples, sky } from './brushes.mjs'

/** The evening before a premiere: curtains at both sides, lights over the water between them. */
export function loginBackground() {
  const fold = (x, width, color) => `<path fill="${color}" d="M${x} 0h${width}q-6 200 0 400h${-width}q6-200 0-400z"/>`
  const random = randomFrom(8)
  const curtain = (left) =>
    Array.from({ length: 5 }, (_, index) =>
      fold(left + index * 9, 10, ['#5c0a14', '#7a0f1b', '#470710'][Math.floor(random() * 3)]),
    ).join('')
  const scene =
    sky('#1c0a1c', '#4a1524', '#8a2f30', '#2a0d16', '#1c060c') +
    glow(92, 150, 130, '#ff9a5c', 0.55) +
    ridge(14, 168, 34, '#2a0f1e') +
    '<path fill="#1d0812" d="M0 170h300v230H0z"/>' +
    ripples(6, 174, '#ffb877', 60) +
    bokeh(5, ['#ffb877', '#ff7357', '#ffe2b8'], [20, 160], 26, 6) +
    lantern(58, 70, 0.5) +
    lantern(126, 52, 0.42) +
    lantern(100, 96, 0.3) +
    beam(92, -10, 90, 210, '#ffe2b8', 0.2)
  return `<g transform="scale(3.9 3.2)">${scene}${curtain(-12)}${curtain(154)}</g>`
}
