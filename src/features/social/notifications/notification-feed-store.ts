import { computed, shallowRef } from 'vue'
import { chineseTextOr } from '@/lib/chinese-text'
import { readCountedLists } from '../inbox/inbox-badge'
import type { NotificationItem } from '../inbox/inbox-records'
import { inboxFailure } from '../inbox/inbox-result'
import { knownReads } from '../inbox/known-reads'
import { fetchAllNotifications } from '../inbox/notification-feed'
import { notificationAccountKey } from '../inbox/read-confirmations'

interface NotificationFeedState {
  accountKey: string
  items: readonly NotificationItem[]
  /** Why the last refresh has failed. */
  status: string
  refreshing: boolean
  /** The items are what the server has told, if only some time ago. */
  loaded: boolean
}

const LOADING_FAILED = '通知加载失败，请重试'

/** Begins with what the messages tab has counted, so that nobody waits. */
function firstState(accountKey: string): NotificationFeedState {
  const known = readCountedLists()?.notifications
  return { accountKey, items: known ?? [], status: '', refreshing: false, loaded: known !== undefined }
}

/** The signed-in person's notifications, for the pages that show them. */
export function createNotificationFeedStore({
  readAccountKey = notificationAccountKey,
  fetchSnapshot = fetchAllNotifications,
}: {
  readAccountKey?: () => string
  fetchSnapshot?: () => ReturnType<typeof fetchAllNotifications>
} = {}) {
  const state = shallowRef(firstState(readAccountKey()))
  let inFlight: Promise<void> | undefined

  const snapshot = computed<NotificationFeedState>(() => {
    void knownReads.revision.value
    return { ...state.value, items: state.value.items.map(knownReads.readNotification) }
  })

  /** True when somebody else is signed in now, or nobody. Their notifications are gone then. */
  function syncSession(): boolean {
    const accountKey = readAccountKey()
    if (accountKey === state.value.accountKey) return false
    inFlight = undefined
    state.value = firstState(accountKey)
    return true
  }

  async function read(): Promise<void> {
    const { accountKey } = state.value
    state.value = { ...state.value, refreshing: true }
    const result = await fetchSnapshot().catch(() => inboxFailure('unknown', LOADING_FAILED, true))
    if (syncSession() || state.value.accountKey !== accountKey) return
    inFlight = undefined
    state.value = result.ok
      ? { accountKey, items: result.data.items, status: '', refreshing: false, loaded: true }
      : { ...state.value, refreshing: false, status: chineseTextOr(result.message, LOADING_FAILED) }
  }

  return {
    snapshot,
    syncSession,
    /** A call while they are read waits for those. */
    refresh(): Promise<void> {
      syncSession()
      return state.value.accountKey ? (inFlight ??= read()) : Promise.resolve()
    },
  }
}
