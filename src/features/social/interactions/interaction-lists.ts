/*
 * Keeps the feed and the followers as two paged lists and shows them with what is known of read
 * rows laid over them. `select` loads a tab when it needs it, and `ask` passes on what a person
 * wanted. Both lists belong to the current account key: a new key drops the load times, syncs the
 * lists and then tells the caller. A `forbidden` answer marks the key as refused, which leaves the
 * lists without an owner and makes `isSignedOut` true.
 */
import { computed, onScopeDispose, ref, shallowRef } from 'vue'
import { subscribeSessionChanges } from '@/features/account/session-currency'
import { listEndOf } from '@/components/list/list-end'
import { createListGroup } from '@/components/list/list-group'
import { createPagedList } from '@/components/list/paged-list'
import { onPersonBlocked } from '@/features/support/blocked-people'
import { chineseTextOr } from '@/lib/chinese-text'
import { ageMs } from '@/platform/clock'
import { usePage } from '@/platform/page-host'
import type { InboxFailure } from '../inbox/inbox-result'
import { knownReads } from '../inbox/known-reads'
import { inboxAccountKey } from '../inbox/read-confirmations'
import { isVisualSeedEnabled } from '../visual-seed'
import { fetchInteractionNotifications } from './interaction-api'
import type { InteractionPage, InteractionTab } from './interaction-records'

const FRESH_MS = 60_000

/** Both lists, as the signed-in person may see them. `sessionChanged` hears of another sign-in. */
export function useInteractionLists(sessionChanged: () => void) {
  /** Those who build the page see it empty, and nobody is asked. */
  const isSample = isVisualSeedEnabled(usePage().options)
  const tab = ref<InteractionTab>('feed')
  // The key that was last acted upon. The session listener compares it with the current one to
  // tell a new account from other session changes.
  const accountKey = shallowRef(inboxAccountKey())
  /** The server doesn't answer them any more, until they sign in anew. */
  const refusedKey = ref('')
  /** Somebody wanted the last load, so they hear when it fails. */
  const isAsked = ref(false)
  // Only a successful read sets a time, so after a failure a tab isn't taken for fresh.
  const loadedAtMs = new Map<InteractionTab, number>()

  const lists = createListGroup((ofTab: InteractionTab) =>
    createPagedList<InteractionPage, InboxFailure>({
      async read({ cursor, signal }) {
        const result = await fetchInteractionNotifications({ tab: ofTab, beforeCursor: cursor, signal })
        if (result.ok) loadedAtMs.set(ofTab, Date.now())
        return result
      },
      keyOf: ({ notificationId }) => notificationId,
      // An empty owner stands for nobody: a sample page, or a key the server has refused.
      owner: () => (isSample || refusedKey.value === inboxAccountKey() ? '' : inboxAccountKey()),
      judge({ kind }) {
        if (kind !== 'forbidden') return undefined
        refusedKey.value = inboxAccountKey()
        return 'clear'
      },
    }),
  )
  const [feed, followers] = [lists.of('feed'), lists.of('followers')]
  const current = () => (tab.value === 'feed' ? feed : followers)

  function view(list: typeof feed) {
    // Read only to make the computed `pages` depend on it, so that rows change when a notification
    // becomes known as read.
    void knownReads.revision.value
    const { items, page, running, failed } = list.state.value
    // A failed load of more rows is told in any case. A failed first load or refresh is told if
    // somebody asked for it or there is no page to show; otherwise the old rows stay without a
    // word.
    const isTold = failed && (failed.load === 'more' || isAsked.value || page === null)
    return {
      items: items.map((item) => knownReads.readNotification(item)),
      loading: running === 'first',
      more: listEndOf(list.state.value),
      error: isTold ? chineseTextOr(failed.why.message, '消息暂时无法加载，请重试') : '',
    }
  }

  const stopListening = subscribeSessionChanges(() => {
    if (inboxAccountKey() === accountKey.value) return
    accountKey.value = inboxAccountKey()
    loadedAtMs.clear()
    // The old times are gone by now, and `sessionChanged` comes last because it may select a tab
    // at once, which must already work for the new account.
    lists.sync()
    sessionChanged()
  })
  const stopFollowingBlocks = onPersonBlocked(({ userId }) => {
    // The feed keeps its rows; only the news of followers is taken out.
    if (userId) followers.edit((items) => items.filter(({ actor }) => actor?.userId !== userId))
  })
  onScopeDispose(() => {
    stopFollowingBlocks()
    stopListening()
    lists.stop()
  })

  function select(next: InteractionTab): void {
    tab.value = next
    isAsked.value = false
    const loadedAt = loadedAtMs.get(next)
    // A tab loaded 59 seconds ago is kept, one loaded 60 seconds ago is expired first, so that
    // `ensure` reads it again. A tab that never loaded has no time and goes straight to `ensure`.
    if (loadedAt !== undefined && ageMs(loadedAt) >= FRESH_MS) current().expire()
    void current().ensure()
  }

  function ask(act: 'refresh' | 'retry' | 'loadMore'): void {
    isAsked.value = true
    void current()[act]()
  }

  return {
    tab,
    select,
    ask,
    stop: lists.stop,
    pages: computed(() => ({ feed: view(feed), followers: view(followers) })),
    isSignedOut: computed(() => !isSample && (!accountKey.value || accountKey.value === refusedKey.value)),
  }
}

export type InteractionPages = ReturnType<typeof useInteractionLists>['pages']['value']
