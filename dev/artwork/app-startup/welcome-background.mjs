/*
 * Builds one SVG group as a string, layering brush strokes from the sky forward to the lights in
 * front, and enlarges it for a tall page. It has no root element, so the caller has to supply one.
 */
import { bokeh, glow, lantern, ridge, ripples, sky } from './brushes.mjs'

/** Dawn over a quiet river, the morning after all the stories. */
export function welcomeBackground() {
  // Drawn on a grid 300 wide. The water covers the foot of the ridges from y = 210, and the
  // ripples, the boat and its lantern must come after it.
  const scene =
    sky('#8ea9bd', '#d9c3b8', '#f6c99a', '#e79a78') +
    glow(196, 150, 150, '#fff6dc', 0.95) +
    ridge(7, 190, 46, '#a58d9c') +
    ridge(12, 208, 34, '#7f6a80') +
    '<path fill="#c08a7c" d="M0 210h300v190H0z"/>' +
    ripples(5, 214, '#fff2d8', 90) +
    glow(196, 250, 70, '#fff0cc', 0.7, 1.4) +
    '<path fill="#4a3346" d="M36 300q50 16 104 0l-12 16H50z"/><path stroke="#4a3346" stroke-width="2" d="M70 300v-34"/>' +
    lantern(70, 262, 0.5, '#ffb45c') +
    bokeh(3, ['#fff3d8', '#ffd9b0'], [20, 380], 14, 7)
  // Scaling happens first, then the shift: x becomes 3.2x − 120. The grid from 0 to 300 thus
  // reaches from −120 to 840, and a page 720 wide shows only 37.5 to 262.5 of it.
  return `<g transform="translate(-120 0) scale(3.2)">${scene}</g>`
}
