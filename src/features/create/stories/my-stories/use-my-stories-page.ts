import { computed, onScopeDispose, readonly, shallowRef, watch } from 'vue'
import { captureSessionCurrency } from '@/features/account/session-currency'
import { requireConsumerSession } from '@/features/account/session-guard'
import { useStoryAdoption } from '@/features/consume/reader/adoption/use-story-adoption'
import { subscribePointsArrived } from '@/features/wallet/points-arrived'
import { withQuery } from '@/lib/query'
import { showToast } from '@/platform/messages'
import { onHide, onShow, onUnload, openPage, usePage } from '@/platform/page-host'
import { isGeneration, isStory } from '../inbox/inbox-items'
import type { InboxGeneration } from '../inbox/story-inbox-records'
import { getStoryInboxStore } from '../inbox/story-inbox-store'
import { goOnInChat } from './card-ways'
import { useFollowedProgress } from './followed-progress'
import { useGrowingList } from './growing-list'
import { createTaskResume } from './task-resume'
import { useNewVersions } from './use-new-versions'
import { useStoryCovers } from './use-story-covers'

const UNREADABLE = '故事暂时无法读取'

export type MyStoriesTab = 'stories' | 'promos'

/** The page with all stories of the signed-in person, from the first plan to the published work. Call it in the page's setup. */
export function useMyStoriesPage() {
  const page = usePage()
  const store = getStoryInboxStore()
  const inbox = shallowRef(store.getState())
  const list = useGrowingList(store, () => inbox.value.snapshot)
  const { items } = list
  const { covers, coverOf } = useStoryCovers(
    () => items.value.filter(isStory),
    () => phase.value === 'loading',
  )
  const newVersions = useNewVersions(() => items.value.filter(isStory))
  const progress = useFollowedProgress(() => items.value.filter(isGeneration))
  const isSignedIn = shallowRef(false)
  const tab = shallowRef<MyStoriesTab>('stories')
  /** Somebody who is signed in looks at the page. */
  const isActive = shallowRef(false)
  /** They look at the stories. */
  let isShown = false
  let visits = 0
  let isResumeDue = false
  let isResuming = false

  function captureVisit(): () => boolean {
    const own = visits
    const isSameSession = captureSessionCurrency()
    return () => own === visits && isSameSession()
  }

  const resume = createTaskResume({ store, captureVisit, paidId: page.options.continuationId })
  const adoption = useStoryAdoption({
    confirm: (assetId, expectedDraftSequence) => store.confirm({ assetId, expectedDraftSequence }),
    captureValidity: captureVisit,
    notify: (text) => void showToast({ text }),
    navigate: (url) => void openPage(url),
  })

  function startVisit(): void {
    visits += 1
    isResumeDue = true
    read()
  }

  /** A list that is there already stays as long as it has grown. */
  const read = (): void => void store.refresh({ preserveHistory: inbox.value.snapshot !== null })

  /** Work that waits for points is tried once in each visit, as soon as the list is up to date, and when points arrive. */
  async function resumePaid(): Promise<void> {
    if (!isShown || !isResumeDue || isResuming || !inbox.value.isFresh) return
    isResumeDue = false
    isResuming = true
    await resume.resumePaid().finally(() => (isResuming = false))
    await resumePaid()
  }

  function openStories(): void {
    if (isShown || !isActive.value) return
    // Videos show the covers of their stories.
    if (tab.value !== 'stories') return void (inbox.value.snapshot || store.refresh())
    isShown = true
    store.startObserving()
    startVisit()
  }

  function endVisit(): void {
    if (!isShown) return
    isShown = false
    visits += 1
    store.stopObserving()
    progress.close()
    adoption.reset()
  }

  onShow(() => {
    isSignedIn.value = requireConsumerSession(withQuery('/pages/create/my-stories', page.options))
    store.syncSession()
    isActive.value = isSignedIn.value
    if (isSignedIn.value) openStories()
    else endVisit()
  })
  function leave(): void {
    isActive.value = false
    endVisit()
  }
  onHide(leave)
  onUnload(leave)
  onScopeDispose(store.subscribe((state) => (inbox.value = state)))

  watch(
    () => `${inbox.value.accountId}:${inbox.value.sessionGeneration}`,
    () => {
      resume.forget()
      progress.close()
      adoption.reset()
      if (isShown) startVisit()
    },
  )
  watch(inbox, () => void resumePaid())
  onScopeDispose(
    subscribePointsArrived(() => {
      isResumeDue = true
      void resumePaid()
    }),
  )
  // What is on the screen has been seen. The list may have come from the phone's memory: then it is still to be seen.
  watch(inbox, ({ unread }) => void (unread && isShown && store.acknowledge()), { flush: 'post' })

  const phase = computed(() => {
    const { status } = inbox.value
    if (status === 'ready') return 'ready'
    return status === 'idle' || status === 'loading' ? 'loading' : 'failed'
  })
  /** Keeps its words while the list is asked for again. */
  const failure = computed<string>((before) => {
    if (phase.value !== 'failed') return ''
    return inbox.value.error?.message || before || UNREADABLE
  })

  return {
    isSignedIn,
    isActive: readonly(isActive),
    tab: readonly(tab),
    phase,
    failure,
    retry: read,
    items,
    covers,
    coverOf,
    newVersions,
    more: list.more,
    loadMore: list.loadMore,
    progress,
    resume,
    adoption,
    setTab(next: MyStoriesTab): void {
      if (next === tab.value) return
      endVisit()
      tab.value = next
      openStories()
    },
    openTask(task: InboxGeneration): void {
      if (task.state === 'failed') goOnInChat(task)
      else progress.open(task)
    },
  }
}
