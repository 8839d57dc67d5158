import { computed, shallowReactive } from 'vue'
import { captureSessionCurrency } from '@/features/account/session-currency'
import { whileSame } from '@/lib/while-same'
import { showToast } from '@/platform/messages'
import type { NovelDraft } from '../../stories/novel/novel-draft'
import type { NovelResult } from '../../stories/novel/novel-failure'
import type { EditorVisit } from './editor-visit'
import { createKnownDetails, detailsOf, type NovelDetails } from './novel-details'
import { updateNovelEditorDraft } from './novel-editor-draft'
import { novelPublishGate } from './novel-publish-gate'
import { fetchNovelRecord, type NovelRecord } from './novel-record'

export type NovelEditorCore = ReturnType<typeof createNovelEditorCore>

const EMPTY: NovelDetails = { title: '', authorName: '', tags: [], releasePreset: 'public' }

/** What the parts of the editor share: the story as it is edited, and how it stands on the server. */
export function createNovelEditorCore(visit: EditorVisit) {
  const story = shallowReactive({
    novelId: '',
    /** Of its details, which the next save starts from. */
    revision: 1,
    details: EMPTY,
    hasConflict: false,
  })
  /** What the server says about publishing it. */
  const standing = shallowReactive({
    isPublished: false,
    isReviewKnown: false,
    isInReview: false,
    isProgressKnown: false,
    chapterCount: 0,
    wordCount: 0,
  })
  const work = shallowReactive({
    loading: 'running' as 'running' | 'done' | 'failed',
    writing: null as 'saving' | 'publishing' | null,
    cover: null as 'generating' | 'uploading' | 'deciding' | null,
  })
  const known = createKnownDetails()
  let changes = 0

  const gate = computed(() => {
    const { isPublished, isReviewKnown, isInReview, isProgressKnown, chapterCount, wordCount } = standing
    const { title } = story.details
    return novelPublishGate({
      title,
      isPublished,
      isReviewKnown,
      isInReview,
      isProgressKnown,
      chapterCount,
      wordCount,
    })
  })
  const isBusy = computed(() => work.loading === 'running' || work.writing !== null || work.cover !== null)

  function takeCopy(draft: NovelDraft): void {
    const { metadataRevision: revision } = draft
    if (revision < story.revision) return
    const copy = detailsOf(draft)
    if (work.loading === 'running') {
      // Nobody has changed anything here yet. A save from before may only have ended since the first reading.
      story.details = copy
      const { title, authorName, tags } = copy
      updateNovelEditorDraft({ title, authorName, tags, serverVersion: revision })
    } else if (known.isForeign(copy)) return void (story.hasConflict = true)
    known.take(copy)
    story.revision = revision
  }

  return {
    visit,
    story,
    standing,
    work,
    known,
    gate,
    isBusy,
    /** As it stands in its field, or a stand-in. */
    title: (): string => story.details.title.trim() || '未命名故事',

    /** Says why, when the story can't be edited now. */
    mayEdit(): boolean {
      const { editsLocked, message } = gate.value
      if (editsLocked) showToast({ text: message ?? '当前状态不可修改' })
      return !editsLocked
    },

    /** For what is written or paid: it counts also when its creator was away for a moment. */
    captureStory: (): (() => boolean) => whileSame(captureSessionCurrency(), () => story.novelId),

    /** Reads that are under way tell of the time before. */
    noteChange: (): void => void (changes += 1),

    /**
     * The story as the server has it now, compared with what this page knows. Null when the page has changed it while it
     * was read, or no longer needs it.
     */
    async readStory(isCurrent: () => boolean): Promise<NovelResult<NovelRecord> | null> {
      const before = changes
      const record = await fetchNovelRecord(story.novelId)
      if (!isCurrent() || before !== changes) return null
      if (record.ok) takeCopy(record.data.draft)
      return record
    },
  }
}
