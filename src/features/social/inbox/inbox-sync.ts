import { shallowRef } from 'vue'
import { monotonicNowMs } from '@/platform/clock'
import { showToast } from '@/platform/messages'
import { EMPTY_HUB, mergeInboxHub, type InboxHubSnapshot, type InboxHubUpdate } from './inbox-hub'
import type { ConversationPage } from './inbox-pages'
import type { ConversationSummary, NotificationItem } from './inbox-records'
import { inboxFailure, type InboxResult } from './inbox-result'

export interface InboxSyncState {
  accountKey: string
  authed: boolean
  hub: InboxHubSnapshot
  refreshing: boolean
}

/** Keeps the lists for the next start. Nobody waits for it. */
export interface InboxSnapshotPort {
  writeConversations(items: readonly ConversationSummary[]): void
  dropConversations(): void
  writeNotifications(items: readonly NotificationItem[]): void
  dropNotifications(): void
}

type StoredLists = Pick<InboxHubSnapshot, 'conversations' | 'strangerConversations' | 'notifications'>

interface InboxSyncOptions {
  readAccountKey(): string
  fetchConversations(): Promise<InboxResult<ConversationPage>>
  fetchNotifications(): Promise<InboxResult<{ items: readonly NotificationItem[] }>>
  snapshot?: InboxSnapshotPort
  onChange?(state: InboxSyncState): void
}

const stateFor = (accountKey: string): InboxSyncState => ({
  accountKey,
  authed: accountKey !== '',
  hub: EMPTY_HUB,
  refreshing: false,
})

/** What is read for longer may lack a message of which whoever asks now has just heard. */
const JOIN_MS = 1000

/** Keeps one account's conversations and notifications current. Each list is there as soon as it comes. */
export function createInboxSyncController(options: InboxSyncOptions) {
  const { readAccountKey, snapshot: port, onChange } = options
  const state = shallowRef(stateFor(readAccountKey()))
  let generation = 0
  /** Which reading each list is from. */
  const told = { conversations: 0, notifications: 0 }
  let newest: { beganAtMs: number; done: Promise<void> } | undefined

  function change(next: Partial<InboxSyncState>): void {
    state.value = { ...state.value, ...next }
    onChange?.(state.value)
  }

  /** True when somebody else is signed in now, or nobody. */
  function syncSession(): boolean {
    const key = readAccountKey()
    if (key === state.value.accountKey) return false
    generation += 1
    newest = undefined
    change(stateFor(key))
    return true
  }

  async function read(origin: 'auto' | 'manual'): Promise<void> {
    const own = (generation += 1)
    const key = state.value.accountKey
    const askedAtMs = monotonicNowMs()
    change({ refreshing: true })

    async function take<T>(
      list: keyof typeof told,
      fetching: () => Promise<InboxResult<T>>,
      trouble: string,
      toUpdate: ToUpdate<T>,
    ): Promise<InboxResult<T>> {
      const result = await fetching().catch(() => inboxFailure('unknown', trouble, true))
      if (readAccountKey() !== key) syncSession()
      // An older list counts until a newer one comes. That it couldn't be read says nothing while another one is under way.
      const isNews = result.ok ? own > told[list] : own === generation
      // A key never returns.
      if (!isNews || state.value.accountKey !== key) return result
      if (result.ok) told[list] = own
      const { hub } = state.value
      change({ hub: mergeInboxHub(hub, { generation: Math.max(own, hub.generation), askedAtMs, ...toUpdate(result) }) })
      return result
    }
    const [conversations, notifications] = await Promise.all([
      take('conversations', options.fetchConversations, '会话读取失败，请重试', (conversations) => ({ conversations })),
      take('notifications', options.fetchNotifications, '通知读取失败，请重试', (notifications) => ({ notifications })),
    ])
    if (own !== generation) return newest?.done
    if (port) keep(port, conversations, notifications)
    if (origin === 'manual' && !conversations.ok && !notifications.ok) showToast({ text: '刷新失败，请检查网络' })
    newest = undefined
    change({ refreshing: false })
  }

  return {
    snapshot: () => state.value,
    syncSession,
    /** Lists are as they were stored, until the server has told them. */
    begin({ conversations, strangerConversations, notifications }: StoredLists): void {
      const { hub } = state.value
      change({
        hub: {
          ...hub,
          ...(hub.conversations === EMPTY_HUB.conversations && { conversations, strangerConversations }),
          ...(hub.notifications === EMPTY_HUB.notifications && { notifications }),
          loaded: true,
        },
      })
    },
    /** Somebody was blocked. Nobody waits until the server says so, too. */
    leaveOut(userId: string): void {
      const { hub } = state.value
      const isWithOthers = ({ participantIds }: ConversationSummary): boolean => !participantIds.includes(userId)
      const withoutThem = (all: readonly ConversationSummary[]): readonly ConversationSummary[] =>
        all.every(isWithOthers) ? all : all.filter(isWithOthers)
      const conversations = withoutThem(hub.conversations)
      change({ hub: { ...hub, conversations, strangerConversations: withoutThem(hub.strangerConversations) } })
    },
    /** A call right after another one shares its lists. Whoever waits for older ones gets the newest. */
    refresh(origin: 'auto' | 'manual' = 'auto'): Promise<void> {
      syncSession()
      if (!state.value.authed) return Promise.resolve()
      const now = monotonicNowMs()
      if (!newest || now - newest.beganAtMs > JOIN_MS) newest = { beganAtMs: now, done: read(origin) }
      return newest.done
    },
  }
}

type ToUpdate<T> = (result: InboxResult<T>) => Pick<InboxHubUpdate, 'conversations' | 'notifications'>

function keep(
  port: InboxSnapshotPort,
  conversations: InboxResult<ConversationPage>,
  notifications: InboxResult<{ items: readonly NotificationItem[] }>,
): void {
  if (conversations.ok) {
    const all = [...conversations.data.items, ...conversations.data.strangerItems]
    if (all.length > 0) port.writeConversations(all)
    else port.dropConversations()
  }
  if (notifications.ok) {
    if (notifications.data.items.length > 0) port.writeNotifications(notifications.data.items)
    else port.dropNotifications()
  }
}
