/*
 * Gives raw launch texts to the intake and compares the link that comes out; null means refused.
 */
import { expect, it } from 'vitest'
import { normalizeLaunchLink } from './link-intake'

const PATH = 'pages/consume/drama-detail?id=9'

// Two leading slashes are accepted, a single one isn't. The row with 4096 nines passes the length
// limit by its prefix and path.
it.each([
  [`lumo://${PATH}`, `lumo://${PATH}`],
  [`  ${PATH} `, `lumo://${PATH}`],
  [`//${PATH}`, `lumo://${PATH}`],
  [`https://m.tavlo.example/${PATH}`, `https://m.tavlo.example/${PATH}`],
  [`https://m.tavlo.example/${PATH}&utm_campaign=春节#评论`, `https://m.tavlo.example/${PATH}`],
  [`https://m.tavlo.example/${PATH}&gclid=1`, null],
  [`https://elsewhere.example/${PATH}`, null],
  [`lumo://${PATH}#top`, null],
  [`lumo://${PATH}${'9'.repeat(4096)}`, null],
  [`/${PATH}`, null],
  ['javascript:alert(1)', null],
  ['', null],
  [undefined, null],
])('takes %s as %s', (raw, link) => {
  expect(normalizeLaunchLink(raw)).toBe(link)
})
