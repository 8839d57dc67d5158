// Draws the sample friends of the messages tab: node tools/run.mjs dev/artwork/messages/friends.ts
import { writeFile } from 'node:fs/promises'
import { drawPortrait, type PortraitLook } from '../../../service/portraits'

/**
 * Hands each look to drawPortrait and writes the SVG it returns into the static folder of the
 * messages tab, one file per entry.
 */
const LOOKS: readonly PortraitLook[] = [
  {
    hair: 'sideComed',
    rearHair: 'longWavy',
    clothes: 'turtleNeck',
    face: 'smile',
    colors: ['3b2219', 'c1121f'],
    sky: ['fde8d7', 'f6c9a8'],
  },
  { hair: 'undercut', clothes: 'shirt', face: 'calm', colors: ['2b2528', '6d8fb5'], sky: ['dfe8f2', 'a9bed6'] },
  { hair: 'spiky', clothes: 'tShirt', face: 'laugh', colors: ['6b4a35', 'e9b44c'], sky: ['fff1cf', 'f3cf86'] },
  {
    hair: 'sideComed',
    beard: 'moustacheTwirl',
    clothes: 'openJacket',
    face: 'wink',
    colors: ['5b4a44', '3b2430'],
    sky: ['e7e2ee', 'bdb2cf'],
  },
  { hair: 'bun', clothes: 'dress', face: 'smile', colors: ['4a2c22', '1f6f64'], sky: ['dcefe6', 'a4cfbd'] },
]

const folder = new URL('../../../public/static/messages-ui/', import.meta.url)
// The number comes from the place in the list: the first look becomes friend-1.svg, the fifth
// friend-5.svg. Moving an entry therefore changes which face a file shows. The folder must exist
// already.
await Promise.all(LOOKS.map((look, place) => writeFile(new URL(`friend-${place + 1}.svg`, folder), drawPortrait(look))))
