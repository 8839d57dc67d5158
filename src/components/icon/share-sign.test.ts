/*
 * Reads the listed SVG files from disk and expects the path of the `share` icon in each, so a sign
 * that is drawn differently fails under its name.
 */
import { readFileSync } from 'node:fs'
import { expect, it } from 'vitest'
import { CANDIDATE_ICON_PATHS } from './candidate-icon-paths'

it.each([
  'detail-ui/novel-metric-share',
  'detail-ui/novel-share',
  'detail-ui/reader-share',
  'detail-ui/viewer/share',
  'detail-ui/viewer/stat-collect',
  'home-ui/home-icon-12',
  'profile/profile-share',
  'promo-preview/share',
])('draws the sign for sharing in %s as everywhere', (name) => {
  expect(readFileSync(`public/static/${name}.svg`, 'utf8')).toContain(CANDIDATE_ICON_PATHS.share)
})
