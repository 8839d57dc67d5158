/*
 * Gives `describeNovelMetrics` only a summary: 12345 is shortened to 1.2w, 9999 stays whole, and
 * the spoken text keeps both numbers in full.
 */
import { expect, it } from 'vitest'
import { describeNovelMetrics } from './novel-display-values'

it('shortens large counts for the eye, and says them in full', () => {
  const summary = {
    viewCount: 12_345,
    wishCount: 9999,
    adaptation: { state: 'wishable', dramaReleaseId: null },
  } as const
  const [views, wishes] = describeNovelMetrics({ summary })
  expect([views?.value, views?.spoken]).toEqual(['1.2w', '浏览12345次'])
  expect([wishes?.value, wishes?.spoken]).toEqual(['9999', '许愿成剧9999人'])
})
