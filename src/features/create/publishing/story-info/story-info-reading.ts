import { shallowRef } from 'vue'
import { rebaseFields } from '@/lib/rebase-fields'
import { settleWithin } from '@/lib/settle-within'
import { resolveCachedCoverSrc } from '@/platform/cover-file-cache'
import type { StoryConfirmation } from '../../stories/inbox/story-inbox-records'
import type { StoryInboxApi } from '../../stories/inbox/story-inbox-api'
import { fetchNovelDraft } from '../../stories/novel/novel-client'
import type { NovelDraft } from '../../stories/novel/novel-draft'
import type { StoryInfoCore } from './story-info-core'
import { keptStoryChanges } from './kept-story-changes'
import type { StoryValues } from './story-values'

/** A story that was taken offline: it can be looked at, but not changed. */
export interface DelistedStory extends StoryValues {
  coverUrl: string | null
}

interface ReadingParts {
  api: Pick<StoryInboxApi, 'getConfirmation'>
  /** There is nothing to edit any more. */
  onDropped(): void
  /** The page has another revision. What was made for the one before is void. */
  onSynced(): void
}

const CHANGED_ELSEWHERE = '故事资料已在其他位置更新，你的修改已保留，请核对后保存'
const GONE_STATUSES = [401, 403, 404, 410]
const GONE_CODES = ['unauthenticated', 'unauthorized', 'forbidden', 'not_found', 'asset_not_found', 'asset_mismatch']

/** The story is no longer this person's to edit. Other failures may pass. */
const isGone = ({ status = 0, code, kind }: { status?: number; code?: string; kind: string }): boolean =>
  GONE_STATUSES.includes(status) || GONE_CODES.includes(code ?? kind)

export type StoryInfoReading = ReturnType<typeof createStoryInfoReading>

/** Brings the story's details to the page, and keeps them in step with what is changed elsewhere. */
export function createStoryInfoReading(core: StoryInfoCore, { api, onDropped, onSynced }: ReadingParts) {
  const { state, route } = core
  const delisted = shallowRef<DelistedStory>()
  /** A write has met a newer revision, which has to be here before the next one. */
  let isBehind = false

  async function read() {
    const { assetId } = route
    const [confirmation, draft] = await Promise.all([api.getConfirmation(assetId), fetchNovelDraft(assetId)])
    const isDelisted = !confirmation.ok && confirmation.code === 'release_delisted'
    const isOpen = confirmation.ok ? confirmation.data.state === 'confirmed' : !isDelisted && !isGone(confirmation)
    return {
      confirmation,
      draft,
      isDelisted,
      isEditable: isOpen && (draft.ok || !isGone(draft)),
      coverUrl: draft.ok ? await findCover(draft.data) : null,
    }
  }

  function drop(): void {
    state.isLoading = false
    core.unconfirmedSave = null
    if (!state.saved) return
    state.saved = null
    onDropped()
  }

  function leaveEditing({ draft, isDelisted, coverUrl }: Awaited<ReturnType<typeof read>>): void {
    drop()
    delisted.value =
      isDelisted && draft.ok
        ? { ...valuesOf(draft.data), intro: draft.data.legacySummary || draft.data.intro, coverUrl }
        : undefined
  }

  function takeReview({ reviewState, releaseId, reviewReason }: StoryConfirmation): void {
    state.reviewState = reviewState ?? (releaseId ? 'published' : 'unsubmitted')
    state.reviewReason = reviewReason ?? ''
  }

  function take(draft: NovelDraft, confirmation: StoryConfirmation, coverUrl: string | null): void {
    const { coverCandidateMediaId, coverCandidateUrl, coverCandidateSource } = draft
    route.storyId ||= draft.storyId ?? ''
    state.saved = valuesOf(draft)
    state.revision = draft.metadataRevision
    state.cover = { mediaId: draft.coverMediaId, url: coverUrl, source: draft.coverSource }
    state.candidate = { mediaId: coverCandidateMediaId, url: coverCandidateUrl, source: coverCandidateSource }
    takeReview(confirmation)
    core.unconfirmedSave = null
    isBehind = false
  }

  /** Reads the story from scratch. */
  async function load(): Promise<void> {
    if (!route.assetId) return drop()
    const isCurrent = core.capture()
    state.isLoading = true
    const story = await read()
    if (!isCurrent()) return
    const { confirmation, draft, coverUrl } = story
    if (!story.isEditable) return leaveEditing(story)
    if (!confirmation.ok || !draft.ok) return drop()
    delisted.value = undefined
    take(draft.data, confirmation.data, coverUrl)
    const newest = valuesOf(draft.data)
    const isInReview = state.reviewState === 'reviewing'
    const { values, hasOverlap } = isInReview
      ? { values: newest, hasOverlap: false }
      : keptStoryChanges.takeUp(newest, route.assetId)
    state.form = values
    state.isLoading = false
    if (hasOverlap) core.notify(CHANGED_ELSEWHERE)
  }

  /**
   * Takes over what was changed elsewhere. Where the creator has changed the same field, theirs stays, and they are told.
   * Gives whether the page now starts from the server's newest revision.
   */
  async function sync({ keepsUnconfirmedSave = false } = {}): Promise<boolean> {
    const isCurrent = core.capture()
    const { writes, unconfirmedSave } = core
    const { revision } = state
    const story = await read()
    if (!isCurrent() || !state.saved) return false
    const { confirmation, draft, coverUrl } = story
    if (!story.isEditable) {
      leaveEditing(story)
      return false
    }
    if (confirmation.ok && confirmation.data.reviewState === 'reviewing') takeReview(confirmation.data)
    const hasWritten = writes !== core.writes || revision !== state.revision || unconfirmedSave !== core.unconfirmedSave
    if (hasWritten || (keepsUnconfirmedSave && unconfirmedSave)) return false
    if (!confirmation.ok || !draft.ok || draft.data.metadataRevision < revision) return false

    const base = core.savedValues() ?? valuesOf(draft.data)
    const newest = { ...valuesOf(draft.data), authorName: draft.data.authorName || core.suggestedAuthor }
    const { values, hasOverlap } = rebaseFields(state.form, base, newest)
    state.form = values
    if (draft.data.authorName) core.suggestedAuthor = ''
    take(draft.data, confirmation.data, coverUrl)
    onSynced()
    if (hasOverlap) core.notify(CHANGED_ELSEWHERE)
    return true
  }

  return {
    delisted,
    /** Somebody else has signed in. */
    forget(): void {
      delisted.value = undefined
      drop()
    },
    load,
    sync,
    takeReview,
    /** Whether the story was handed in, also for a creator who has left the page. */
    async lookForReview(): Promise<void> {
      const isSameStory = core.captureStory()
      const confirmation = await api.getConfirmation(route.assetId)
      const isInReview = confirmation.ok && confirmation.data.reviewState === 'reviewing'
      if (isInReview && isSameStory()) takeReview(confirmation.data)
    },
    /** After a write that has met a newer revision. */
    catchUp(): Promise<boolean> {
      isBehind = true
      return sync()
    },
    /** Every write asks this first. */
    async isUpToDate(): Promise<boolean> {
      if (!isBehind || (await sync())) return true
      core.notify('暂时无法同步，请稍后重试')
      return false
    },
  }
}

const valuesOf = ({ title, authorName, tags, intro }: NovelDraft): StoryValues => ({ title, authorName, tags, intro })

/** A cover that is still being downloaded is shown from its address. */
const KEPT_COVER_MS = 300

function findCover({ coverMediaId, coverUrl }: NovelDraft): Promise<string | null> {
  const kept = resolveCachedCoverSrc(coverMediaId, coverUrl)
  return settleWithin(kept, KEPT_COVER_MS, () => new Error('The cover is still on its way')).catch(() => coverUrl)
}
