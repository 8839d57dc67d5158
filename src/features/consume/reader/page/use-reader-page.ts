/*
 * Puts together the page on which a story is read and ties its parts to the page's life. The query
 * of onLoad becomes a source and some wishes, from which story loading fills the story state of a
 * shared core; place, listening, engagement and chapters work on that same core. Showing, hiding
 * and unloading start and stop the reading time and settle the place. A change of visitor reads
 * again or clears what belongs to a person. The returned handlers take in what the text reports
 * about position and rendering.
 */
import { computed, onScopeDispose, ref, shallowRef } from 'vue'
import { useVisitor } from '@/features/account/use-visitor'
import { withQuery } from '@/lib/query'
import { showToast } from '@/platform/messages'
import {
  goBackOr,
  onHide,
  onLoad,
  onShow,
  onUnload,
  openPage,
  redirectPage,
  replacePageQuery,
  switchTab,
  topPage,
  usePage,
  type NavigationOutcome,
} from '@/platform/page-host'
import { useReaderListening } from '../listening/use-reader-listening'
import { WHOLE_STORY } from '../progress/fetch-reading-progress'
import { useReadingProgress } from '../progress/use-reading-progress'
import { chapterNeighbours } from '../reader-chapters'
import type { ReaderPrefs } from '../reader-prefs'
import { clampRatio } from '../reader-ratio'
import { withSessionTheme } from '../reader-session'
import { parseReaderSource, storyIdOf } from '../reader-source'
import { readerStorage, readReaderPrefs, saveReaderPrefs } from '../reader-storage'
import type { ReaderPosition } from '../reader-text-records'
import { createChaptersOnScreen } from './chapters-on-screen'
import { readerSelectChapterListeners } from './chapter-selection'
import { createManuscriptAdoption } from './manuscript-adoption'
import { createManuscriptRead } from './manuscript-read'
import { createReaderCore } from './reader-core'
import { readerExitUrl } from './reader-exit'
import { useReaderBrightness } from './reader-screen-brightness'
import { createReadingPlace } from './reading-place'
import { createReadingTime } from './reading-time'
import { createReleaseEngagement } from './release-engagement'
import { createStoryLoading } from './story-loading'

const HOME = '/pages/consume/home'
const NOVEL_DETAIL = '/pages/consume/novel-detail'

/** The page on which a story is read. Call it in the page's setup. */
export function useReaderPage() {
  const page = usePage()
  const core = createReaderCore()
  const { story } = core
  const prefs = shallowRef<ReaderPrefs>(readReaderPrefs(readerStorage))
  const isSample = ref(false)
  const panels = usePanels()
  const progress = useReadingProgress()
  const place = createReadingPlace(core, progress)
  const readingTime = createReadingTime()
  const manuscriptRead = createManuscriptRead(story)
  const adoption = createManuscriptAdoption()
  const engagement = createReleaseEngagement(core, () => isSample.value)
  const chapters = createChaptersOnScreen({
    core,
    place,
    progress,
    readingTime,
    manuscriptRead,
    resetReader,
    // listening is made further down. The arrow looks it up when called; reading listening.cancel
    // right here would throw, as the constant isn't set yet.
    cancelListening: () => listening.cancel(),
  })
  const screen = useReaderBrightness()
  const loading = createStoryLoading({
    core,
    chapters,
    progress,
    theme: () => prefs.value.theme,
    loadEngagement: engagement.loadWithStory,
  })
  const listening = useReaderListening({
    core,
    chapters,
    chapterKey,
    loginReturnUrl,
    isSample: () => isSample.value,
    endPlacing: loading.endPlacing,
  })
  let isActive = false

  onLoad((query) => {
    panels.directoryOpen.value = query.directory === '1'
    const { visualSeed, source, chapterId } = parseReaderSource(query)
    isSample.value = visualSeed
    story.source = source
    if (visualSeed) return showSample(source ? storyIdOf(source) : '')
    if (!source) return showInvalid()
    manuscriptRead.expect(source, query.notificationManuscriptRead ?? '')
    adoption.expect(source, query)
    loading.showSession(source, {})
    story.emptyReason = '加载中'
    story.openPending = true
    // A missing or empty ratio becomes NaN, not 0, so resumeRatio stays undefined and the
    // bookmark's ratio can count. Without a chapter in the query the ratio is ignored, as it would
    // belong to no known text.
    const ratio = Number(query.readerRatio || Number.NaN)
    const resumeRatio = chapterId && Number.isFinite(ratio) ? clampRatio(ratio) : undefined
    const lastChapterId = query.componentId === WHOLE_STORY ? undefined : query.componentId
    void loading.loadStory({ source, requestedChapterId: chapterId, resumeRatio, lastChapterId }).then(forgetWishes)
  })

  /** The chapter that was asked for is open. From now on a restart goes on where the reader stopped. */
  function forgetWishes(): void {
    // Taking the wishes out leaves the rest of the query: releaseId, chapter and readerRatio
    // become releaseId alone. Until a chapter is open they are still needed for another try, and
    // under another page nothing is replaced.
    const { chapter, componentId, readerRatio, directory, ...query } = page.options
    const hasWishes = [chapter, componentId, readerRatio, directory].some((wish) => wish !== undefined)
    if (hasWishes && story.currentChapterId && topPage() === page) replacePageQuery(query)
  }

  function showSample(novelId: string): void {
    loading.showSession({ kind: 'manuscript', novelId: novelId || 'demo-novel-1' }, { title: 'vorevar' })
    if (story.session) story.session = { ...story.session, chapterTitle: '第 1 章 高考前夜' }
  }

  const showInvalid = (): void => loading.showSession({ kind: 'manuscript', novelId: '' }, { resourceState: 'invalid' })

  function resetReader(): void {
    core.clear()
    manuscriptRead.drop()
    adoption.forget()
    panels.closeAll()
    // This comes last, so that the invalid session is what stands once the rest has been emptied.
    showInvalid()
  }

  useVisitor({
    read() {
      if (isSample.value) return
      // Without a readable text the story is asked for again, since the answer may differ for this
      // visitor. With one, the text stays and just marks and place are read.
      if (story.session?.resourceState !== 'ready') return loading.retryLoad()
      void engagement.load()
      // From here on the server keeps their place, too.
      if (releaseId.value) void progress.hydrate(releaseId.value)
    },
    forget() {
      listening.cancel()
      engagement.forget()
      // It belongs to the person who opened it.
      if (story.source?.kind === 'manuscript') resetReader()
    },
  })

  onShow(() => {
    isActive = true
    manuscriptRead.shown()
    void adoption.show()
    readingTime.start()
    // A load that ended while another page was on top had to leave the query alone, so this is
    // tried again.
    forgetWishes()
  })
  onHide(() => {
    isActive = false
    adoption.leave()
    readingTime.stop()
    place.settle()
  })
  onUnload(() => {
    // The place is settled before core.end(), because it works on that same core.
    place.settle()
    core.end()
    manuscriptRead.drop()
    adoption.leave()
    readingTime.end()
  })
  // add() hands back the function that takes the listener away, so the listener goes with the
  // setup's scope.
  onScopeDispose(readerSelectChapterListeners.add(selectChapter))

  function selectChapter(chapterId: string): void {
    if (chapterId) void chapters.openChapter(chapterId)
  }

  function updatePrefs(next: ReaderPrefs): void {
    // The choice holds on this page before it is saved, so a failed save doesn't take it back.
    prefs.value = next
    if (story.session) story.session = withSessionTheme(story.session, next.theme)
    if (!saveReaderPrefs(readerStorage, next)) showToast({ text: '设置未能保存，本次仍生效' })
  }

  /** A report that comes late belongs to the chapter before. */
  function follow({ ratio, chapterKey: key }: Pick<ReaderPosition, 'ratio' | 'chapterKey'>): void {
    if (key !== chapterKey()) return
    // While a load is still choosing the place, a report moves just the ratio of the story.
    // Handing it to place.follow would treat it as the reader's own movement.
    if (core.isPlacing() || isSample.value) story.ratio = clampRatio(ratio)
    else place.follow(ratio)
  }
  // Gives s:2 for the second chapter of release s. The key changes with the chapter, which is how
  // follow tells a late report from a present one.
  function chapterKey(): string {
    return `${story.session?.novelId}:${story.session?.chapter}`
  }

  const shareToken = computed(() => (story.source?.kind === 'release' ? (story.source.token ?? '') : ''))
  const releaseId = computed(() => (story.source?.kind === 'release' ? story.source.releaseId : ''))
  const showsDetails = computed(() => {
    const { card } = engagement.marks
    const isReady = story.session?.resourceState === 'ready'
    // A card that hasn't come yet doesn't hide the details, but one of another release does.
    return !isSample.value && releaseId.value !== '' && isReady && (!card || card.releaseId === releaseId.value)
  })

  async function openDetails(): Promise<void> {
    const { source } = story
    if (!panels.directoryOpen.value || !showsDetails.value) return
    // The directory closes before the outcome is known. It opens again after a failure, provided
    // that the page still has the same source when the wait is over.
    panels.directoryOpen.value = false
    const outcome = await openPage(NOVEL_DETAIL, { releaseId: releaseId.value, t: shareToken.value })
    // "cancelled": its reader has left meanwhile.
    if (outcome.ok || outcome.reason === 'cancelled' || story.source !== source) return
    panels.directoryOpen.value = true
    showToast({ text: '暂时无法打开故事详情，请重试' })
  }

  async function leaveReader(): Promise<void> {
    listening.cancel()
    await goBackOr(openStoryOfLink)
  }

  // goBackOr gets this as its fallback. A missing exit address and a failed redirect both end on
  // the home tab.
  async function openStoryOfLink(): Promise<NavigationOutcome> {
    const url = readerExitUrl(story.source, isSample.value)
    const outcome = url ? await redirectPage(page, url) : undefined
    return outcome?.ok ? outcome : switchTab(HOME)
  }

  // The query has the form that onLoad reads, so the page can open the same chapter at the same
  // ratio after the login.
  function loginReturnUrl(ratio: number): string {
    return withQuery('/pages/consume/novel-read-content', {
      releaseId: releaseId.value,
      t: shareToken.value,
      chapter: story.currentChapterId,
      readerRatio: ratio,
    })
  }

  return {
    story,
    prefs,
    isSample,
    panels,
    engagement,
    chapters,
    listening,
    manuscriptRead,
    adoption,
    shareToken,
    releaseId,
    showsDetails,
    beside: computed(() => chapterNeighbours(story.chapters, story.currentChapterId)),
    updatePrefs,
    follow,
    openDetails,
    leaveReader,
    brightness: screen.state,
    setBrightness: screen.set,
    retryLoad(): void {
      loading.retryLoad()
      // What kept the text away may have kept this away, too.
      if (!adoption.candidate.value) void adoption.show()
    },
    notePositionInput: loading.endPlacing,
    // isActive is read when the report comes, so text rendered on a hidden page isn't taken as
    // read.
    noteBodyRendered: (revision: number): void => manuscriptRead.rendered(revision, isActive),
    toggleTheme(): void {
      if (story.session) updatePrefs({ ...prefs.value, theme: prefs.value.theme === 'night' ? 'day' : 'night' })
    },
    share(): void {
      if (releaseId.value) panels.shareVisible.value = true
      else showToast({ text: '发布后才能分享' })
    },
  }
}

/** What lies over the text. */
function usePanels() {
  const directoryOpen = ref(false)
  const settingsOpen = ref(false)
  const chromeOpen = ref(true)
  const shareVisible = ref(false)

  return {
    directoryOpen,
    settingsOpen,
    chromeOpen,
    shareVisible,
    closeAll(): void {
      directoryOpen.value = false
      settingsOpen.value = false
    },
    // Directory and settings shut each other out: toggling one closes the other first.
    toggleDirectory(): void {
      settingsOpen.value = false
      directoryOpen.value = !directoryOpen.value
    },
    toggleSettings(): void {
      directoryOpen.value = false
      settingsOpen.value = !settingsOpen.value
    },
    // With the settings open, a toggle closes just them; the next one changes the chrome.
    toggleChrome(): void {
      if (settingsOpen.value) settingsOpen.value = false
      else chromeOpen.value = !chromeOpen.value
    },
  }
}
