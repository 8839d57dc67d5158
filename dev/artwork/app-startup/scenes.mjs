// The nineteen frames of the welcome page's film reels. Each is a moment of a story that somebody could have written.
import { beam, bokeh, glow, lantern, person, rain, randomFrom, ridge, ripples, sky, snow, windows } from './brushes.mjs'

/**
 * Used for the figure in `left-1` only; the other scenes give their silhouettes a colour of their
 * own.
 */
const NIGHT = '#0c0d1e'

/**
 * Each entry is a function that returns SVG markup without a root element, drawn on a grid of 300
 * × 400. Strings are joined from back to front, so moving a line changes what covers what: in
 * `left-3` the lanterns go from size 0.6 far up to 1.7 near the bottom, and nearer ones lie on
 * top. Some scenes use the filters `soft3` and `soft9` by id, so the surrounding SVG has to define
 * them. Repeated shapes follow their index: the train windows in `left-2` move 50 right and 3.9
 * up, matching the slope of the carriage, which climbs 24 over 310.
 */
export const scenes = {
  // Rain on a lit street; one umbrella.
  'left-1': () =>
    sky('#12142b', '#2a2445', '#5a3346', '#201a2e') +
    bokeh(4, ['#ff8a3c', '#ffd27a', '#e8455a', '#7fa8ff'], [90, 230], 34, 17) +
    '<path fill="#0d0c18" d="M0 0h62v262H0zM246 0h54v262h-54z"/>' +
    windows(3, [6, 40, 3, 8], [14, 18, 5]) +
    windows(9, [252, 60, 3, 7], [13, 18, 5]) +
    '<path fill="#171525" d="M0 262h300v138H0z"/>' +
    glow(150, 300, 130, '#ff9a4d', 0.5, 0.4) +
    ripples(2, 266, '#ffb877', 46) +
    person(150, 338, 1.35, NIGHT, { rim: '#ffb877' }) +
    '<path fill="#8d1420" d="M92 206q10-46 58-48 48 2 58 48-14-9-29 0-14-9-29 0-15-9-29 0-15-9-29 0z"/><path stroke="#e8d9c8" stroke-width="2" d="M150 152v82"/>' +
    rain(7),
  // The night train leaves.
  'left-2': () =>
    sky('#0b1026', '#1d2c55', '#48507f', '#151a30') +
    glow(228, 76, 80, '#e9ecff', 0.5) +
    '<circle cx="228" cy="76" r="21" fill="#f4f1e2"/>' +
    ridge(11, 236, 70, '#141b38') +
    ridge(5, 262, 40, '#0e1329') +
    '<path fill="#5a1a22" d="M-10 246L300 222v76L-10 322z"/><path fill="#7d2530" d="M-10 246L300 222v8L-10 256z"/>' +
    Array.from(
      { length: 6 },
      (_, i) =>
        `<path fill="#ffd591" d="M${8 + i * 50} ${262 - i * 3.9}l32-2.6v26l-32 2.6z"/><path fill="#3a1c1c" opacity=".75" d="M${18 + i * 50} ${286 - i * 3.9}q1-16 6-17t7 16z"/>`,
    ).join('') +
    glow(150, 280, 190, '#ffca7a', 0.35, 0.4) +
    '<path fill="#0a0c1b" d="M0 330l300-28v98H0z"/><path stroke="#c7a36a" opacity=".5" stroke-width="1.5" d="M0 346l300-28M0 366l300-30"/>',
  // Lanterns on a river.
  'left-3': () =>
    sky('#150f2a', '#3a2050', '#8a3d4e', '#1d1533') +
    ridge(21, 168, 60, '#1a1230') +
    ridge(8, 186, 26, '#120c22') +
    '<path fill="#1a1430" d="M0 186h300v214H0z"/>' +
    glow(150, 190, 190, '#ff8a4d', 0.4, 0.25) +
    ripples(12, 190, '#ffb36b', 60) +
    [
      [58, 214, 0.6],
      [232, 224, 0.66],
      [146, 238, 0.8],
      [92, 284, 1.1],
      [218, 304, 1.3],
      [142, 356, 1.7],
    ]
      .map(([x, y, size]) => lantern(x, y, size) + glow(x, y + 30 * size, 30 * size, '#ff9a3c', 0.45, 0.4))
      .join(''),
  // Two people at a window in winter.
  'left-4': () =>
    sky('#1c2440', '#3b4a72', '#1f2742') +
    snow(3, 60) +
    '<path fill="#241914" d="M34 54h232v292H34z"/>' +
    '<path fill="#f2b566" d="M46 66h208v268H46z"/>' +
    glow(150, 190, 150, '#ffe7ae', 0.9) +
    person(118, 352, 1.75, '#3a1f1a', { lean: 3 }) +
    person(186, 352, 1.62, '#4a2019', { hair: '#2a130f', lean: -4 }) +
    '<path fill="#241914" d="M146 60h8v280h-8zM40 192h220v8H40z"/><path fill="#e9eef8" d="M26 342h248l6 14H20z"/>' +
    snow(8, 50),
  // A letter under a lamp.
  'left-5': () =>
    sky('#1a1010', '#3a1f16', '#5a3018') +
    glow(150, 120, 210, '#ffbf66', 0.75) +
    beam(150, 108, 230, 240, '#ffe0a0', 0.55) +
    '<path stroke="#2a1712" stroke-width="5" d="M150 0v66"/><path fill="#7b1a20" d="M102 110q6-44 48-46 42 2 48 46z"/><path fill="#fff1c4" d="M112 110h76l-6 7h-64z"/>' +
    '<path fill="#5d3320" d="M0 300l60-42h180l60 42v100H0z"/><path fill="#7a4528" d="M60 258h180l60 42H0z"/>' +
    '<g transform="rotate(-8 150 288)"><path fill="#fff6e2" d="M96 262h108l8 46H88z"/><path stroke="#8d6a52" stroke-width="1.6" d="M106 272h84M104 280h88M103 288h74M101 296h50"/></g><path fill="#2a130f" d="M206 252l40 34-5 6-38-36z"/>',
  // Snow on the roofs of an old town.
  'left-6': () =>
    sky('#26365c', '#56688f', '#a9a6b8') +
    ridge(31, 190, 40, '#6f7da0') +
    [
      [-20, 250, 150, '#3d3550'],
      [110, 226, 170, '#4a3a50'],
      [40, 312, 220, '#2c2740'],
    ]
      .map(
        ([x, y, width, color]) =>
          `<path fill="${color}" d="M${x + 14} ${y}h${width - 28}v170h${28 - width}z"/><path fill="#eef2fb" d="M${x - 8} ${y + 6}q${width * 0.26}-6 ${width / 2 + 8}-46 ${width * 0.24} 40 ${width / 2 + 8} 46l-8 10H${x}z"/>` +
          windows(x + 40, [x + 34, y + 30, 3, 2], [18, 22, 12], '#ffcb7d', '#1d1a30') +
          glow(x + width / 2, y + 46, 50, '#ffc36b', 0.35),
      )
      .join('') +
    snow(14, 150),
  // A phone call from the last booth.
  'left-7': () =>
    sky('#0a1422', '#16324a', '#0d1a2a') +
    bokeh(17, ['#4fd0c8', '#ff6f61', '#ffd27a'], [120, 250], 20, 13) +
    '<path fill="#0a121c" d="M0 300h300v100H0z"/>' +
    glow(150, 306, 130, '#ff5a4d', 0.55, 0.3) +
    '<path fill="#8f1620" d="M92 62h116v262H92z"/><path fill="#ffdf9e" d="M104 94h92v214h-92z"/><path fill="#fff3d0" d="M104 70h92v14h-92z"/>' +
    glow(150, 170, 110, '#fff0c0', 0.8) +
    person(152, 314, 1.7, '#2b1a22', { lean: 2 }) +
    '<path stroke="#8f1620" stroke-width="5" d="M150 94v214M104 148h92M104 202h92M104 256h92"/>' +
    rain(22, '#cfe4ff', 90),

  // The stage before the curtain.
  'center-1': () =>
    sky('#2a0409', '#4a0811', '#1a0306') +
    Array.from(
      { length: 15 },
      (_, i) => `<path fill="${i % 2 ? '#7d0f1a' : '#a31622'}" d="M${i * 20} 0h20q-5 160 0 306h-20q5-150 0-306z"/>`,
    ).join('') +
    beam(150, -20, 210, 350, '#fff0cf', 0.7) +
    '<path fill="#3a1a10" d="M0 306h300v94H0z"/>' +
    glow(150, 330, 120, '#ffe2a8', 0.85, 0.28) +
    person(150, 338, 1.1, '#140508', { rim: '#ffe2a8' }),
  // The picture house, last show.
  'center-2': () =>
    sky('#0d0a1c', '#281638', '#0d0a1c') +
    beam(-10, 60, 10, 10, '#fff') +
    '<path fill="#e9f0ff" d="M46 72h208v118H46z"/>' +
    glow(150, 130, 180, '#c8d8ff', 0.6) +
    '<path fill="#33405f" d="M46 160q50-40 90-16t118-22v68H46z"/><circle cx="206" cy="106" r="12" fill="#f7b267"/>' +
    Array.from(
      { length: 4 },
      (_, row) =>
        Array.from(
          { length: 7 },
          (_, i) =>
            `<path fill="${['#3d0d18', '#4f101d', '#641424', '#7b192b'][row]}" d="M${-24 + i * 50 + (row % 2) * 25} ${258 + row * 36}q0-20 20-20t20 20v60h-40z"/>`,
        ).join('') +
        (row === 1 ? '<path fill="#0d0a14" d="M128 276q-2-20 10-20t10 20zM160 276q-2-18 9-18t9 18z"/>' : ''),
    ).join(''),
  // The bridge where they said goodbye.
  'center-3': () =>
    sky('#f0a35e', '#e0644e', '#7d2b45', '#2b1735') +
    glow(150, 168, 120, '#fff0c4', 0.95) +
    '<circle cx="150" cy="168" r="34" fill="#fff2cd"/>' +
    ridge(41, 216, 30, '#6b2a48') +
    '<path fill="#3a1a38" d="M0 238h300v162H0z"/>' +
    ripples(19, 240, '#ffc48a', 60) +
    glow(150, 300, 70, '#ffb877', 0.6, 1.6) +
    '<path fill="#1d0f22" d="M0 252q150-66 300 0v16q-150-62-300 0z"/><path stroke="#1d0f22" stroke-width="3" d="M30 244v-16M70 232v-16M110 224v-16M190 224v-16M230 232v-16M270 244v-16M0 240q150-60 300 0" fill="none"/>' +
    person(128, 224, 0.56, '#1d0f22') +
    person(176, 224, 0.54, '#1d0f22'),
  // A letter flies over the rice fields.
  'center-4': () =>
    sky('#9cc3c4', '#dfe0c0', '#f1c98a') +
    glow(70, 96, 120, '#fff8de', 0.9) +
    ridge(51, 204, 60, '#7fa59c') +
    ridge(52, 230, 36, '#5b8a78') +
    '<path fill="#c2a248" d="M0 236h300v164H0z"/>' +
    Array.from(
      { length: 7 },
      (_, i) =>
        `<path fill="${i % 2 ? '#a98a34' : '#d3b659'}" d="M0 ${244 + i * i * 3.4}q150 ${8 + i * 4} 300 0v${10 + i * 4}q-150 ${8 + i * 4}-300 0z"/>`,
    ).join('') +
    person(84, 330, 0.95, '#5b2030', { hair: '#2b1a18', lean: -3 }) +
    '<path fill="#fffaf0" d="M186 120l44-16-12 34-12-8-12 12 2-14z"/><path fill="#dccfb8" d="M186 120l44-16-32 24z"/>',
  // Lights of the city from the roof.
  'center-5': () =>
    sky('#0a0d22', '#1c2350', '#6a3a66', '#c8605a') +
    ridge(61, 262, 90, '#1a1c3c', 12, true) +
    windows(62, [8, 206, 22, 8], [6, 8, 7], '#ffd28a', '#10122a') +
    ridge(63, 300, 50, '#0f1128', 9, true) +
    windows(64, [10, 262, 17, 6], [8, 10, 9], '#ffb866', '#0b0d1f') +
    glow(150, 300, 180, '#ff9a6a', 0.35, 0.5) +
    '<path fill="#07080f" d="M0 344h300v56H0z"/>' +
    person(136, 350, 1.15, '#07080f', { rim: '#ff9a7a' }) +
    person(170, 350, 1.05, '#07080f', { rim: '#ff9a7a' }),

  // A violin in an empty room.
  'right-1': () =>
    sky('#3a2a24', '#6a4a36', '#2a1c18') +
    '<path fill="#ffe9bd" d="M168 44h92v148h-92z"/>' +
    glow(214, 116, 150, '#ffe4ae', 0.8) +
    '<path stroke="#4a3226" stroke-width="6" d="M214 44v148M168 118h92M168 44h92v148h-92z" fill="none"/>' +
    '<path fill="#fff0c8" opacity=".26" d="M168 192h92L150 400H-20z"/><path fill="#4a2f22" d="M0 318h300v82H0z"/><path fill="#fff0c8" opacity=".24" d="M60 318h96l-70 82H-30z"/>' +
    '<path stroke="#24130e" stroke-width="7" d="M96 258l-14 84M150 258l14 84"/><path fill="#2e1912" d="M78 250h90v14H78z"/><path fill="#24130e" d="M82 176h10v78H82zM154 176h10v78h-10zM82 180h82v10H82z"/><path fill="#a5461c" d="M110 250q-8-14 4-22-10-14 8-18 18 4 8 18 12 8 4 22z"/><path stroke="#2a120a" stroke-width="3" d="M122 212v-42"/>',
  // A boat in the fog.
  'right-2': () =>
    sky('#b9c8cc', '#dfe3dc', '#a9b9bd', '#6f858c') +
    ridge(71, 168, 70, '#a3b5b9') +
    ridge(72, 190, 40, '#8ba0a6') +
    '<path fill="#87a0a6" d="M0 200h300v200H0z"/>' +
    ripples(73, 210, '#f4f6ee', 60) +
    '<path fill="#e9ede6" opacity=".55" filter="url(#soft9)" d="M-20 184h340v30H-20z"/><path fill="#33272c" d="M70 276q80 26 164 0l-18 24H92z"/>' +
    person(118, 284, 0.82, '#5b2a30') +
    '<path stroke="#33272c" stroke-width="3" d="M134 214l34 120"/><path fill="#33272c" opacity=".28" d="M92 304h126l-20 18h-84z"/>' +
    lantern(210, 262, 0.5),
  // Noodles at midnight.
  'right-3': () =>
    sky('#10162c', '#20304a', '#0e1426') +
    bokeh(81, ['#ff6f4d', '#ffcf7a', '#6fd3ff'], [40, 170], 24, 12) +
    '<path fill="#6e1a1f" d="M26 120h248v30H26z"/>' +
    Array.from(
      { length: 6 },
      (_, i) => `<path fill="${i % 2 ? '#f4dfb8' : '#b3232c'}" d="M${26 + i * 41.4} 120h41.4v44q-20 14-41.4 0z"/>`,
    ).join('') +
    '<path fill="#ffcf85" d="M36 168h228v112H36z"/>' +
    glow(150, 214, 150, '#fff0c0', 0.85) +
    person(102, 296, 1.1, '#3a1a1a') +
    person(206, 296, 1.05, '#51231c') +
    '<path fill="#4a2418" d="M20 278h260v20H20z"/><path fill="#2a1510" d="M30 298h240v102H30z"/>' +
    lantern(46, 190, 0.75, '#ff5a3c') +
    lantern(254, 190, 0.75, '#ff5a3c') +
    '<g fill="none" stroke="#fff" stroke-width="5" stroke-linecap="round" opacity=".4" filter="url(#soft3)"><path d="M142 262q-10-18 2-32t0-30M160 262q10-18-2-34t4-26"/></g>',
  // The lighthouse answers.
  'right-4': () =>
    sky('#0c1430', '#22386a', '#3f5f86', '#14233c') +
    glow(196, 112, 90, '#ffe9a8', 0.9) +
    '<path fill="#ffe9a8" opacity=".42" filter="url(#soft3)" d="M196 104L-40 40v104z"/><path fill="#ffe9a8" opacity=".2" filter="url(#soft3)" d="M196 104l130-20v44z"/>' +
    '<path fill="#f0ede4" d="M182 124h28l12 150h-52z"/><path fill="#b3202b" d="M180 152h32l3 34h-38zM175 216h42l3 34h-48z"/><path fill="#2a2030" d="M178 92h36v30h-36zM174 120h44v6h-44zM182 92q14-18 28 0z"/><path fill="#fff5cf" d="M186 98h20v20h-20z"/>' +
    '<path fill="#131a2c" d="M120 274q60-22 180-6v132H90z"/><path fill="#1c3358" d="M0 302h150l-40 98H0z"/>' +
    ripples(91, 300, '#cfe0ff', 26) +
    person(136, 282, 0.7, '#0d1220'),
  // First snow, first dance.
  'right-5': () =>
    sky('#20264a', '#3f4778', '#6a5a86') +
    bokeh(95, ['#ffd9a0', '#ffb0a0', '#b0c4ff'], [60, 190], 30, 14) +
    '<path fill="#dfe4f4" d="M0 296q150-22 300 0v104H0z"/>' +
    glow(150, 320, 140, '#ffe2b8', 0.6, 0.3) +
    '<path stroke="#191c36" stroke-width="5" d="M52 312V124"/>' +
    lantern(52, 118, 0.95, '#ffc36b') +
    person(136, 336, 1.25, '#6d1520', { hair: '#1a1220', lean: 5 }) +
    person(170, 336, 1.32, '#1c2140', { lean: -5 }) +
    snow(97, 150),
  // A paper plane from the classroom.
  'right-6': () =>
    sky('#7db0c0', '#cfe0cf', '#f6d79a') +
    glow(230, 70, 130, '#fffbe6', 0.95) +
    '<path fill="#e9d9b8" d="M0 210h300v190H0z"/><path fill="#5d7f5c" d="M0 200q40-50 84-24t92-8 124 22v22H0z"/>' +
    '<path fill="#3b2a28" d="M0 0h16v400H0zM284 0h16v400h-16zM0 0h300v14H0zM146 0h9v300h-9zM0 292h300v14H0z"/><path fill="#8d5a34" d="M0 306h300v94H0z"/>' +
    person(84, 384, 1.6, '#f3efe6', { hair: '#231a1c' }) +
    '<path fill="#fff" d="M190 150l58-26-26 44-8-14z"/><path fill="#c9d6dc" d="M190 150l58-26-34 30z"/>',
  // Fireworks behind the temple.
  'right-7': () => {
    // One generator serves all three bursts, which is why this scene needs a body of its own.
    // Every ray takes one number, so a burst uses 26 and the next one carries on from there.
    // Changing the number of rays or the order of the bursts gives all later rays other lengths.
    const random = randomFrom(99)
    // A glow with 26 rays around it, all in a single path. The angle is the ray's share of a full
    // turn, 6.283. With random numbers from 0 to 1 the length lies between 0.75 and 1.05 of the
    // radius, and a ray begins at 45% of its length, which leaves the middle open. For the first
    // burst, with radius 54 and a random number of 0.5, ray 0 has the length 54 × 0.9 = 48.6 and
    // runs from x = 96 + 21.9 = 117.9 to 144.6, at y = 92.
    const burst = (x, y, radius, color) =>
      glow(x, y, radius * 1.3, color, 0.55) +
      `<path stroke="${color}" stroke-width="1.6" stroke-linecap="round" d="${Array.from({ length: 26 }, (_, i) => {
        const [a, r] = [(i / 26) * 6.283, radius * (0.75 + random() * 0.3)]
        return `M${(x + Math.cos(a) * r * 0.45).toFixed(1)} ${(y + Math.sin(a) * r * 0.45).toFixed(1)}L${(x + Math.cos(a) * r).toFixed(1)} ${(y + Math.sin(a) * r).toFixed(1)}`
      }).join('')}"/>`
    // Sky and fireworks come first so that the ridge and the temple stand in front of them. The
    // warm glow follows the temple because it has to fall on its walls as well as its windows. The
    // ground covers everything from y = 344 down, and the three figures share its colour, so their
    // feet at 362 melt into it and only what rises above the ground shows as a silhouette.
    return (
      sky('#0a0a20', '#1f1840', '#5a2347') +
      burst(96, 92, 54, '#ffd27a') +
      burst(212, 70, 40, '#ff7a6a') +
      burst(176, 152, 30, '#9fd0ff') +
      ridge(101, 300, 20, '#1a1030') +
      '<path fill="#12091c" d="M60 262q60-6 90-44 30 38 90 44l-12 14H72zM84 276h132v60H84zM40 330q70-4 110-34 40 30 110 34l-12 14H52z"/><path fill="#ffb357" d="M100 286h22v40h-22zM139 286h22v40h-22zM178 286h22v40h-22z"/>' +
      glow(150, 306, 90, '#ff9a4d', 0.5) +
      '<path fill="#0c0614" d="M0 344h300v56H0z"/>' +
      person(60, 362, 0.8, '#0c0614') +
      person(86, 362, 0.62, '#0c0614') +
      person(238, 362, 0.82, '#0c0614')
    )
  },
}
