/*
 * Runs useAppDownload against a test app whose click endpoint can be switched off, and a browser
 * that notes the addresses it is given. The tests follow an invitation that is lost, regained and
 * used up, one that comes late, and pages that don't open. The receipts are shared by all tests,
 * so they are finished before and after each one.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { beginReferralHandoff } from '@/features/referral/referral-handoffs'
import { referralReceipts } from '@/features/referral/referral-receipts'
import { reportReferralClick } from '@/features/referral/report-referral-click'
import { pageNavigator } from '@/platform/page-host/host'
import { openAccountApp, type AccountApp } from '../../../../tests/support/account-app'
import { useAppDownload } from './use-app-download'

const INVITER = '123456789'
const CLICK = '/api/v1/points/rewards/referral-click'

let app: AccountApp
let isOnline: boolean
let browser: { addresses: string[]; open: (address: string) => Promise<void> }

beforeEach(() => {
  isOnline = true
  const receipt = () => ({
    token: '11111111-0000-4000-8000-000000000000',
    expiresAt: new Date(Date.now() + 60_000).toISOString(),
  })
  // isOnline is read at each request, so a test can break and mend the service midway.
  app = openAccountApp({ [CLICK]: () => (isOnline ? { data: receipt() } : { status: 503, error: 'busy' }) })
  browser = { addresses: [], open: async (address) => void browser.addresses.push(address) }
  const links = { openInBrowser: (address: string) => browser.open(address) }
  Object.assign(window.tavloShell?.modules ?? {}, { links })
  referralReceipts.finish('production')
})
afterEach(() => {
  referralReceipts.finish('production')
  app.close()
})

it('lets the visitor decide anew when the invitation is lost, and takes it up when it comes back', async () => {
  const { state, canRetry, download, retryInvite, openApp } = useAppDownload()
  isOnline = false
  await reportReferralClick(INVITER, undefined)
  // The first tap finds out that the invitation is unavailable and stops there, without a message,
  // so that the visitor can choose to retry.
  await download()
  expect([state.invite.status, canRetry.value, browser.addresses]).toEqual(['unavailable', true, []])
  // The status was already unavailable before this tap, so the visitor knows it and the download
  // goes on without the invitation.
  await download()
  expect(browser.addresses).toEqual(['https://www.tavlo.example/#download'])

  isOnline = true
  await retryInvite()
  expect(state.invite).toMatchObject({ status: 'ready', inviter: INVITER })
  await openApp()
  expect(app.opened).toEqual(['navigate /pages/auth/login'])

  // Somebody has used it in another window.
  referralReceipts.finish('production')
  // The status goes from ready to none, so nothing is opened and the count stays at 1.
  await openApp()
  expect([state.feedback, app.opened.length]).toEqual(['邀请状态已变化，请重新打开好友的链接', 1])
})

it('says who invites also when the code that notes the click comes late', async () => {
  const { state, show } = useAppDownload()
  const endHandoff = beginReferralHandoff()
  show()
  // Long enough for a reading that didn't wait to end as none. The open handoff must keep it
  // pending.
  await new Promise((resolve) => setTimeout(resolve, 20))
  expect(state.invite.status).toBe('pending')
  void reportReferralClick(INVITER, undefined)
  endHandoff()
  await expect.poll(() => state.invite).toMatchObject({ status: 'ready', inviter: INVITER })
})

it('says what did not open, but not to a page that is shown again since', async () => {
  const { state, download, openApp, hide, show } = useAppDownload()
  vi.spyOn(pageNavigator, 'run').mockResolvedValue({ ok: false, reason: 'failed' })
  await openApp()
  expect(state.feedback).toBe('暂时无法打开，请重试')

  browser.open = () => Promise.reject(new Error('refused'))
  await download()
  expect(state.feedback).toBe('请在浏览器中打开下载页面')

  // The page is hidden and shown while the address is being opened, so the failure belongs to an
  // earlier visit.
  browser.open = async () => {
    hide()
    show()
    throw new Error('refused')
  }
  await download()
  // hide has freed the buttons and show has emptied the message; the late failure must change
  // neither.
  expect([state.feedback, state.isBusy]).toEqual(['', false])
})
