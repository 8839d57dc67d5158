/*
 * Opens a story from its notification and sends the read mark only when the reader calls back.
 * Opening leaves a callback in the shared pendingManuscriptReads map and passes its id in the
 * page's parameters; running it sends the mark and, if the outcome is unknown, asks the feed. The
 * owner must report when its page is shown or hidden, since that ends an opening and decides when
 * a toast may appear.
 */
import { pendingManuscriptReads } from '@/features/consume/reader/page/manuscript-read'
import { whileSame } from '@/lib/while-same'
import { showToast } from '@/platform/messages'
import { createUuid } from '@/platform/random'
import { fetchNotifications, markNotificationRead } from '../inbox/inbox-api'
import type { NotificationItem } from '../inbox/inbox-records'
import { fetchAllNotifications } from '../inbox/notification-feed'
import { notificationAccountKey, notificationReadBus } from '../inbox/read-confirmations'
import type { NotificationTarget } from './notification-intents'
import { openAllowListedNotificationRoute } from './notification-navigation'

/** The reader takes the confirmation by this name. */
const MANUSCRIPT_READ_QUERY_KEY = 'notificationManuscriptRead'

const UNREAD = '已读状态未保存，可再次打开文稿重试'
const UNKNOWN = '已读状态待确认，请稍后再打开文稿'

/** Opens finished stories from their notifications. Those count as read once the reader has shown the text. */
export function createManuscriptNotificationOpener() {
  let isShown = true
  let isDisposed = false
  let opening: { readId: string } | undefined
  let waitingToast: (() => void) | undefined
  const confirming = new Set<string>()
  /** Nobody knows whether the server has heard that these were read. */
  const unsettled = new Set<string>()

  // Taken before the first await and asked again afterwards, so that a late answer shows no toast
  // to another account or after dispose.
  const captureAccount = () => whileSame(notificationAccountKey, () => !isDisposed)

  function cancel(): void {
    if (opening) pendingManuscriptReads.delete(opening.readId)
    opening = undefined
  }

  /** Not while the reader covers the page. */
  function tell(text: string, isCurrent: () => boolean): void {
    // One text waits at a time, and a later one replaces it. The account is checked when the toast
    // is due, not when it is stored.
    waitingToast = () => {
      waitingToast = undefined
      if (isCurrent()) showToast({ text })
    }
    if (isShown) waitingToast()
  }

  async function lookUp(notificationId: string): Promise<'read' | 'unread' | 'unknown'> {
    const accountKey = notificationAccountKey()
    const feed = await fetchAllNotifications()
    const isAsked = (item: NotificationItem): boolean => item.notificationId === notificationId
    const listed = feed.ok ? feed.data.items.find(isAsked) : undefined
    // The list may know only how an old one was once.
    const page = listed && (await fetchNotifications({ afterCursor: listed.cursor - 1, limit: 1 }))
    // Null means listed as unread; undefined means that a request failed or the item was not
    // found. For cursor 7 the request above asks for one item after 6, which is 7 itself.
    const readAt = page?.ok ? page.data.items.find(isAsked)?.readAt : undefined
    if (readAt) notificationReadBus.confirm(accountKey, notificationAccountKey(), { notificationId, readAt })
    if (readAt) return 'read'
    return readAt === null ? 'unread' : 'unknown'
  }

  async function write(notificationId: string, isCurrent: () => boolean): Promise<void> {
    // An earlier write may have arrived, so the server is asked first and a second write goes out
    // only if it says unread.
    if (unsettled.has(notificationId)) {
      const outcome = await lookUp(notificationId)
      if (!isCurrent()) return
      if (outcome === 'unknown') return tell(UNKNOWN, isCurrent)
      unsettled.delete(notificationId)
      if (outcome === 'read') return
    }
    const result = await markNotificationRead(notificationId)
    if (result.ok || !isCurrent()) return
    // Only an unknown outcome needs the question; any other failure counts as unread.
    const outcome = result.kind === 'unknown' ? await lookUp(notificationId) : 'unread'
    if (outcome === 'read' || !isCurrent()) return
    if (outcome === 'unknown') unsettled.add(notificationId)
    tell(outcome === 'unknown' ? UNKNOWN : UNREAD, isCurrent)
  }

  async function confirm(notificationId: string, isCurrent: () => boolean): Promise<void> {
    // A repeated confirmation is ignored while the first is still being written.
    if (!isCurrent() || confirming.has(notificationId)) return
    confirming.add(notificationId)
    await write(notificationId, isCurrent)
    confirming.delete(notificationId)
  }

  function reset(): void {
    cancel()
    waitingToast = undefined
    unsettled.clear()
  }

  return {
    /** True when the reader opens, or is opening already. */
    open({ routePath, params, manuscript }: NotificationTarget, notificationId: string): boolean {
      const { novelId } = params
      const isCurrent = captureAccount()
      if (!isCurrent() || !notificationAccountKey() || !novelId) return false
      if (opening) return true
      // The object's identity marks this opening, so a late outcome of an earlier one can't cancel
      // it. An empty id means there is nothing to confirm.
      const own = (opening = { readId: manuscript?.unread ? createUuid() : '' })
      if (own.readId) {
        const confirmRead = (): void => void confirm(notificationId, isCurrent)
        pendingManuscriptReads.set(own.readId, { novelId, confirm: confirmRead })
      }
      const navigation = openAllowListedNotificationRoute(routePath, {
        ...params,
        // Its teller may adopt it there.
        storyPreview: '1',
        [MANUSCRIPT_READ_QUERY_KEY]: own.readId,
      })
      void navigation?.then((outcome) => {
        // After a success the opening stays set until pageShown, which keeps a second tap from
        // navigating again.
        if (outcome.ok || opening !== own) return
        cancel()
        if (isCurrent() && outcome.reason === 'failed') showToast({ text: '暂时无法打开文稿，请重试' })
      })
      // The route was refused, so the callback registered above must go.
      if (!navigation) cancel()
      return navigation !== null
    },
    reset,
    pageShown(): void {
      isShown = true
      // Drops a callback the reader has not taken. One it has already taken out of the map can
      // still confirm.
      cancel()
      waitingToast?.()
    },
    pageHidden: (): void => void (isShown = false),
    dispose(): void {
      isDisposed = true
      reset()
    },
  }
}
