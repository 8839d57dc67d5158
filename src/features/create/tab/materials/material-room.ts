import { watch } from 'vue'
import type { ConversationRoom } from '../conversation/conversation-room'
import type { StoryRoom } from '../story/story-room'
import type { Visit } from '../visit/visit'
import { createListedStories } from './listed-stories'
import { createMaterialCounts } from './material-counts'
import { createStoryAssessment, type AssessmentParts } from './story-assessment'

interface MaterialParts extends Pick<AssessmentParts, 'hasContract' | 'beginTalk' | 'say'> {
  /** It is built later, and asks this room about its stories. */
  story(): StoryRoom
}

export type MaterialRoom = ReturnType<typeof createMaterialRoom>

/** What was told, before it is a story: how much there is, whether it is enough, and which stories have come of it. */
export function createMaterialRoom(visit: Visit, room: ConversationRoom, parts: MaterialParts) {
  const { story } = parts
  const stories = createListedStories(visit, room, () => story().turnTo(null))
  const assessment = createStoryAssessment({ ...parts, stories })

  return {
    counts: createMaterialCounts(visit, room),
    assessment,
    reloadStories: stories.reload,
    /** Call it once the story's room is there. */
    followDirection(): void {
      // A direction that was confirmed has made a story, or has given one its card.
      watch(
        () => (room.isReady.value && story().loop.value?.phase === 'confirmed' ? story().loopStoryId.value : null),
        (storyId) => {
          const isListed = stories.meta.value.storyCards.some((card) => card.storyId === storyId)
          if (storyId && !isListed) void stories.reload()
        },
      )
    },
    storyMeta: (): unknown => stories.meta.value,
    /** The novel that a story has become, however long ago. */
    finishedNovelId: (storyId: string): string | undefined =>
      stories.meta.value.generationJobs.find((job) => job.storyId === storyId && job.status === 'done')?.novelId,
    listedStoryId: (): string | null => stories.meta.value.activeStoryId ?? stories.newestCardStoryId.value ?? null,
    forget(): void {
      assessment.forget()
      stories.forget()
    },
  }
}
