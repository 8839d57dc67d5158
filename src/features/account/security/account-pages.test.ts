/*
 * Runs the code behind the account security pages against a phone from the test support, under a
 * faked clock. A test opens a page with phone.open, waits until its state has settled, and then
 * breaks, delays or repeats calls to see what the page keeps, says or sends. What went out is read
 * from phone.sent, where the app was led from phone.opened, and what was told from the page state
 * or the toast. Snapshot, receipts and reset token live in modules and not in a page, which is why
 * one page can hand something to the next.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { messages } from '@/platform/messages/message-state'
import { signOut } from '../../../../tests/support/account-app'
import { openOwnPhone, type OwnPhone } from '../../../../tests/support/own-phone'
import { getAccountState } from '../account-state'
import { accountSecuritySnapshot } from './account-security-snapshot'
import { passwordResetReceipts } from './receipts'
import { useAccountSecurity } from './use-account-security'
import { useDeviceSessions } from './use-device-sessions'
import { useNewPassword } from './use-new-password'
import { usePasswordChange } from './use-password-change'
import { usePasswordRecovery } from './use-password-recovery'

/**
 * The pages show this number as 138****0001, its first three and last four digits.
 */
const OWN = '13800010001'
const ME = '/api/v1/auth/me'
const SESSIONS = '/api/v1/auth/sessions'

let phone: OwnPhone
/** Each test begins when the codes of the one before may be asked for again. */
let startMs = Date.parse('2026-12-24T12:00:00Z')
beforeEach(async () => {
  // The sum is stored back, so the first test runs at 13:00 UTC and the second at 14:00. The clock
  // is faked before the phone opens, so that nothing in it starts on real time.
  vi.useFakeTimers({ now: (startMs += 3_600_000) })
  phone = await openOwnPhone()
})
afterEach(() => {
  phone.close()
  vi.useRealTimers()
})

it('keeps what it knows of the account when that can no longer be read', async () => {
  // Set before the page opens, since opening already starts the first read. Only the profile is
  // lost: the device count must still arrive beside the error.
  await phone.fail({ path: ME, does: 'drop-request' })
  const { result: page, show } = phone.open(useAccountSecurity)
  await vi.waitFor(() => expect(page.state.loading).toBe(false))
  expect(page.state).toMatchObject({ profileLoaded: false, error: '部分账号安全信息暂无法读取，请重试' })
  expect(page.state.deviceCount).toBeGreaterThan(0)
  await phone.clearFaults()
  await page.read()
  expect(page.state).toMatchObject({ maskedPhone: '138****0001', passwordState: 'configured', error: '' })
  // Now every call is lost. Neither showing the page nor reading again may bring back the loading
  // state, an error or an empty number, because the facts are already known.
  await phone.fail({ path: '/api/*', does: 'drop-request' })
  show()
  expect(page.state.loading).toBe(false)
  await page.read()
  expect(page.state).toMatchObject({ maskedPhone: '138****0001', error: '' })
})

it('takes what comes after the next page was opened, which asks for it only a minute later', async () => {
  const { result: home, hide } = phone.open(useAccountSecurity)
  // Hidden while its first read is still under way; the answer must be taken all the same.
  hide()
  await vi.waitFor(() => expect(home.state).toMatchObject({ loading: false, maskedPhone: '138****0001' }))
  // Empties the log, so that the checks below see only what the second page sends.
  phone.sent.splice(0)
  const { result: next, show } = phone.open(usePasswordChange)
  expect(next.facts).toMatchObject({ isLoading: false, maskedPhone: '138****0001', passwordState: 'configured' })
  // A snapshot is fresh while it is younger than 60,000 ms. After 59,000 ms showing the page sends
  // nothing; another 1,000 ms reaches the limit, which no longer counts as fresh, and the profile
  // is asked for.
  vi.setSystemTime(Date.now() + 59_000)
  show()
  expect(phone.sent).toEqual([])
  vi.setSystemTime(Date.now() + 1000)
  show()
  await vi.waitFor(() => expect(phone.sent).toContain(`GET ${ME}`))
})

it('shows nothing of one account to the next, also when it was read before', async () => {
  const { result: page } = phone.open(useAccountSecurity)
  // Not awaited here, so that the account changes between the request and the end of the read.
  // What was meant for the first account must then reach neither the page nor the snapshot.
  const reading = page.read()
  await phone.signInAs('chenmo')
  await reading
  expect(page.state).toMatchObject({ maskedPhone: '', deviceCount: null, loading: true })
  expect(accountSecuritySnapshot.read()).toBeNull()
})

it('signs another device out, also when the first answer was lost', async () => {
  const other = await phone.signInElsewhere('linwan')
  const { result: page } = phone.open(useDeviceSessions)
  await vi.waitFor(() => expect(page.state.loading).toBe(false))
  const stranger = page.state.devices.filter(({ current }) => !current).at(-1)
  // The request arrives and only its answer is lost: the session has ended at the service while
  // the page sees a network failure. The device therefore stays listed until the second try, where
  // revokeDeviceSession takes a 404 for success.
  await phone.fail({ path: `${SESSIONS}/*`, does: 'drop-answer' })
  await page.revoke(stranger?.sessionId ?? '')
  expect(messages.state.toast?.text).toBe('网络异常，请稍后重试')
  expect(page.state.devices).toContainEqual(stranger)
  await phone.clearFaults()
  await page.revoke(stranger?.sessionId ?? '')
  expect(page.state.devices).not.toContainEqual(stranger)
  // The list alone would not prove it, so the other device's refresh token is tried at the service
  // as well.
  expect(await phone.refresh(other.refreshToken)).toBe('invalid_refresh_token')
})

it('signs one device out at a time, and reads none of them meanwhile', async () => {
  await phone.signInElsewhere('linwan')
  await phone.signInElsewhere('linwan')
  const { result: page, show } = phone.open(useDeviceSessions)
  await vi.waitFor(() => expect(page.state.loading).toBe(false))
  const [first, second] = page.state.devices.filter(({ current }) => !current)
  phone.sent.splice(0)
  // Left running on purpose: showing the page and revoking the second device both fall into this
  // call. The single DELETE in the log proves that neither of them sent anything.
  const revoking = page.revoke(first?.sessionId ?? '')
  show()
  await page.revoke(second?.sessionId ?? '')
  await revoking
  expect(phone.sent).toEqual([`DELETE ${SESSIONS}/${first?.sessionId}`])
})

it('tells who has left the page that a device is still signed in', async () => {
  await phone.signInElsewhere('linwan')
  const { result: page, close } = phone.open(useDeviceSessions)
  await vi.waitFor(() => expect(page.state.loading).toBe(false))
  await phone.fail({ path: `${SESSIONS}/*`, does: 'drop-request' })
  const revoking = page.revoke(page.state.devices.find(({ current }) => !current)?.sessionId ?? '')
  // The page closes before the failure is known, so only a toast can still tell of it. Its text
  // begins with 登录设备, which the toast on the open page does without.
  close()
  await revoking
  expect(messages.state.toast?.text).toBe('登录设备：网络异常，请稍后重试')
})

it('has a device gone for good that was signed out while an older answer was on its way', async () => {
  await phone.signInElsewhere('linwan')
  const { result: page } = phone.open(useDeviceSessions)
  await vi.waitFor(() => expect(page.state.loading).toBe(false))
  const other = page.state.devices.find(({ current }) => !current)
  // Holds back one list answer for a second. The device is signed out in the meantime, and the
  // late list must not bring it back.
  await phone.fail({ path: SESSIONS, does: 'answer-late', delayMs: 1000, times: 1 })
  const reading = page.read()
  await page.revoke(other?.sessionId ?? '')
  // The clock is faked, so the late answer comes only when time is moved on; awaiting the read
  // first would hang.
  await vi.advanceTimersByTimeAsync(1000)
  await reading
  // An empty list would pass the next check without proving anything.
  expect(page.state.devices.length).toBeGreaterThan(0)
  expect(page.state.devices).not.toContainEqual(other)
})

it('keeps the wait for the next code and what was typed while somebody looks for the message', async () => {
  const { result: page, show, hide } = phone.open(usePasswordChange)
  await vi.waitFor(() => expect(page.facts.maskedPhone).toBe('138****0001'))
  await page.sendCode()
  page.form.password = 'rain2026'
  hide()
  // Moves the clock without running timers, so the countdown has to be worked out from the time
  // when the page is shown: 60 - 20 = 40.
  vi.setSystemTime(Date.now() + 20_000)
  show()
  expect(page.countdown.value).toBe(40)
  expect(page.form.password).toBe('rain2026')
  // 20 + 41 = 61 seconds have now passed since the first code, one more than the wait, so a second
  // one is granted.
  vi.setSystemTime(Date.now() + 41_000)
  await page.sendCode()
  expect(page.form.error).toBe('')
})

it('goes on waiting for the next code when the first one was asked for on another phone', async () => {
  await phone.open(usePasswordChange).result.sendCode()
  // Without what this browser had stored about the first code, the new page can learn of the wait
  // only from the service. Hiding and showing the page must not lose it again.
  window.localStorage.clear()
  const { result: page, show, hide } = phone.open(usePasswordChange)
  await page.sendCode()
  hide()
  show()
  expect(page.countdown.value).toBe(60)
})

it('signs out everywhere with a new password, and says so once', async () => {
  const { result: page } = phone.open(usePasswordChange)
  await vi.waitFor(() => expect(page.facts.maskedPhone).toBe('138****0001'))
  // No code has been asked for yet, so the message belongs to the form as a whole and not to the
  // code field.
  await page.submit()
  expect(page.form).toMatchObject({ errorField: 'form', error: '请先获取短信验证码' })
  await page.sendCode()
  Object.assign(page.form, { code: await phone.readCode(OWN), password: 'rain2026', confirmPassword: 'rain2026' })
  await page.submit()
  const receiptKey =
    /^redirect \/pages\/me\/password-success\?receiptKey=(.+)$/.exec(phone.opened.at(-1) ?? '')?.[1] ?? ''
  // Taking a receipt uses it up, so the same key gives null the second time.
  expect(passwordResetReceipts.take(receiptKey)).toMatchObject({ reset: true })
  expect(passwordResetReceipts.take(receiptKey)).toBeNull()
  expect(getAccountState().getMode()).toBe('expired')
})

it('tells whoever is signed out by a new password why, although the answer was lost', async () => {
  const { result: page } = phone.open(usePasswordChange)
  await vi.waitFor(() => expect(page.facts.maskedPhone).toBe('138****0001'))
  await page.sendCode()
  Object.assign(page.form, { code: await phone.readCode(OWN), password: 'rain2026', confirmPassword: 'rain2026' })
  // The call goes out twice: the first one sets the password and ends the session, and the page is
  // left with the answer to the second. It can then only say that the new password may be in
  // force.
  phone.repeatCalls('/api/v1/auth/password/reset/current')
  void page.submit()
  await vi.waitFor(() => expect(messages.state.toast?.text).toBe('新密码可能已生效，请重新登录后确认'))
})

it('finds a forgotten password with a code that no address shows', async () => {
  signOut()
  const { result: first } = phone.open(usePasswordRecovery)
  // A code that was typed without being asked for is refused at the code field.
  Object.assign(first.form, { phone: OWN, code: '123456' })
  await first.submit()
  expect(first.form).toMatchObject({ errorField: 'code', error: '验证码不对，请核对或重新获取' })
  await first.sendCode()
  const code = await phone.readCode(OWN)
  first.form.code = code
  await first.submit()
  const address = phone.opened.at(-1) ?? ''
  // The address carries only the random key from holdResetToken. Phone number and code stay in
  // memory, where the next page finds them by that key.
  expect(address).toMatch(/^navigate \/pages\/auth\/forgot-set\?token=\w+$/)
  expect(address).not.toContain(code)

  const { result: second } = phone.open(useNewPassword, { token: address.split('=')[1] ?? '' })
  Object.assign(second.form, { password: 'rain2026', confirmPassword: 'rain2026' })
  await second.submit()
  expect(phone.opened.at(-1)).toContain('redirect /pages/me/password-success?receiptKey=password-reset-')
})

it('asks for the code again in place of a password when the page is opened without one, as after a reload', () => {
  // No token is held under this key, so findResetToken gives "" and the page leads back at once,
  // before anything is typed.
  phone.open(useNewPassword, { token: 'of before' })
  expect(phone.opened).toEqual(['redirect /pages/auth/forgot'])
})
