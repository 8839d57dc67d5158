/*
 * Holds the state and actions of the novel detail page and connects them to the page's life.
 * `onLoad` fills `source` from the query and shows what is already known before `useStoryDetail`
 * asks the server. Later events, such as shares, reads, edits and a change of visitor, lead to
 * quiet reloads, or to a debt that `onShow` pays. A sample page takes its story from local data
 * and skips these loads.
 */
import { computed, onScopeDispose, ref, shallowRef } from 'vue'
import { navigateToLogin } from '@/features/account/session-guard'
import { useVisitor } from '@/features/account/use-visitor'
import { onStoryShareRecorded, recordStoryShare } from '@/features/share/story-share-actions'
import { withQuery } from '@/lib/query'
import { goBackOrSwitchTab, onHide, onLoad, onShow, openPage } from '@/platform/page-host'
import { novelViewQualifiedListeners } from '../content/consumption-qualification'
import { mergeRememberedCover, takeRememberedCover, type KnownCover } from '../detail/detail-prefetch'
import { getHomeFeedStore } from '../home/feed/home-feed-store'
import { useCreatorStory } from './creator-story'
import { sampleNovelDetail } from './sample-novel-detail'
import { useStoryDetail } from './story-detail'

const HOME = '/pages/consume/home'
const NOVEL_DETAIL = '/pages/consume/novel-detail'
const READER = '/pages/consume/novel-read-content'

/** The page of one published story. Call it in the page's setup. */
export function useNovelDetailPage() {
  // Not reactive: `useStoryDetail` reads it anew through its getter at each load, so `onLoad` has
  // to fill it first.
  const source = { releaseId: '', shareToken: '' }
  const isSample = ref(false)
  const focusCommentId = ref('')
  const rememberedCover = shallowRef<KnownCover | null>(null)
  const isShareOpen = ref(false)
  const isShown = ref(false)
  // New counts may exist that the page has not asked for, because it was hidden or another page
  // was opened from it.
  let isRefreshOwed = false

  const detail = useStoryDetail(() => source)
  const { story, phase } = detail
  // Waits for the detail's card rather than the feed's, so no inbox is searched before the server
  // has answered.
  const creatorStory = useCreatorStory(() => story.value.detail?.card ?? null)
  // A comment named in the link opens only once the story is ready; emptying the id closes the
  // comments again.
  const isCommentsOpen = computed(() => focusCommentId.value !== '' && phase.value === 'ready')
  const shownCard = computed(() => mergeRememberedCover(story.value.card, rememberedCover.value))

  onLoad((query) => {
    const read = (key: string): string => query[key]?.trim() ?? ''
    const releaseId = read('releaseId')
    Object.assign(source, { releaseId, shareToken: read('t') })
    focusCommentId.value = read('commentId')
    isSample.value = read('visualSeed') === '1'
    // Taking removes the cover from memory, so a second page of the same story doesn't get it.
    rememberedCover.value = takeRememberedCover(releaseId)
    const known = getHomeFeedStore()
      .getSnapshot()
      .cards.find((card) => card.releaseId === releaseId)
    if (known) detail.showCard(known)
    if (isSample.value) showSample()
    else if (releaseId) void detail.load()
    else detail.change({ availability: 'unavailable', message: '缺少作品标识' })
  })

  function showSample(): void {
    const sample = sampleNovelDetail(source.releaseId)
    const card = sample?.card ?? null
    detail.change({ detail: sample, card, availability: card?.availability ?? 'empty', interactionState: 'guest' })
  }

  const { isKnown } = useVisitor({
    // Before `onLoad` there is no release id and so nothing to reload.
    read: () => void (source.releaseId && !isSample.value && detail.reload()),
    forget() {
      // A sample belongs to no account and stays; the share sheet and the comments close in either
      // case.
      if (!isSample.value) detail.clear()
      isShareOpen.value = false
      focusCommentId.value = ''
    },
  })

  /** More people have read or shared the story. */
  function takeNewCounts(releaseId: string): void {
    // The listeners also hear of other stories, whose counts don't matter here.
    if (releaseId !== source.releaseId || isSample.value) return
    if (isShown.value) detail.refresh()
    else isRefreshOwed = true
  }

  novelViewQualifiedListeners.add(takeNewCounts)
  const stopShares = onStoryShareRecorded(takeNewCounts)
  onScopeDispose(() => {
    // The listener set is shared beyond this page; without this a closed page would go on being
    // called.
    novelViewQualifiedListeners.delete(takeNewCounts)
    stopShares()
  })

  onShow(() => {
    isShown.value = true
    if (isRefreshOwed) detail.refresh()
    isRefreshOwed = false
    // Shares that could not be counted yet are sent now.
    if (source.releaseId && !isSample.value) void recordStoryShare(source.releaseId)
  })
  onHide(() => void (isShown.value = false))

  async function read(): Promise<void> {
    const { releaseId } = story.value.card ?? {}
    if (!releaseId) return
    const visualSeed = isSample.value ? '1' : ''
    const outcome = await openPage(READER, { releaseId, t: source.shareToken, visualSeed })
    // `||=` keeps a debt that already stands, even when the reader could not be opened.
    isRefreshOwed ||= outcome.ok && !isSample.value
  }

  async function edit(): Promise<void> {
    // Empty for everybody but the teller, which makes this the guard against others editing.
    if (!creatorStory.value) return
    const { assetId, storyId } = creatorStory.value
    const outcome = await openPage('/pages/create/story-info-editor', { assetId, storyId })
    isRefreshOwed ||= outcome.ok
  }

  return {
    source,
    isKnown,
    story,
    phase,
    shownCard,
    rememberedCover,
    isSample,
    isShown,
    focusCommentId,
    isShareOpen,
    isCommentsOpen,
    isLoading: detail.isLoading,
    creatorEdition: detail.creatorEdition,
    creatorStory,
    read,
    edit,
    goBack: () => void goBackOrSwitchTab(HOME),
    retry: () => void (isSample.value || detail.load()),
    // A card whose release id is blank, such as " ", leaves the sheet closed.
    share: () => void (isShareOpen.value = Boolean(story.value.card?.releaseId.trim())),
    askForLogin(): void {
      const { releaseId } = source
      // The comment id travels along, so the page can open the same comment after the login.
      const route = withQuery(NOVEL_DETAIL, { releaseId, commentId: focusCommentId.value })
      void navigateToLogin(route, { gate: true })
    },
  }
}
