import { changedAtMs } from '@/api/change-subjects'
import { monotonicNowMs } from '@/platform/clock'

interface StoryStanding {
  assetId: string
  metadataRevision: number
  /** Whether its teller has adopted it. */
  state?: string
}

let last: (StoryStanding & { atMs: number }) | undefined

/** The server's answer to a change of a story. */
export const noteStoryChange = ({ assetId, metadataRevision, state }: StoryStanding): void =>
  void (last = { assetId, metadataRevision, state, atMs: monotonicNowMs() })

/** Whether a reading knows of the last change. False as well when the answer to that is unknown. */
export function hasLastStoryChange({ assetId, metadataRevision, state }: StoryStanding): boolean {
  if (!last || last.atMs < changedAtMs('/api/v1/novels')) return false
  const isSameState = state === undefined || state === last.state
  return assetId !== last.assetId || (metadataRevision >= last.metadataRevision && isSameState)
}
