/*
 * Joins the state, reading, saving, cover and suggestion parts of the story form into one object
 * for its page, all working on the same core. The page host's events drive it: load fills the
 * route and decides on access, show starts or continues a visit and reads the story, hide and
 * unload end it. Data leaves through one computed view, and edits go back through the core. onLoad
 * has to run before onShow, which relies on the route and on isAllowed.
 */
import { computed, onScopeDispose, shallowRef, watch } from 'vue'
import { captureSessionCurrency, subscribeSessionChanges } from '@/features/account/session-currency'
import { requireConsumerSession } from '@/features/account/session-guard'
import { useImagePicker } from '@/features/images/use-image-picker'
import { withQuery } from '@/lib/query'
import { CREATE_TAB } from '@/lib/routes/root-tabs'
import { showToast } from '@/platform/messages'
import {
  goUp,
  onBackRequest,
  onHide,
  onLoad,
  onShow,
  onUnload,
  redirectPage,
  usePage,
  switchTab,
} from '@/platform/page-host'
import { createStoryInboxApi } from '../../stories/inbox/story-inbox-api'
import { saveStoryInboxConversation } from '../../stories/inbox/story-inbox-pointer'
import { getStoryInboxStore } from '../../stories/inbox/story-inbox-store'
import { validateTag } from '../work-tags'
import { useAuthorSuggestion } from './author-suggestion'
import { createStoryCoverActions } from './story-cover-actions'
import { createStoryInfoCore } from './story-info-core'
import { createStoryInfoReading } from './story-info-reading'
import { createStorySaving } from './story-info-saving'
import { useKeptStoryChanges } from './kept-story-changes'
import type { StoryInfoView } from './story-info-view'
import { createStorySuggestions } from './story-suggestions'
import { findCoverUpload } from '../covers/uploads-under-way'
import { usePointsConfirmation } from '../covers/use-points-confirmation'

const ROUTE = '/pages/create/story-info-editor'
const MY_STORIES = '/pages/create/my-stories'

/** The page on which the teller of a story edits what its readers see of it. Call it in the page's setup. */
export function useStoryInfoPage() {
  const page = usePage()
  const core = createStoryInfoCore()
  const { state, route } = core
  const store = getStoryInboxStore()
  const picker = useImagePicker()
  const points = usePointsConfirmation()
  const author = useAuthorSuggestion(core)
  useKeptStoryChanges(core)
  const reading = createStoryInfoReading(core, {
    api: createStoryInboxApi(),
    // These arrows reach constants declared further down, so they may run only after setup has
    // passed those lines.
    onDropped: () => endVisit(),
    onSynced: () => suggestions.forgetTitles(),
  })
  // Saving needs cover and cover needs saving. The arrow looks cover up only when called; naming
  // cover.settle directly here would throw during setup.
  const saving = createStorySaving(core, { reading, store, settleCover: (action) => cover.settle(action) })
  const cover = createStoryCoverActions(core, { reading, saving, store, picker, points })
  const suggestions = createStorySuggestions(core, { reading, saving, settleCover: cover.settle })

  const isAllowed = shallowRef(false)
  let isFirstVisit = false
  /** The system's picker hides the page, and its picture comes back to the same visit. */
  let isPicking = false
  // Answers no until the first show, which therefore counts as a new session. onShow then puts in
  // a check bound to the session of that moment.
  let isSameSession = (): boolean => false

  /** What was asked for this visit counts no more, and what is open closes. */
  function endVisit(): void {
    core.endVisit()
    suggestions.abort()
    points.finish(false)
    picker.cancel()
    cover.stopWaiting()
  }

  async function load(): Promise<void> {
    author.reset()
    suggestions.forget()
    // Looked up before the wait, so it tells how uploads stood when loading began, not after the
    // read.
    const upload = findCoverUpload(route.assetId)
    await reading.load()
    // Without a saved story the follow-ups are skipped and the view shows its load error. They
    // aren't awaited, so load ends before they do.
    if (!state.saved) return
    if (upload) void cover.awaitUpload(upload)
    void author.suggest()
    void cover.findEarlierCover()
  }

  async function refresh(): Promise<void> {
    void cover.findEarlierCover()
    if (await reading.sync({ keepsUnconfirmedSave: true })) void author.suggest()
  }

  async function save(): Promise<void> {
    // Captured before the wait: if the visit ends while saving runs, neither the toast nor the tab
    // switch follows.
    const isCurrent = core.capture()
    if (!(await saving.save()) || !isCurrent()) return
    showToast({ text: '故事信息已保存' })
    const { assetId, storyId } = route
    // Later edits stay on the page; only a first visit with a story id goes on to the
    // conversation.
    if (!isFirstVisit || !storyId) return
    saveStoryInboxConversation({ assetId, storyId, reason: 'first-info-saved' })
    await switchTab(CREATE_TAB)
  }

  /** Whoever came from the preview and has submitted the story is done with that. */
  const isSubmittedAtFirst = (): boolean => isFirstVisit && state.reviewState === 'reviewing'
  const openProgress = () => redirectPage(page, '/pages/create/work-progress', { novelId: route.assetId })

  async function leave(): Promise<void> {
    if (isSubmittedAtFirst()) await openProgress()
    else await goUp(MY_STORIES)
  }
  onBackRequest((origin) => {
    // Only the user's own back request is taken over. True reports it as handled, because
    // openProgress does the navigating.
    if (origin !== 'user' || !isSubmittedAtFirst()) return false
    void openProgress()
    return true
  })

  function addTag(tag: string): void {
    const result = validateTag(state.form.tags, tag)
    if (result.ok) core.edit({ tags: result.tags })
    else showToast({ text: result.message })
  }

  onLoad((query) => {
    const read = (key: string): string => query[key]?.trim() ?? ''
    // Fills the shared route object in place, since the other parts reach the same object through
    // core.
    Object.assign(route, { assetId: read('assetId'), storyId: read('storyId') })
    isFirstVisit = read('first') === '1'
    isAllowed.value = requireConsumerSession(withQuery(ROUTE, query))
  })
  onShow(() => {
    // Has to be worked out before the next line clears the flag. After a change of account in the
    // picker it is false, and the visit starts anew.
    const isBackFromPicker = isPicking && isSameSession()
    isPicking = false
    core.setShown(true)
    if (isBackFromPicker) return
    endVisit()
    if (!isSameSession()) reading.forget()
    // Renewed only after the comparison above. Taken earlier it would match at once, and the story
    // read for the former session would stay.
    isSameSession = captureSessionCurrency()
    if (isAllowed.value) void (state.saved ? refresh() : load())
  })
  onHide(() => {
    core.setShown(false)
    // While a picture is being chosen endVisit is left out, because its picker.cancel would end
    // the choice. Unloading makes no such exception.
    isPicking = picker.state.value?.phase === 'picking'
    if (isPicking) suggestions.abort()
    else endVisit()
  })
  onUnload(() => {
    core.setShown(false)
    endVisit()
  })
  // Drops the story as soon as the session changes, without waiting for the next show.
  onScopeDispose(subscribeSessionChanges(() => void (isSameSession() || reading.forget())))
  watch(
    () => state.reviewState === 'reviewing',
    (isInReview) => isInReview && suggestions.abort(),
  )

  const view = computed<StoryInfoView>(() => {
    const { form, candidate, saved, isLoading } = state
    // A candidate with a url hides the stored cover, and url and source come from the same one of
    // the two.
    const shownCover = candidate.url ? candidate : state.cover
    return {
      ...form,
      authorNameHint: form.authorName ? '' : author.hint.value,
      loading: isLoading,
      loadError: saved || isLoading ? '' : '故事信息暂时不可用',
      coverUrl: shownCover.url ?? '',
      coverSource: shownCover.source ?? '',
      candidateBusy: state.isCoverBusy,
      coverAwaited: state.isCoverAwaited,
      saving: state.isSaving,
      submitting: state.isSubmitting,
      reviewState: state.reviewState,
      reviewReason: state.reviewReason,
      titleSuggestions: suggestions.titles.value,
      titleGenerating: suggestions.isAskingTitles.value,
      introSuggestions: suggestions.intros.value,
      introGenerating: suggestions.isAskingIntros.value,
    }
  })

  return {
    view,
    isAllowed,
    picker,
    points,
    delisted: reading.delisted,
    save,
    leave,
    addTag,
    retry: load,
    submit: saving.submit,
    cover,
    suggestions,
    notify: core.notify,
    edit: core.edit,
    editAuthor(authorName: string): void {
      author.noteTyping()
      core.edit({ authorName })
    },
    // Compares exactly, without the trimming that validateTag does, so the tag has to be passed as
    // it is stored.
    removeTag: (tag: string): void => core.edit({ tags: state.form.tags.filter((other) => other !== tag) }),
  }
}
