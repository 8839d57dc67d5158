import { shallowRef } from 'vue'
import type { FriendEntry } from './hub-record'

export interface FriendsStripState {
  accountKey: string
  items: readonly FriendEntry[]
  loading: boolean
  loaded: boolean
  error: string
}

export const emptyFriendsStrip = (accountKey: string): FriendsStripState => ({
  accountKey,
  items: [],
  loading: false,
  loaded: false,
  error: '',
})

interface FriendsStripOptions {
  readAccountKey(): string
  /** May throw. */
  fetchFriends(): Promise<{ items: readonly FriendEntry[] }>
}

export type FriendsStripStore = ReturnType<typeof createFriendsStripStore>

/** The friends above the messages. A failed read leaves them as they were. */
export function createFriendsStripStore({ readAccountKey, fetchFriends }: FriendsStripOptions) {
  const state = shallowRef(emptyFriendsStrip(readAccountKey()))
  let reading: Promise<void> | undefined

  function change(next: Partial<FriendsStripState>): void {
    state.value = { ...state.value, ...next }
  }

  /** True when somebody else is signed in now, or nobody. */
  function syncSession(): boolean {
    const key = readAccountKey()
    if (key === state.value.accountKey) return false
    reading = undefined
    change(emptyFriendsStrip(key))
    return true
  }

  async function read(): Promise<void> {
    const key = state.value.accountKey
    change({ loading: true, error: '' })
    const answer = await fetchFriends().then(
      ({ items }) => ({ items, loaded: true }),
      () => ({ error: '朋友列表读取失败' }),
    )
    // A key never returns: each session has its own.
    if (readAccountKey() !== key || state.value.accountKey !== key) return
    reading = undefined
    change({ ...answer, loading: false })
  }

  return {
    snapshot: () => state.value,
    syncSession,
    /** They are as they were stored, until the server has told them. */
    begin(items: readonly FriendEntry[]): void {
      if (!state.value.loaded) change({ items, loaded: true })
    },
    leaveOut(blockedId: string): void {
      change({ items: state.value.items.filter(({ userId }) => userId !== blockedId) })
    },
    refresh(): Promise<void> {
      syncSession()
      if (!state.value.accountKey) return Promise.resolve()
      return (reading ??= read())
    },
  }
}
