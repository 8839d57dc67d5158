import { isNovelReadyNotification, type NotificationItem } from '../inbox/inbox-records'
import { MANUSCRIPT_PAGE, mayLeadTo, NOTIFICATION_TARGETS } from '../inbox/notification-kinds'
import { notificationAccountKey } from '../inbox/read-confirmations'

/** The target of each notification opens once, for as long as the same person stays signed in. */
export interface NotificationIntentLedger {
  readonly accountKey: string
  readonly consumed: Set<string>
}

export interface IntentContext {
  /** Whose notifications they are. */
  accountKey: string
  /** Of the person who is signed in now. */
  ledger: NotificationIntentLedger
}

const REFUSALS = {
  account_mismatch: '通知不属于当前登录账号',
  intent_replay: '该通知入口已经处理',
  kind_mismatch: '通知类型与跳转目标不匹配',
  resource_required: '通知缺少服务端资源引用',
  resource_forbidden: '通知资源引用不安全',
  not_listed: '通知不属于当前会话或已失效',
  read_only: '该系统通知仅供阅读，没有可执行跳转',
} as const

export interface NotificationTarget {
  ok: true
  /** Without a leading slash. */
  routePath: string
  params: Readonly<Record<string, string>>
  /** It leads to a finished story, which counts as read once its text is on the screen. */
  manuscript?: { unread: boolean }
}
export type NotificationOpening = NotificationTarget | { ok: false; reasonCode: keyof typeof REFUSALS; message: string }

const refuse = (reasonCode: keyof typeof REFUSALS): NotificationOpening => ({
  ok: false,
  reasonCode,
  message: REFUSALS[reasonCode],
})

const isSafeNotificationResourceRef = (text: string): boolean =>
  text.length <= 128 && /^[A-Z0-9][\w.:-]*$/i.test(text) && !/javascript|http|token/i.test(text)

const isForeign = ({ accountKey, ledger }: IntentContext): boolean => !accountKey || accountKey !== ledger.accountKey

/** Where a notification leads, or why it may not. */
export function validateNotificationIntent(item: NotificationItem, context: IntentContext): NotificationOpening {
  const isManuscript = isNovelReadyNotification(item)
  if (isForeign(context)) return refuse('account_mismatch')
  if (!isManuscript && context.ledger.consumed.has(item.notificationId)) return refuse('intent_replay')
  if (!mayLeadTo(item.kind, item.deepLinkKind)) return refuse('kind_mismatch')
  const { routePath, idParam } = isManuscript ? MANUSCRIPT_PAGE : NOTIFICATION_TARGETS[item.deepLinkKind]
  const { resourceRef } = item
  if (idParam && !resourceRef) return refuse('resource_required')
  if (resourceRef && !isSafeNotificationResourceRef(resourceRef)) return refuse('resource_forbidden')
  return {
    ok: true,
    routePath,
    params: idParam && resourceRef ? { [idParam]: resourceRef } : {},
    ...(isManuscript && { manuscript: { unread: !item.readAt } }),
  }
}

/** For the button of a notification's own page. A finished story opens as often as one likes. */
export function consumeNotificationIntent(item: NotificationItem, context: IntentContext): NotificationOpening {
  if (item.deepLinkKind === 'none') return refuse('read_only')
  const target = validateNotificationIntent(item, context)
  if (target.ok && !target.manuscript) context.ledger.consumed.add(item.notificationId)
  return target
}

/** For a row of a list, which leads to the notification's own page. A finished story opens at once. */
export function resolveNotificationRowTarget(
  item: NotificationItem,
  context: IntentContext,
  detailRoute: string,
): NotificationOpening {
  const target = validateNotificationIntent(item, context)
  if (!target.ok || target.manuscript) return target
  return { ok: true, routePath: detailRoute, params: { notificationId: item.notificationId } }
}

let ledger: NotificationIntentLedger = { accountKey: '', consumed: new Set() }

/** Each sign-in begins with an empty one. */
function currentNotificationLedger(): NotificationIntentLedger {
  const accountKey = notificationAccountKey()
  if (accountKey !== ledger.accountKey) ledger = { accountKey, consumed: new Set() }
  return ledger
}

/** Its page didn't open, so it may be tried again. */
export const giveBackNotificationIntent = (notificationId: string): void =>
  void currentNotificationLedger().consumed.delete(notificationId)

/** Asks `handler` where the notification with this id leads, if it is among those of the signed-in person. */
export function resolveNotification(
  { accountKey, items }: { accountKey: string; items: readonly NotificationItem[] },
  notificationId: string,
  handler: (item: NotificationItem, context: IntentContext) => NotificationOpening,
): NotificationOpening {
  const context = { accountKey, ledger: currentNotificationLedger() }
  if (isForeign(context)) return refuse('account_mismatch')
  const item = items.find((other) => other.notificationId === notificationId)
  return item ? handler(item, context) : refuse('not_listed')
}
