/*
 * Finds the finished story that a stored pointer names and holds it for the end of the chat.
 * Whenever the page follows a settled chat, `look` reads the pointer and `find` fetches the draft
 * and then its confirmation. The story is set only if both agree with the pointer and the pointer
 * is still stored. `acknowledge` clears that pointer, so that a later visit doesn't find it again,
 * while `drop` only takes the story off the page.
 */
import { shallowRef, watch } from 'vue'
import { fetchNovelDraft } from '../../../stories/novel/novel-client'
import type { StoryConfirmation } from '../../../stories/inbox/story-inbox-records'
import {
  clearStoryInboxConversation,
  readStoryInboxConversation,
  type StoryInboxPointer,
} from '../../../stories/inbox/story-inbox-pointer'
import type { InboxView } from '../generation/inbox-view'
import type { WritingScope } from '../writing-scope'

/** A finished story whose teller has just given it its name. */
export interface CompletedStory extends Pick<
  StoryConfirmation,
  'releaseId' | 'versionId' | 'publishedVersionId' | 'productionVersionId'
> {
  readonly storyId: string
  readonly assetId: string
  readonly title: string
  readonly confirmationState: 'confirmed'
  /** Where it came from. */
  readonly pointer: StoryInboxPointer
}

interface CompletedParts {
  inbox: InboxView
  readPointer(): StoryInboxPointer | null
  /** The chat stands as it will stay. */
  isSettled(): boolean
}

const GONE_CODES = ['unauthenticated', 'asset_not_found']
const GONE_STATUSES = [401, 403, 404]

/**
 * Tells a final refusal from a passing one: a 404 ends the search, a 500 without one of these
 * codes allows another try.
 */
const isGone = ({ kind, code, status }: { kind?: string; code?: string; status?: number }): boolean =>
  GONE_CODES.includes(kind ?? '') || GONE_CODES.includes(code ?? '') || GONE_STATUSES.includes(status ?? 0)

/** Shows a finished story at the end of its chat, once. */
export function createCompletedStory(scope: WritingScope, { inbox, readPointer, isSettled }: CompletedParts) {
  const story = shallowRef<CompletedStory | null>(null)

  /** False when it can be asked for again. */
  async function find(pointer: StoryInboxPointer, assetId: string, isCurrent: () => boolean): Promise<boolean> {
    const draft = await fetchNovelDraft(assetId)
    // Asked again after each wait. True here means that there is nothing left to do, not that a
    // story was found.
    if (!isCurrent()) return true
    if (!draft.ok) return isGone(draft)
    const confirmation = await inbox.store.getConfirmation(assetId)
    if (!isCurrent()) return true
    if (!confirmation.ok) return isGone(confirmation)
    const { title } = draft.data
    // Texts that were uploaded belong to no story.
    const storyId = draft.data.storyId ?? pointer.storyId
    const { state, assetId: confirmedId, ...versions } = confirmation.data
    const isMeant = confirmedId === assetId && draft.data.assetId === assetId && storyId === pointer.storyId
    // Read anew after the waits, because the pointer may have been cleared or replaced meanwhile;
    // `createdAt` tells whether it is the same one.
    const isStored = readStoryInboxConversation()?.createdAt === pointer.createdAt
    if (state !== 'confirmed' || !isMeant || !isStored) return true
    const { releaseId, versionId, publishedVersionId, productionVersionId } = versions
    story.value = {
      storyId,
      assetId,
      title,
      confirmationState: 'confirmed',
      pointer,
      releaseId,
      versionId,
      publishedVersionId,
      productionVersionId,
    }
    return true
  }

  async function look(): Promise<void> {
    const isSameVisit = scope.capture()
    // A story already held also stops the search, so it isn't replaced until it is dropped.
    const isCurrent = (): boolean => isSameVisit() && isSettled() && story.value === null
    const pointer = isCurrent() ? readPointer() : null
    if (pointer?.reason !== 'first-info-saved' || !pointer.assetId) return
    const isDone = await find(pointer, pointer.assetId, isCurrent)
    // One more try at once, and no third: its result isn't looked at.
    if (!isDone && isCurrent()) await find(pointer, pointer.assetId, isCurrent)
  }
  // Owner and chat are joined into a string so that equal values compare as equal; a fresh array
  // would count as a change at each evaluation.
  watch(
    () => scope.isFollowing() && isSettled() && JSON.stringify([scope.ownerId(), scope.chatId()]),
    (place) => void (place && look()),
    { immediate: true },
  )

  return {
    story,
    /** Somebody has seen it. */
    acknowledge(assetId: string): void {
      const shown = story.value
      // Only the pointer of the story on show is cleared, and only while the page is active.
      if (shown?.assetId === assetId && scope.isActive()) clearStoryInboxConversation(shown.pointer)
    },
    drop: (): void => void (story.value = null),
  }
}
