/*
 * Turns what a failed sign-in, registration or SMS request threw into an `AccountFailure`: a kind
 * plus the words shown to the user. `mapAuthFailure` looks an API error up in a table by its code,
 * then falls back on the transport code and the HTTP status; an error without an API code is
 * judged by its message alone. `mapSmsChallengeFailure` runs its own ordered checks and can hand
 * over a wait in seconds. No state is kept between calls.
 */
import { apiErrorCodeOf, failureFacts, type FailureFacts } from '@/api/api-client-error'
import { accountFailure, type AccountFailure, type AccountFailureKind } from './account-result'

export type SignInContext = 'code' | 'password' | 'register'

type FailureText = string | ((context: SignInContext) => string)

const WRONG_LANE = '当前账号无法在此入口登录，请返回应用登录页或联系工作人员'
const WRONG_PURPOSE = '验证码不适用于当前操作，请重新获取'

/**
 * A Map finds only the keys listed here, so a server code such as `constructor` gets no entry,
 * where a plain object would give back an inherited member. A text is a function where the words
 * depend on the way of signing in.
 */
const SIGN_IN_FAILURES = new Map<string, [kind: AccountFailureKind, message: FailureText]>([
  ['phone_taken', ['phone_taken', '该手机号已注册，请直接登录或找回密码']],
  ['phone_not_registered', ['phone_not_registered', '该手机号尚未注册，请先注册账号。']],
  ['account_locked', ['locked', '账号已锁定，请稍后重试；如持续无法登录，请联系客服']],
  ['account_disabled', ['form_failure', '账号已停用，请联系客服']],
  ['account_unavailable', ['form_failure', '账号当前不可用，请联系客服']],
  ['consumer_service_lane_mismatch', ['form_failure', WRONG_LANE]],
  ['device_forbidden', ['form_failure', '当前设备无法登录此账号，请换用其他设备或联系客服']],
  ['challenge_expired', ['code_failure', '验证码已过期，请重新获取']],
  ['challenge_consumed', ['code_failure', '验证码已使用，请重新获取']],
  ['challenge_locked', ['code_failure', '验证码尝试次数过多，请重新获取']],
  ['challenge_missing', ['code_failure', '请先获取短信验证码，再填写收到的验证码']],
  ['phone_mismatch', ['code_failure', '验证码与当前手机号不匹配，请重新获取']],
  ['realm_mismatch', ['code_failure', WRONG_PURPOSE]],
  ['purpose_mismatch', ['code_failure', WRONG_PURPOSE]],
  ['challenge_delivery_failed', ['code_failure', '验证码发送失败，请重新获取']],
  ['invalid_code', ['invalid_credentials', '验证码不正确']],
  [
    'invalid_credentials',
    ['invalid_credentials', (context) => (context === 'password' ? '手机号或密码不正确' : '验证码不正确')],
  ],
  ['invalid_phone', ['invalid_phone', '请输入 11 位大陆手机号']],
  ['invalid_password', ['weak_password', '密码需 8–20 位且含字母和数字']],
  ['password_mismatch', ['password_mismatch', '两次输入的密码不一致']],
  ['ai_login_consent_required', ['form_failure', '未能确认 AI 服务同意，请使用最新版 App 重新阅读并同意后登录']],
  ['ai_login_consent_record_failed', ['form_failure', consentNotRecorded]],
  ['protocol_version_mismatch', ['form_failure', '当前版本暂不支持注册，请更新应用或刷新页面后重试']],
])

/**
 * Someone using a password can simply try again, while both ways that use an SMS code are told to
 * fetch a new one first.
 */
function consentNotRecorded(context: SignInContext): string {
  if (context === 'password') return '未能记录同意，请稍后重试登录'
  return `未能记录同意，请重新获取验证码后${context === 'register' ? '注册' : '登录'}`
}

const INVITATION_FAILURES = ['install_referrer_unavailable', 'referral_handoff_timeout']

export function mapAuthFailure(error: unknown, context: SignInContext): AccountFailure {
  const facts = failureFacts(error)
  if (apiErrorCodeOf(error)) {
    // The server's own code goes before the general one. A code that isn't in the table, such as
    // `new_rule` with status 400, falls through to `generalFailure`, as does an error with neither
    // code.
    const [kind, message] = SIGN_IN_FAILURES.get(facts.serverCode ?? facts.code ?? '') ?? generalFailure(facts, context)
    return accountFailure(kind, typeof message === 'string' ? message : message(context))
  }
  // The whole message has to equal one of the two names; a longer text that merely contains one
  // gets the general words.
  const isInvitation = INVITATION_FAILURES.includes(facts.message ?? '')
  const message = isInvitation ? '暂时无法确认邀请，请重试或重新打开好友的邀请链接' : unfinished(context)
  return accountFailure('form_failure', message)
}

function generalFailure(
  { code, status = 0 }: FailureFacts,
  context: SignInContext,
): [kind: AccountFailureKind, message: string] {
  if (code === 'network_error') return ['network', '网络异常，请检查网络连接后重试']
  if (code === 'timeout') return ['form_failure', timedOut(context)]
  // Checked after the transport codes. A missing status counts as 0 and so ends in the unfinished
  // text, while 503 tells of a service in trouble.
  if (status === 429) return ['form_failure', '操作过于频繁，请稍后重试']
  return ['form_failure', status >= 500 ? '服务暂时不可用，请稍后重试' : unfinished(context)]
}

/**
 * A registration may have gone through although its reply never came, so its text also points to
 * signing in.
 */
function timedOut(context: SignInContext): string {
  if (context !== 'register') return '登录请求超时，请稍后重试'
  return '注册请求超时，结果暂未确认；如已注册，可直接登录，否则请稍后重试'
}

function unfinished(context: SignInContext): string {
  return context === 'register' ? '注册暂未完成，请稍后重试；如已注册，可直接登录' : '登录暂未完成，请稍后重试'
}

const TOO_MANY_CODES = ['cooldown_active', 'ip_limit_exceeded', 'device_limit_exceeded', 'global_limit_exceeded']

export function mapSmsChallengeFailure(error: unknown): AccountFailure {
  const { serverCode = '', status, code, responseHeaders } = failureFacts(error)
  if (serverCode === 'consumer_service_lane_mismatch') return accountFailure('form_failure', WRONG_LANE)
  // Has to come before the check for 429, or a daily limit sent with that status would be told as
  // a short cooldown.
  if (serverCode === 'daily_limit_exceeded') {
    return accountFailure('daily_limit', '24 小时内验证码获取次数已达上限，请稍后再试。')
  }
  if (TOO_MANY_CODES.includes(serverCode) || status === 429) return tooManyCodes(responseHeaders?.get('Retry-After'))
  if (code === 'network_error') return accountFailure('network', '网络异常，请稍后重试')
  if (code === 'timeout') return accountFailure('form_failure', '发送请求超时，请稍后重试')
  return accountFailure('form_failure', '短信服务暂时不可用，请稍后重新获取验证码')
}

function tooManyCodes(retryAfter: string | null | undefined): AccountFailure {
  const text = retryAfter?.trim() ?? ''
  // Only plain digits count as a wait: "30" gives 30 seconds. A date, which Retry-After may also
  // hold, an empty text and "0" all give 0, and the failure then carries no countdown.
  const seconds = /^\d+$/.test(text) ? Number(text) : 0
  if (!seconds) return accountFailure('cooldown', '验证码获取过于频繁，请稍后再试')
  return accountFailure('cooldown', '验证码获取过于频繁，请在倒计时结束后重试；若仍受限，请稍后再试', seconds)
}
