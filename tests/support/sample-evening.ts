/*
 * Builds a program from pairs of type and duration, and the snapshot of it at a chosen second. All
 * times are counted from `START_MS`, so the same input gives the same record, whatever the real
 * clock says.
 */
import type * as v from 'valibot'
import type { liveSnapshotSchema } from '@/features/launch/live/live-decode'

export const START_MS = Date.parse('2026-12-24T12:00:00Z')
export const at = (second: number): string => new Date(START_MS + second * 1000).toISOString()

type Kind = 'opening_ceremony' | 'episode_clip' | 'credits' | 'curtain_call' | (string & {})
const ceremonies = ['opening_ceremony', 'credits', 'curtain_call']

export function sampleProgram(...rows: [type: Kind, durationSeconds: number][]) {
  // Places count from 1, and so do the ids; only items that are no ceremony carry a film.
  return rows.map(([type, durationSeconds], index) => ({
    programItemId: `item-${index + 1}`,
    type,
    durationSeconds,
    sequence: index + 1,
    revision: 1,
    ...(ceremonies.includes(type) ? {} : { mediaId: `film-${index + 1}`, mediaGeneration: 1, deliveryId: 'd1' }),
  }))
}

/** The wire's record of a program that began at `START_MS`, `second` seconds later. */
export function sampleSnapshot(
  program: ReturnType<typeof sampleProgram>,
  second: number,
  changes: Partial<v.InferInput<typeof liveSnapshotSchema>> = {},
) {
  let startSecond = 0
  // Lays the items end to end: durations of 60 and 30 give 0 to 60 and 60 to 90, and `startSecond`
  // is left at 90, the end of the evening.
  const rows = program.map((item) => {
    const row = { item, startSecond, endSecond: startSecond + item.durationSeconds }
    startSecond = row.endSecond
    return row
  })
  // An end belongs to the next item: second 60 is the second one at offset 0, and 90 finds none,
  // which means ended. A negative second finds the first row, so the sign is checked apart.
  const row = rows.find(({ endSecond }) => second < endSecond)
  return {
    premiereId: 'p1',
    state: second < 0 ? 'scheduled' : row ? 'live' : 'ended',
    snapshotRevision: 's1',
    programRevision: 1,
    projectionVersion: 'v1',
    cursorScope: 'scope',
    serverNow: at(second),
    effectiveStartAt: at(0),
    effectiveEndAt: at(startSecond),
    permissions: { role: 'viewer', canReadProgram: true },
    currentItem:
      row && second >= 0
        ? {
            ...row.item,
            itemStartAt: at(row.startSecond),
            itemEndAt: at(row.endSecond),
            offsetSeconds: Math.floor(second - row.startSecond),
          }
        : null,
    openingCopy: null,
    ...changes,
  }
}
