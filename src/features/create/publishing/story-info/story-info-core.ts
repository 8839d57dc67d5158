import { shallowReactive } from 'vue'
import { showScopedToast } from '@/components/toast/scoped-toast'
import { captureSessionCurrency } from '@/features/account/session-currency'
import { whileSame } from '@/lib/while-same'
import type { SaveInfoOrder } from '../../stories/inbox/story-inbox-api'
import { areSame, NO_VALUES, trimValues, type StoryValues } from './story-values'

export interface StoryCover {
  mediaId: string | null
  url: string | null
  source: string | null
}

export interface StoryInfoState {
  /** As the server has them; null until a story is there that may be edited. */
  saved: StoryValues | null
  /** As they stand in the fields. */
  form: StoryValues
  /** Of the story's details. A write names the one that it starts from. */
  revision: number
  reviewState: string
  reviewReason: string
  cover: StoryCover
  /** Becomes the cover when the story is saved. */
  candidate: StoryCover
  isLoading: boolean
  isSaving: boolean
  isSubmitting: boolean
  isCoverBusy: boolean
  /** A cover is still being drawn. Meanwhile the page can be used. */
  isCoverAwaited: boolean
}

export const NO_COVER: StoryCover = { mediaId: null, url: null, source: null }

export type StoryInfoCore = ReturnType<typeof createStoryInfoCore>

/** What the modules of the page share. */
export function createStoryInfoCore() {
  const state = shallowReactive<StoryInfoState>({
    saved: null,
    form: NO_VALUES,
    revision: 0,
    reviewState: 'unsubmitted',
    reviewReason: '',
    cover: NO_COVER,
    candidate: NO_COVER,
    isLoading: true,
    isSaving: false,
    isSubmitting: false,
    isCoverBusy: false,
    isCoverAwaited: false,
  })
  /** The story that the page was opened for. */
  const route = { assetId: '', storyId: '' }
  let isShown = false
  let visit = 0

  /** For what is read, suggested or said: it counts as long as the same person stays on the page. */
  const capture = (): (() => boolean) =>
    whileSame(
      captureSessionCurrency(),
      () => isShown,
      () => visit,
    )
  /** For what is saved, uploaded or paid: it counts also when its creator was away for a moment. */
  const captureStory = (): (() => boolean) =>
    whileSame(
      captureSessionCurrency(),
      () => state.saved !== null,
      () => route.assetId,
    )

  /** Nothing else may be written meanwhile. */
  const isWriting = (): boolean => state.isLoading || state.isSaving || state.isCoverBusy

  const core = {
    state,
    route,
    /** As it stands in its field, or a stand-in. */
    title: (): string => state.form.title.trim() || '未命名故事',
    capture,
    captureStory,
    isWriting,
    /** The save whose outcome nobody knows. The next one sends it again as it was. */
    unconfirmedSave: null as SaveInfoOrder | null,
    /** Grows with every write: what was read meanwhile isn't the newest. */
    writes: 0,
    /** The nickname that stands in the field because nobody has written anything there. */
    suggestedAuthor: '',
    setShown: (shown: boolean): void => void (isShown = shown),
    isShown: (): boolean => isShown,
    /** What is under way counts no more, unless something was written or paid. */
    endVisit: (): void => void (visit += 1),
    canAct: (): boolean =>
      isShown && state.saved !== null && !isWriting() && !state.isSubmitting && state.reviewState !== 'reviewing',
    edit: (changes: Partial<StoryValues>): void => void (state.form = { ...state.form, ...changes }),
    isDirty: (): boolean => !state.saved || !areSame(state.form, state.saved),
    /** As they stood in the fields before anybody has typed. */
    savedValues: (): StoryValues | null =>
      state.saved && { ...state.saved, authorName: core.suggestedAuthor || state.saved.authorName },
    /** What a suggestion is made for. */
    fingerprint: (): string => JSON.stringify([route.assetId, state.revision, trimValues(state.form)]),
    /** Says it only as long as this visit of the page lasts. */
    notify: (message: string): void => showScopedToast(message, capture()),
  }
  return core
}
