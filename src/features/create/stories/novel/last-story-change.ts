import { knowsOfChanges } from '@/api/read-after-change'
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

/** Whether these stories, as they were read, know of all that was just changed. */
export function hasLastStoryChange(stories: readonly StoryStanding[]): boolean {
  const story = stories.find(({ assetId }) => assetId === last?.assetId)
  const isShown = last && story && isAsNewAs(story, last)
  return knowsOfChanges('/api/v1/novels', last?.atMs, isShown)
}

const isAsNewAs = ({ metadataRevision, state }: StoryStanding, changed: StoryStanding): boolean =>
  metadataRevision >= changed.metadataRevision && (state === undefined || state === changed.state)
