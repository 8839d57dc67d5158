/**
 * Holds the words in which sharing reports its result: the request for one channel, the fixed
 * problems and the outcome made of either a hand-off or a problem. classifyShareFailure turns
 * whatever a phone throws into one of two problems, and shareOutcomeText turns an outcome into the
 * text for the user. A hand-off means only that another app was opened, so its texts still ask the
 * user to confirm there.
 */
export type ShareChannel = 'wechat-chat' | 'wechat-moments' | 'system'

export interface ShareRequest {
  channel: ShareChannel
  title: string
  summary: string
  href: string
  /** For WeChat; the app's logo stands in for a missing one. */
  imageUrl?: string
}

/** Every message is shown as it is. */
export const SHARE_PROBLEMS = {
  cancelled: { kind: 'cancelled', message: '已取消分享' },
  failed: { kind: 'failed', reasonCode: 'native_share_failed', message: '分享失败，请重试或复制链接' },
  timeout: { kind: 'failed', reasonCode: 'native_share_timeout', message: '分享应用未响应，请重试或复制链接' },
  contextChanged: { kind: 'blocked', reasonCode: 'context_changed', message: '登录状态已更新，请重新发起分享' },
  invalidLink: { kind: 'blocked', reasonCode: 'invalid_link', message: '分享链接无效，请稍后重试' },
  pending: { kind: 'blocked', reasonCode: 'share_pending', message: '分享面板正在打开，请稍候' },
  appOnly: { kind: 'unavailable', reasonCode: 'app_only', message: '请在Tavlo App 中使用此分享方式' },
  wechatUnavailable: {
    kind: 'unavailable',
    reasonCode: 'wechat_unavailable',
    message: '当前安装包未配置微信分享或能力不可用',
  },
} as const

/**
 * Derived from the table, so a new row there extends this type and ShareOutcome by itself.
 */
export type ShareProblem = (typeof SHARE_PROBLEMS)[keyof typeof SHARE_PROBLEMS]
export type ShareOutcome = { kind: 'handed_off'; channel: ShareChannel } | ShareProblem

export function shareOutcomeText(outcome: ShareOutcome): string {
  if (outcome.kind !== 'handed_off') return outcome.message
  return outcome.channel === 'system' ? '已打开系统分享，请选择应用并确认发送' : '已打开微信，请在微信中确认发送'
}

/** Phones say in many ways that somebody has changed their mind. */
export function classifyShareFailure(failure: unknown): ShareProblem {
  // Null, undefined and plain strings become an empty object, so that reading the fields below
  // can't throw.
  const record = (typeof failure === 'object' && failure) || {}
  const { errMsg, message, code } = record as { errMsg?: unknown; message?: unknown; code?: unknown }
  // The first string wins, in this order: the failure itself, errMsg, message.
  const text = [failure, errMsg, message].find((part) => typeof part === 'string') ?? ''
  // The word boundaries let "cancel", "canceled" and "cancelled" match, but not "cancelling". The
  // code is compared as a number and as a string.
  const isCancelled = /\bcancel(l?ed)?\b|用户取消/i.test(String(text)) || code === -2 || code === '-2'
  return isCancelled ? SHARE_PROBLEMS.cancelled : SHARE_PROBLEMS.failed
}
