/*
 * Reads the stories, cards and writing jobs of the user and keeps the last accepted answer in
 * `meta`. `reload` fetches and decodes them, `applyStoryMeta` settles them against cards that the
 * chat has received meanwhile, and `take` stores them and reports a change of the active story.
 * `latestRead` numbers the reads, so that an overtaken one, or one from before `forget`, is
 * dropped.
 */
import { computed, shallowRef } from 'vue'
import * as v from 'valibot'
import { decode, filled, lenient, lenientOrNull, listOrEmpty, trimmedOrEmpty } from '@/lib/decode'
import type { StoryCard } from '../../chat/api/chat-records'
import { pageChatApi } from '../../test-scenarios/test-scenario-state'
import { applyStoryMeta } from '../../chat/writing/story-meta'
import type { ConversationRoom } from '../conversation/conversation-room'
import type { Visit } from '../visit/visit'

/**
 * Loose, so that fields not named here, such as `updatedAt`, survive decoding; the sorting below
 * needs them.
 */
const cardSchema = v.looseObject({
  storyId: filled,
  historicalMaterialSnapshot: v.optional(v.unknown()),
  confirmedCandidate: lenient(v.object({ contentHash: trimmedOrEmpty, snapshotHash: trimmedOrEmpty })),
})
/** The writing of a whole story, and the novel that came of it. */
const jobSchema = v.object({ storyId: trimmedOrEmpty, status: trimmedOrEmpty, novelId: trimmedOrEmpty })
/**
 * If the answer as a whole doesn't fit, the empty lists take its place instead of an error.
 */
const metaSchema = v.fallback(
  v.object({
    activeStoryId: lenientOrNull(v.string()),
    stories: listOrEmpty(v.object({ storyId: trimmedOrEmpty, title: trimmedOrEmpty })),
    storyCards: listOrEmpty(cardSchema),
    generationJobs: listOrEmpty(jobSchema),
    storyCardDecision: lenient(v.looseObject({ type: v.optional(v.string()), storyId: v.optional(v.string()) })),
    storyCreateQuota: v.optional(v.unknown()),
  }),
  { activeStoryId: null, stories: [], storyCards: [], generationJobs: [] },
)
type StoryMeta = v.InferOutput<typeof metaSchema>

/**
 * Its identity also means that nothing has been read yet, which `take` checks. A decoded empty
 * answer is another object and counts as read.
 */
const NOTHING: StoryMeta = { activeStoryId: null, stories: [], storyCards: [], generationJobs: [] }

export type ListedStories = ReturnType<typeof createListedStories>

/** Somebody's stories and their cards, as the server lists them. `onTurned`: another story is the active one now. */
export function createListedStories(
  visit: Visit,
  { conversation }: Pick<ConversationRoom, 'conversation'>,
  onTurned: () => void,
) {
  const meta = shallowRef(NOTHING)
  let latestRead = 0

  /** The newest card that is more than a picture of earlier material. */
  const newestCardStoryId = computed(() => {
    const isOld = ({ historicalMaterialSnapshot }: Record<string, unknown>): boolean =>
      Boolean(historicalMaterialSnapshot)
    const { storyCards } = meta.value
    // A story listed as old stays old even if a chat row still holds its card without the
    // snapshot.
    const oldIds = new Set(storyCards.filter(isOld).map(({ storyId }) => storyId))
    const told = conversation.messages.value.flatMap(({ storyCards: cards = [] }) => cards)
    const listed = storyCards.filter((card) => !isOld(card)) as StoryCard[]
    // Cards from the chat count only while the server lists none that is current.
    const cards = listed.length > 0 ? listed : told.filter((card) => !isOld(card) && !oldIds.has(card.storyId))
    // Sorted by `updatedAt` as text, with cards that lack it first. Of `2024-01-02`, none and
    // `2024-01-05`, the last wins; on a tie, the later in the list does. The copy is needed
    // because `sort` works in place.
    return [...cards].sort((one, other) => (one.updatedAt ?? '').localeCompare(other.updatedAt ?? '')).at(-1)?.storyId
  })

  // The first answer isn't a turn, since there was no earlier story to turn from. `meta` is set
  // before `onTurned` is called, so the callback already finds the new state.
  function take(next: StoryMeta): void {
    const before = meta.value
    meta.value = next
    const { activeStoryId } = next
    if (before !== NOTHING && activeStoryId && activeStoryId !== before.activeStoryId) onTurned()
  }

  /** A reply that brings a card meanwhile knows better; then they are read once more. */
  async function read(): Promise<void> {
    const own = (latestRead += 1)
    const isSameVisit = visit.captureVisit()
    for (let attempt = 0; attempt < 2; attempt += 1) {
      // Must be taken before the fetch, so that a card arriving while the answer is on its way can
      // be noticed.
      const projectionToken = conversation.captureStoryCardProjectionToken()
      const next = decode(metaSchema, await pageChatApi.fetchStoryMeta())
      // A later read, `forget` or a changed visit makes this answer stale, and it ends without a
      // second attempt.
      if (own !== latestRead || !isSameVisit()) return
      const isTaken = applyStoryMeta({
        loadToken: own,
        currentLoadToken: latestRead,
        projectionToken,
        commit: take,
        meta: { ...next, storyCards: next.storyCards as (StoryMeta['storyCards'][number] & StoryCard)[] },
        restoreStoryCards: conversation.restoreStoryCards,
      })
      if (isTaken) return
    }
  }

  return {
    meta: computed(() => meta.value),
    newestCardStoryId,
    /** What can't be read stays as it was. */
    reload: (): Promise<void> => read().catch(() => undefined),
    /** Nobody who comes next may see them. */
    forget(): void {
      // Raising the number first makes a read that is still under way drop its answer, which would
      // otherwise fill `meta` again. Going back to `NOTHING` also makes the next answer count as a
      // first one.
      latestRead += 1
      meta.value = NOTHING
    },
  }
}
