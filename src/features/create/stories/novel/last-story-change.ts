import { createLastAnswer } from '@/api/read-after-change'

interface StoryStanding {
  assetId: string
  metadataRevision?: number
  /** Whether its teller has adopted it. */
  state?: string
  reviewState?: string
}

const last = createLastAnswer<StoryStanding>('/api/v1/novels')

/** The server's answer to a change of a story. */
export const noteStoryChange = ({ assetId, metadataRevision, state, reviewState }: StoryStanding): void =>
  last.note({ assetId, metadataRevision, state, reviewState })

/** Whether these stories, as they were read, know of all that was just changed. */
export const hasLastStoryChange = (stories: readonly StoryStanding[]): boolean =>
  last.isKnown((changed) => {
    const story = stories.find(({ assetId }) => assetId === changed.assetId)
    return story && isAsNewAs(story, changed)
  })

/** Not every answer tells all of it. */
const isSame = (one?: string, other?: string): boolean => one === undefined || other === undefined || one === other

const isAsNewAs = ({ metadataRevision = 0, state, reviewState }: StoryStanding, changed: StoryStanding): boolean =>
  metadataRevision >= (changed.metadataRevision ?? 0) &&
  isSame(state, changed.state) &&
  isSame(reviewState, changed.reviewState)
