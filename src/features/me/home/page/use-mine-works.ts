/*
 * Connects the open page with the resource cache of the account that is signed in. `sync` swaps
 * the cache when the account changes, `visit` applies the tab and tells the cache that it is on
 * show, and hiding or closing the page tells it the opposite. The cache changes in place, so its
 * ref is triggered by hand to make the computed values follow. Without a cache, the tab is kept in
 * `guestTab` and the view falls back to an unknown profile and lists that are loading.
 */
import { computed, onScopeDispose, readonly, shallowRef, triggerRef } from 'vue'
import type { ConsumerProfile } from '@/features/account/consumer-profile'
import { subscribeSessionChanges } from '@/features/account/session-currency'
import { hasConsumerSession } from '@/features/account/session-guard'
import type { MineResourceCache } from '@/features/create/works/mine/mine-resource-cache'
import {
  MINE_RESOURCE_KINDS,
  worksIn,
  WORKS_TABS,
  type MineResourceKind,
  type WorksTab,
} from '@/features/create/works/mine/mine-resource-kinds'
import {
  getMineResources,
  isUnmeteredFastNetwork,
  mineResourceAccountKey,
} from '@/features/create/works/mine/mine-resources'
import { onHide, onLoad, onShow } from '@/platform/page-host'
import { listPropsOf } from '../mine-home-props'

/** Stands for somebody's profile until it has been read. */
const UNKNOWN_PROFILE: ConsumerProfile = {
  userId: '',
  publicUserId: '',
  maskedPhone: '',
  phoneE164: '',
  bio: '',
  gender: '',
  birthday: '',
  region: '',
  regionCodes: [],
  education: [],
  tags: [],
  isCreator: false,
  defaultNickname: '创作者',
  defaultAvatarInitial: '创',
  stats: { followingCount: 0, followerCount: 0, likeCount: 0, releaseCount: 0 },
}

/** The tab that an address asks for: "?tab=promos". */
function askedTabOf({ tab, worksTab }: Readonly<Record<string, string | undefined>>): WorksTab | undefined {
  // `tab` goes before `worksTab`. A name that isn't among the known tabs gives undefined, as if
  // the address had asked for nothing.
  return WORKS_TABS.find((known) => known === (tab ?? worksTab))
}

/**
 * Keeps the earlier object when the new one has the same content, compared as JSON. Thus a report
 * from the cache that changes neither paging nor pending states hands the screen the same objects
 * as before.
 */
const sameOr = <Value>(previous: Value | undefined, next: Value): Value =>
  previous !== undefined && JSON.stringify(previous) === JSON.stringify(next) ? previous : next

export type MineWorks = ReturnType<typeof useMineWorks>

/** Profile and works of the signed-in person, as long as the page is open. The account's own cache reads and keeps them. */
export function useMineWorks() {
  const cache = shallowRef<MineResourceCache | null>(null)
  const accountKey = shallowRef('')
  const isSignedIn = shallowRef(hasConsumerSession())
  const isVisible = shallowRef(false)
  const savedScrollTop = shallowRef(0)
  const guestTab = shallowRef<WorksTab>('novels')
  /** It waits for the session, which is only known some time after the app's start. */
  let askedTab: WorksTab | undefined
  // Ends the subscription to the present cache. It is replaced whenever the cache or the account
  // changes.
  let stopHearing: (() => void) | undefined

  function sync(): void {
    const [next, key] = [getMineResources(), mineResourceAccountKey()]
    isSignedIn.value = hasConsumerSession()
    // A session change that leaves both account and cache as they were ends here, so it neither
    // subscribes twice nor resets the saved scroll position. `isSignedIn` has been updated by
    // then.
    if (next === cache.value && key === accountKey.value) return
    stopHearing?.()
    // A shallow ref notices only a new object, not a change inside the cache, so each report
    // triggers it.
    stopHearing = next?.subscribe(() => triggerRef(cache))
    cache.value = next
    accountKey.value = key
    savedScrollTop.value = next?.scrollTop ?? 0
    // If the account changes while the page is open, no `onShow` will follow, so the new cache is
    // visited at once.
    if (isVisible.value) visit()
  }

  function visit(): void {
    // The tab from the address goes first, then the account's last tab, then the guest's.
    const tab = askedTab ?? cache.value?.tab ?? guestTab.value
    // The asked tab is given up only once a cache has received it. With "?tab=promos" and no
    // session yet, `guestTab` becomes `promos` and the wish stays; when the cache arrives, the
    // wish still beats the tab that the cache remembers.
    if (cache.value) askedTab = undefined
    select(tab)
    cache.value?.show()
    triggerRef(cache)
  }

  function select(tab: WorksTab): void {
    guestTab.value = tab
    cache.value?.select(tab)
    // A premiere has the title and the cover of its video.
    if (tab === 'premieres') void cache.value?.ensure('dramas')
  }

  function keepScrollTop(offset: number): void {
    // `savedScrollTop` is left alone on purpose. It is part of `view`, which would otherwise be
    // computed anew with every movement.
    if (cache.value) cache.value.scrollTop = offset
  }

  onLoad((query) => {
    askedTab = askedTabOf(query)
    if (!askedTab) return
    // The remembered offset belongs to the list that was open last, so another tab starts at the
    // top.
    if (askedTab !== cache.value?.tab) {
      savedScrollTop.value = 0
      keepScrollTop(0)
    }
    select(askedTab)
  })
  onShow(() => {
    // This comes before `isVisible` is set, so that a change of account found on return doesn't
    // visit the cache here and then again below.
    sync()
    isVisible.value = true
    visit()
  })
  onHide(() => {
    isVisible.value = false
    cache.value?.hide()
  })
  const stopFollowing = subscribeSessionChanges(sync)
  onScopeDispose(() => {
    stopFollowing()
    stopHearing?.()
    cache.value?.hide()
  })
  sync()

  function dataOf<Kind extends MineResourceKind>(kind: Kind) {
    return cache.value?.state(kind).data
  }
  function stateOf(kind: MineResourceKind): 'loading' | 'ready' | 'error' {
    const { loaded, error } = cache.value?.state(kind) ?? {}
    // Having loaded outweighs an error: a list whose later refresh failed stays `ready` and keeps
    // showing what it has. With neither, or without a cache, it counts as loading.
    return loaded ? 'ready' : error ? 'error' : 'loading'
  }

  // The screen is drawn anew for each of these that is another object.
  const paging = computed<{ hasMore: boolean; busy: boolean; failed: boolean }>((previous) =>
    sameOr(previous, { ...(cache.value?.paging ?? { hasMore: false, busy: false, failed: false }) }),
  )
  const retrying = computed<Record<MineResourceKind, boolean>>((previous) => {
    const isPending = (kind: MineResourceKind) => [kind, cache.value?.state(kind).pending ?? false]
    return sameOr(previous, Object.fromEntries(MINE_RESOURCE_KINDS.map(isPending)) as Record<MineResourceKind, boolean>)
  })

  return {
    accountKey: readonly(accountKey),
    isSignedIn: readonly(isSignedIn),
    isVisible: readonly(isVisible),
    worksTab: computed(() => cache.value?.tab ?? guestTab.value),
    /** What the screen shows of it. */
    view: computed(() => ({
      savedScrollTop: savedScrollTop.value,
      profile: dataOf('profile') ?? UNKNOWN_PROFILE,
      profilePending: accountKey.value !== '' && stateOf('profile') === 'loading',
      profileError: stateOf('profile') === 'error' ? '请重试一次。' : null,
      ...listPropsOf((tab) => worksIn(dataOf(tab)), stateOf),
      novelStoryPaging: paging.value,
      retrying: retrying.value,
    })),
    select,
    read: async <Kind extends MineResourceKind>(kind: Kind, isForced = false) => {
      const own = cache.value
      await own?.ensure(kind, isForced)
      // The account may have changed during the wait. Then the result is undefined, so callers
      // never get one account's data under another. The check also holds when there was no cache
      // at the start.
      return own === cache.value ? own?.state(kind) : undefined
    },
    loadMoreStories: () => void cache.value?.loadMore(),
    watchPending: (assetIds: readonly string[]) => cache.value?.visiblePending(assetIds),
    keepScrollTop,
    /** Reads the next tab ahead. */
    settle: () => cache.value?.stable(isUnmeteredFastNetwork),
  }
}
