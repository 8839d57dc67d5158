/*
 * Checks the texts at their edges: nothing known, zero, the step to "w" at 10,000, and 99,999,
 * which rounds up to "10w".
 */
import { expect, it } from 'vitest'
import { formatEpisodes, formatScore, formatViewerCount } from './drama-texts'

it('writes counts, scores and episodes as viewers read them', () => {
  expect([null, 0, 9999, 10_000, 12_345, 99_999].map(formatViewerCount)).toEqual([
    '—',
    '0',
    '9999',
    '1w',
    '1.2w',
    '10w',
  ])
  expect([0, 4.5].map(formatScore)).toEqual(['0.0', '9.0'])
  expect([24, 0, null].map(formatEpisodes)).toEqual(['全24集', '集数未知', '集数未知'])
})
