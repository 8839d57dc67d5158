/*
 * Checks what somebody types into the account forms before any request goes out. The validate
 * functions answer yes or no; the check functions turn the first broken rule into a failure to
 * show, or give undefined when the input may be sent.
 */
import { accountFailure, type AccountFailure } from './account-result'
import { normalizePhone } from './sms-cooldowns'

/** A mobile number of mainland China. Behind a "+" the same digits are another country's. */
export function validatePhone(phone: string): boolean {
  return !phone.includes('+') && /^1\d{10}$/.test(normalizePhone(phone))
}

export function validatePassword(password: string): boolean {
  // Other characters are allowed as long as a Latin letter and a digit are there: "abcd1234"
  // passes with exactly 8, "abcdefgh" fails.
  return password.length >= 8 && password.length <= 20 && /[A-Za-z]/.test(password) && /[0-9]/.test(password)
}

export function phoneE164Of(phone: string): string {
  return `+86${normalizePhone(phone)}`
}

// The checks below cost no request. Each gives the failure to show, or nothing.

export function checkPhone(phone: string): AccountFailure | undefined {
  if (!phone.trim()) return accountFailure('empty_phone', '请输入手机号')
  return validatePhone(phone) ? undefined : accountFailure('invalid_phone', '手机号格式不正确')
}

export function checkCode(code: string): AccountFailure | undefined {
  return code.trim() ? undefined : accountFailure('empty_code', '请输入短信验证码')
}

export const weakPassword = (): AccountFailure => accountFailure('weak_password', '密码需 8-20 位且包含字母和数字')

export function checkNewPassword(
  password: string,
  passwordAgain: string,
  emptyMessage = '请设置新密码',
): AccountFailure | undefined {
  // Comes before the strength rule, so that a password of blanks counts as empty and not as weak.
  if (!password.trim()) return accountFailure('empty_password', emptyMessage)
  if (!validatePassword(password)) return weakPassword()
  return password === passwordAgain ? undefined : accountFailure('password_mismatch', '两次输入的密码不一致')
}

export function checkCooldown(remainingSeconds: number): AccountFailure | undefined {
  // Zero seconds left means that nothing stands in the way.
  return remainingSeconds ? accountFailure('cooldown', '请稍后再试', remainingSeconds) : undefined
}
