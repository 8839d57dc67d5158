import type { LiveSessionState } from './live-session'
import type { ProgramItem } from './program-decode'

export interface StitchedTimeline {
  /** Where each item begins in the stream; one that isn't in it stands where it would begin. */
  startSeconds: ReadonlyMap<string, number>
  episodeIntervals: readonly { startSeconds: number; endSeconds: number }[]
  /** From here on the screening is over; null without a clip. */
  closeAtSeconds: number | null
}

/** Where the items of a program lie in its one stream. On a stage the speeches are held beside it. */
export function stitchedTimeline({
  program,
  stagePresentation,
}: Pick<LiveSessionState, 'program' | 'stagePresentation'>): StitchedTimeline {
  const startSeconds = new Map<string, number>()
  const episodeIntervals: { startSeconds: number; endSeconds: number }[] = []
  let curtainAtSeconds: number | null = null
  let offset = 0
  for (const item of program) {
    startSeconds.set(item.programItemId, offset)
    if (!isInStream(item, stagePresentation)) continue
    const end = offset + item.durationSeconds
    if (item.type === 'episode_clip') episodeIntervals.push({ startSeconds: offset, endSeconds: end })
    if (item.type === 'curtain_voice' && episodeIntervals.length > 0) curtainAtSeconds ??= offset
    offset = end
  }
  return {
    startSeconds,
    episodeIntervals,
    closeAtSeconds: curtainAtSeconds ?? episodeIntervals.at(-1)?.endSeconds ?? null,
  }
}

const isInStream = ({ type }: ProgramItem, hasStage = false): boolean => !hasStage || type === 'episode_clip'
