/*
 * Holds what the friend picker shows: the loaded friends, the search, the selection and the batch
 * being sent. start brings back an unconfirmed share of the same link and loads the first page;
 * send turns the selection into a batch. While a batch is held, search and toggle do nothing and
 * send submits that same batch, so a retry keeps its recipients, text and message ids. A list that
 * was waited for is shown only if the session still holds and no newer request has begun.
 */
import { computed, onScopeDispose, reactive, shallowRef } from 'vue'
import { clampShareText } from '../share-caption'
import { shareConnections } from '../share-connections'
import { showToast } from '@/platform/messages'
import type { NativeShareProps } from '../panel/native-share-types'
import type { ShareSession } from '../panel/use-share-session'
import type { QuickFriend } from '../quick-friend'
import { createDirectShareBatch, isSettled, type DirectShareBatch, type ShareRecipient } from './direct-share-batch'
import { friendPages, type FriendPage, type ShareFriend } from './friend-pages'
import { unconfirmedShares } from './unconfirmed-shares'

export interface ShareFriendsEvents {
  quickFriend(userId: string): void
  directMessage(): void
  close(): void
}

const SEARCH_DELAY_MS = 200
const QUICK_FRIENDS = 5

/**
 * A function, so that each reset gets new arrays and not ones already changed.
 */
function emptyState() {
  return {
    isPickerOpen: false,
    friends: [] as ShareFriend[],
    page: 0,
    hasMore: false,
    isReady: false,
    recent: [] as ShareFriend[],
    isQuickReady: false,
    isLoading: false,
    message: '',
    query: '',
    selection: [] as string[],
    isSending: false,
    sentIds: [] as string[],
  }
}

const sentIdsOf = ({ entries }: DirectShareBatch): string[] =>
  entries.filter(({ phase }) => phase === 'sent').map(({ userId }) => userId)

/** The friends to whom the panel sends the link, and what has become of the last sending. */
export function useShareFriends(props: NativeShareProps, session: ShareSession, events: ShareFriendsEvents) {
  const state = reactive(emptyState())
  const batch = shallowRef<DirectShareBatch>()
  // Names of chosen friends by id. The selection holds only ids, and a search empties the list in
  // which their names stood.
  const known = new Map<string, ShareRecipient>()
  let actionId = ''
  /** Only the newest request may show its page. */
  let request = 0
  let searchTimer: ReturnType<typeof setTimeout> | undefined

  const isOffered = computed(
    () => session.target.value !== null && Boolean(shareConnections.fetchFriends && shareConnections.directMessages),
  )
  // An empty list from the props counts as none, and the first five of the recent friends take its
  // place.
  const quickFriends = computed<readonly QuickFriend[]>(() => {
    if (props.quickFriends?.length) return props.quickFriends
    return state.recent.slice(0, QUICK_FRIENDS).map(({ userId, name, avatarUrl }) => {
      return { userId, displayName: name, avatarUrl }
    })
  })

  // Raising the request number makes lists still under way arrive in vain. Only the panel lets go
  // of the batch: an unconfirmed share stays in unconfirmedShares, where start can find it.
  function reset(): void {
    request += 1
    clearTimeout(searchTimer)
    Object.assign(state, emptyState())
    batch.value = undefined
    known.clear()
    actionId = ''
  }

  /** A sending that may not have reached everybody comes back, as it was. */
  function start(): void {
    const link = session.plainLink.value
    const left = link ? unconfirmedShares.find(session.readScope(), link) : undefined
    if (left) {
      batch.value = left.batch
      actionId = left.batch.storyShareActionId
      session.state.caption = left.caption
      // The restored recipients needn't be on the first page, so their names are taken from the
      // share.
      for (const recipient of left.recipients) known.set(recipient.userId, recipient)
      state.selection = left.recipients.map(({ userId }) => userId)
      state.isPickerOpen = true
      state.sentIds = sentIdsOf(left.batch)
    }
    if (session.target.value) void load()
    // Loading begins with a clean message.
    if (left) state.message = '上次分享待核对，请继续原操作'
  }

  function apply({ items, page, hasMore }: FriendPage, isMore: boolean): void {
    // Keyed by id, so a friend on two pages shows once: [a, b] and then [b, c] give a, b, c, with
    // the newer data for b. Without isMore the old list is dropped.
    const merged = new Map((isMore ? state.friends : []).map((friend) => [friend.userId, friend]))
    for (const friend of items) merged.set(friend.userId, friend)
    Object.assign(state, { isReady: true, friends: [...merged.values()], page, hasMore })
    // Only the first page without a search feeds the quick friends, so that typing doesn't change
    // them.
    if (!isMore && !state.query.trim()) Object.assign(state, { recent: [...merged.values()], isQuickReady: true })
  }

  async function load(isMore = false): Promise<void> {
    const isSession = session.capture()
    const { fetchFriends } = shareConnections
    if (!isSession() || !fetchFriends) return
    const current = ++request
    const isCurrent = (): boolean => isSession() && current === request
    const scope = session.readScope()
    const wanted = { query: state.query, page: isMore ? state.page + 1 : 1 }
    const kept = friendPages.find(scope, wanted)
    if (kept) apply(kept.page, isMore)
    // A stale page is shown at once and renewed without a loading sign.
    state.isLoading = !kept
    if (kept?.isFresh) return
    state.message = ''
    try {
      const page = await friendPages.load(scope, wanted, fetchFriends)
      if (isCurrent()) apply(page, isMore)
    } catch {
      // With a kept page on show the failure stays silent.
      if (isCurrent() && !kept) state.message = '好友列表暂不可用，请重试'
    }
    // An outdated request leaves this alone, as the sign belongs to the newer one by now.
    if (isCurrent()) state.isLoading = false
  }

  function search(query: string): void {
    if (batch.value) return
    clearTimeout(searchTimer)
    // Counts already now and not only when the delayed load begins. Otherwise an answer to the
    // previous text could fill the list during the delay.
    request += 1
    Object.assign(state, { query, friends: [], hasMore: false, isReady: false, message: '', isLoading: true })
    // A kept page, even a stale one, needs no delay. Other searches wait until nothing was typed
    // for 200 ms.
    if (friendPages.find(session.readScope(), { query, page: 1 })) void load()
    else searchTimer = setTimeout(() => void load(), SEARCH_DELAY_MS)
  }

  function openPicker(userId?: string): void {
    if (!session.checkSignedIn()) return void (state.isPickerOpen = false)
    // The batch has its recipients already, so the picker opens with them, and a userId given here
    // is ignored.
    if (batch.value) {
      Object.assign(state, { isPickerOpen: true, message: '请先核对上次分享，接收人和内容保持原样' })
      return
    }
    const target = session.target.value
    if (!target) return void (state.message = '此邀请请通过专用邀请入口、微信或复制链接分享')
    // Only a release that is also the panel's own gets an action id here. toggle replaces it when
    // the selection changes, so an id stands for one choice of recipients.
    const isRelease = target.kind === 'release' && target.id === props.releaseId
    actionId = isRelease ? session.createActionId() : ''
    if (userId === undefined) {
      events.directMessage()
    } else {
      const friend = quickFriends.value.find((one) => one.userId === userId)
      // A quick friend may come from the props and be missing in the loaded list, so the name is
      // noted here.
      if (friend) known.set(userId, { userId, name: friend.displayName })
      state.selection = [userId]
      events.quickFriend(userId)
    }
    state.isPickerOpen = true
  }

  function toggle(userId: string): void {
    if (batch.value) return
    const friend = state.friends.find((one) => one.userId === userId)
    if (friend) known.set(userId, friend)
    // A shorter list means that the friend was chosen and is now taken out; otherwise the friend
    // goes to the end. Toggling a in [a, b] gives [b], and again [b, a].
    const others = state.selection.filter((one) => one !== userId)
    state.selection = others.length < state.selection.length ? others : [...others, userId]
    if (actionId) actionId = session.createActionId()
  }

  /** True: the picker was open, and is closed now. */
  function closePicker(): boolean {
    if (!state.isPickerOpen) return false
    state.isPickerOpen = false
    // The search ends with the picker, so the full list is loaded for the next opening. The
    // selection stays.
    if (state.query) {
      clearTimeout(searchTimer)
      Object.assign(state, { query: '', message: '', isReady: false })
      void load()
    }
    return true
  }

  function createBatch(scope: string, link: string): DirectShareBatch | undefined {
    const { directMessages } = shareConnections
    if (!directMessages) return undefined
    const recipients = state.selection.map((userId) => {
      const name = known.get(userId)?.name ?? quickFriends.value.find((one) => one.userId === userId)?.displayName
      return { userId, name: name ?? '好友' }
    })
    const { title } = session.payload.value
    const text = `${clampShareText(title)}\n${link}`.trim()
    // Only the scope counts, so a sending goes on after reset or after the panel is gone, and
    // stops when the scope has changed.
    const isCurrent = (): boolean => session.readScope() === scope
    const created = createDirectShareBatch(recipients, text, actionId, { ...directMessages, isCurrent })
    const share = { batch: created, recipients, caption: title }
    // Kept before anything is sent, so that a panel closed meanwhile can find it again. When the
    // store is full, nothing is sent at all.
    if (unconfirmedShares.keep(scope, session.plainLink.value, share)) return created
    state.message = '请先核对此前未确认的分享'
    return undefined
  }

  async function send(): Promise<void> {
    const target = session.target.value
    const isBusy = state.isSending || session.state.isLoadingPublicId
    if (!session.checkSignedIn() || isBusy || !target || state.selection.length === 0) return
    const isCurrent = session.capture()
    const scope = session.readScope()
    const link = session.plainLink.value
    // An unfinished batch is taken up again without reading the selection. A new one is made only
    // when none is held.
    const sending = (batch.value ??= createBatch(scope, target.url))
    if (!sending) return
    Object.assign(state, { isSending: true, message: '' })
    const record = session.createRecorder()
    await sending.submit((id, messageId) => record({ actionId: id, channel: 'direct_message', messageId }))
    // After a reset the outcome belongs to no open picker. The share isn't removed then, so start
    // can bring it back for this link.
    if (!isCurrent() || batch.value !== sending) return
    state.isSending = false
    if (showResults(sending)) unconfirmedShares.remove(scope, link)
  }

  /** Gives whether nothing is left to be confirmed: the next sending is a new one. */
  function showResults(sending: DirectShareBatch): boolean {
    const { entries } = sending
    state.sentIds = sentIdsOf(sending)
    const sent = state.sentIds
    const rejected = entries.filter(({ phase }) => phase === 'rejected')
    // Open are those whom another submit would try again. Of five friends with two sent, one
    // rejected, one unknown and one unclear, one is open and one unclear, and the message counts 2
    // sent, 1 not sent and 2 unconfirmed.
    const open = entries.filter((entry) => !isSettled(entry)).length
    const unclear = entries.length - sent.length - rejected.length - open
    if (open > 0) {
      const refusals = rejected.length > 0 ? `，${rejected.length}项未发送` : ''
      state.message = `已发送${sent.length}项${refusals}，${open + unclear}项结果未确认，可重试未确认项`
      return false
    }
    // Nobody is left to retry, so letting go of the batch makes search and selection work again.
    batch.value = undefined
    if (sent.length === entries.length) {
      showToast({ text: `已发送给${entries.length}位好友` })
      state.isPickerOpen = false
      events.close()
      return true
    }
    // Only the first refusal gives its reason, whatever the others say.
    const reason = rejected[0]?.message || '请求被拒绝'
    const refusals = rejected.length > 0 ? `，${rejected.length}项未发送：${reason}` : ''
    const doubts = unclear > 0 ? `，${unclear}项结果未确认，可在消息中核对` : ''
    // Only the refused stay chosen for a new batch. The unclear are left out, since a new batch
    // would give them a new message id and they might get the text twice.
    state.selection = rejected.map(({ userId }) => userId)
    state.message = `已发送${sent.length}项${refusals}${doubts}，可调整接收人`
    return true
  }

  /** Nobody else may see these friends. */
  function leaveAccount(): void {
    friendPages.invalidate()
    request += 1
    reset()
  }

  // Neither a waiting search nor a late list may touch the state any more. A sending under way
  // isn't stopped by this.
  onScopeDispose(() => {
    request += 1
    clearTimeout(searchTimer)
  })

  return {
    state,
    batch,
    quickFriends,
    isOffered,
    reset,
    start,
    leaveAccount,
    load,
    search,
    openPicker,
    toggle,
    closePicker,
    send,
  }
}
