/*
 * Checks which page a row of the activity lists opens, and how its progress is put into words.
 * Both functions are called directly with small inputs, so nothing has to be mounted or faked.
 */
import { expect, it } from 'vitest'
import { activityItemRoute, historyProgressLabel, type ActivityTarget } from './activity-item'

/**
 * The spaces around the id show that it is trimmed: the routes below contain plain s1. Each case
 * lays its changes over this row.
 */
const story: ActivityTarget = { releaseId: ' s1 ', componentId: 'c3', kind: 'novel', available: true }

it.each<[Partial<ActivityTarget>, string | null]>([
  [{}, '/pages/consume/novel-read-content?releaseId=s1&componentId=c3'],
  [{ componentId: null }, '/pages/consume/novel-detail?releaseId=s1'],
  [{ kind: 'drama', componentId: 'e2' }, '/pages/consume/player?releaseId=s1&episodeId=e2'],
  [{ kind: 'drama', componentId: null }, '/pages/consume/drama-detail?releaseId=s1'],
  [{ available: false }, null],
  [{ kind: null }, null],
  [{ releaseId: ' ' }, null],
])('leads to the work, at the part that was reached (%#)', (changes, route) => {
  expect(activityItemRoute({ ...story, ...changes })).toBe(route)
})

// For a novel, the component id 'novel' makes the position a chapter number. With another id it
// counts in ten-thousandths: 4567 gives 45.67, rounded to 46%, and 12,000 is capped at 100%.
it.each<['novel' | 'drama', string, number, string]>([
  ['novel', 'novel', 12, '第 12 章'],
  ['novel', 'c3', 0, '0%'],
  ['novel', 'c3', 4567, '46%'],
  ['novel', 'c3', 12_000, '100%'],
  ['drama', 'e1', 0, '0 秒'],
  ['drama', 'e1', 59, '59 秒'],
  ['drama', 'e1', 60, '1 分钟'],
  ['drama', 'e1', 75, '1 分 15 秒'],
])('says how far somebody came in a %s (%s, %i)', (contentKind, componentId, lastPosition, label) => {
  const resource = { releaseId: 'r', availability: 'available', title: '', subtitle: '', coverUrl: null } as const
  const entry = { componentId, lastPosition, resource: { ...resource, contentKind, coverMediaId: null } }
  expect(historyProgressLabel(entry)).toBe(label)
})
