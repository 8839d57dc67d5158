/*
 * Holds what the account forms share: where a failure appears and in which words, the labels of
 * their buttons, and scrolling to a field. The rules are keyed by the kind of failure, and each
 * either prefers the failure's own message or insists on a fixed text.
 */
import { pageElement, topPage } from '@/platform/page-host'

export type AuthField = 'phone' | 'code' | 'password' | 'confirm' | 'form'

export interface AuthFailure {
  kind?: string
  message?: string
}

export interface AuthFieldError {
  field: AuthField
  message: string
}

interface Rule {
  field: AuthField
  text: string
  /** The failure's own words come first. */
  isOwn?: boolean
}

const own = (field: AuthField, text: string): Rule => ({ field, text, isOwn: true })
const fixed = (field: AuthField, text: string): Rule => ({ field, text })

/**
 * Stands in for a kind that has no rule, so that the service's message still reaches the user.
 */
const UNKNOWN = own('form', '请求未能完成，请重试')

const RULES: Readonly<Record<string, Rule>> = {
  phone_taken: own('phone', '该手机号已注册，请直接登录或找回密码'),
  code_failure: own('code', '验证码验证失败，请重新获取'),
  empty_phone: fixed('phone', '请输入手机号'),
  invalid_phone: fixed('phone', '请输入 11 位大陆手机号'),
  empty_code: fixed('code', '请输入短信验证码'),
  empty_password: own('password', '请输入登录密码'),
  weak_password: fixed('password', '密码需 8–20 位且含字母和数字'),
  password_mismatch: fixed('confirm', '两次输入的密码不一致，请再确认一次'),
  cooldown: own('code', '验证码发送过于频繁，请稍后再试'),
  daily_limit: own('code', '验证码发送过于频繁，请稍后再试'),
  phone_not_registered: fixed('phone', '该手机号尚未注册，请先注册账号。'),
  invalid_credentials: fixed('code', '验证码不对，请核对或重新获取'),
  network: own('form', '网络异常，请稍后重试'),
  locked: own('form', '账号已锁定，请稍后再试'),
  missing_token: own('form', '请重试'),
  agreement_required: own('form', '请先勾选同意用户协议和隐私政策'),
}

/** Where a failure is shown, and in which words. */
export function authErrorToField({ kind = '', message = '' }: AuthFailure): AuthFieldError {
  const { field, text, isOwn } = RULES[kind] ?? UNKNOWN
  // A fixed rule skips the message altogether. For an own rule a message of blanks trims to an
  // empty string, which is falsy, so the rule's text steps in.
  return { field, message: (isOwn && message.trim()) || text }
}

export function smsButtonLabel(countdown: number, isSending: boolean): string {
  // Sending goes before the countdown, so the label doesn't show seconds while a request is under
  // way.
  if (isSending) return '发送中…'
  return countdown > 0 ? `${countdown} 秒后可重发` : '获取验证码'
}

/**
 * The idle label comes first and the busy one second; `authSubmitLabel` picks by that position. A
 * new key here also becomes a valid `AuthSubmitMode`.
 */
const SUBMIT_LABELS = {
  login: ['登录', '登录中…'],
  register: ['完成注册', '注册中…'],
  verify: ['下一步，设置新密码', '验证中…'],
  reset: ['确认重设', '重设中…'],
  set: ['确认设置', '设置中…'],
  next: ['下一步', '提交中…'],
  'change-phone': ['完成更换', '更换中…'],
} as const

export type AuthSubmitMode = keyof typeof SUBMIT_LABELS

export function authSubmitLabel(mode: AuthSubmitMode, isBusy: boolean): string {
  return SUBMIT_LABELS[mode][isBusy ? 1 : 0]
}

/** Brings the field that failed into view. Only in a browser: on a phone the forms lay themselves out around the keyboard. */
export function scrollToAuthField(field: AuthField): void {
  // In a phone build there is no page, so the lookup is skipped and nothing scrolls. A field that
  // isn't on the page is passed over as well.
  const page = __PHONE__ ? undefined : topPage()
  const element = page && pageElement(page)?.querySelector(`[data-auth-field="${field}"]`)
  element?.scrollIntoView({ block: 'center' })
}
