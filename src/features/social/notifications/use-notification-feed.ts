/*
 * Ties a page's notification store to what happens on a tap. The store's snapshot supplies the
 * items, findTarget turns the tapped one into a target or a refusal, and the target goes either to
 * the manuscript opener or to an allow-listed route. Refusals end up in trouble. A change of
 * account clears what belonged to the old one before the caller hears of it.
 */
import { onScopeDispose, shallowRef, watch } from 'vue'
import { subscribeSessionChanges } from '@/features/account/session-currency'
import { onHide, onShow } from '@/platform/page-host'
import { showToast } from '@/platform/messages'
import { createManuscriptNotificationOpener } from './manuscript-opener'
import { createNotificationFeedStore } from './notification-feed-store'
import {
  giveBackNotificationIntent,
  resolveNotification,
  type IntentContext,
  type NotificationOpening,
} from './notification-intents'
import { openAllowListedNotificationRoute } from './notification-navigation'
import type { NotificationItem } from '../inbox/inbox-records'

const NOT_ALLOWED = '通知跳转目标未获前端白名单批准'

/** The notifications of a page, and the way to what they tell of. Call it in the page's setup. */
export function useNotificationFeed({
  findTarget,
  sessionChanged,
}: {
  findTarget: (item: NotificationItem, context: IntentContext) => NotificationOpening
  /** Somebody else is signed in now, or nobody; the notifications are gone. */
  sessionChanged?: () => void
}) {
  const { snapshot, syncSession, refresh } = createNotificationFeedStore()
  const manuscripts = createManuscriptNotificationOpener()
  /** Why the last tap led nowhere. */
  const trouble = shallowRef('')

  // Flushes synchronously, so trouble and the manuscript state of the old account are gone as soon
  // as the key changes, and sessionChanged already finds them cleared.
  watch(
    () => snapshot.value.accountKey,
    () => {
      manuscripts.reset()
      trouble.value = ''
      sessionChanged?.()
    },
    { flush: 'sync' },
  )
  // Subscribes at once; what the call returns is kept as the clean-up for the end of the scope.
  onScopeDispose(subscribeSessionChanges(() => void syncSession()))
  onShow(manuscripts.pageShown)
  onHide(manuscripts.pageHidden)
  onScopeDispose(manuscripts.dispose)

  async function open(notificationId: string): Promise<void> {
    const target = resolveNotification(snapshot.value, notificationId, findTarget)
    trouble.value = target.ok ? '' : target.message
    if (!target.ok) return
    if (target.manuscript) {
      if (!manuscripts.open(target, notificationId)) trouble.value = NOT_ALLOWED
      return
    }
    // Without an allowed route there is no promise: awaiting it gives undefined, and the function
    // ends below with only trouble set.
    const opening = openAllowListedNotificationRoute(target.routePath, target.params)
    if (!opening) trouble.value = NOT_ALLOWED
    const outcome = await opening
    if (!outcome || outcome.ok) return
    // The intent goes back after every unsuccessful outcome, but only a "failed" one is told in a
    // toast.
    giveBackNotificationIntent(notificationId)
    if (outcome.reason === 'failed') showToast({ text: '暂时无法打开，请重试' })
  }

  return { snapshot, refresh, trouble, open }
}
