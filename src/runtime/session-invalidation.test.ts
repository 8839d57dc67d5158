/*
 * Ends sessions in several ways and records what the app does about it. The list seen takes both
 * the pause of the uploads and the places the app wants to go to, in their order. stayOn opens the
 * starting page and then refuses every move, so the page stays and only the wish is noted. Most
 * tests then sign in, end the session and wait with settled before they compare.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { getConsumerApiClient, getConsumerSession } from '@/api/consumer-auth'
import { ACCOUNT_CLOSING } from '@/api/session-holder'
import { getAccountState } from '@/features/account/account-state'
import { markSigningOut } from '@/features/account/sign-out-flag'
import { messages } from '@/platform/messages/message-state'
import { addNavigationInterceptor, relaunchPage, startPageHost } from '@/platform/page-host'
import { signInAs, signOut } from '../../tests/support/account-app'
import { neighbours } from './neighbours'
import { leadOnFromEndedSessions } from './session-invalidation'

const seen: string[] = []
/**
 * These do nothing at first, so the clean-up can call them even if a test fails early.
 */
let stopRecording = (): void => undefined
let stopLeading = (): void => undefined

beforeEach(() => {
  neighbours.promoUploads = {
    pauseActive: async () => void seen.push('uploads paused'),
    restoreForCurrentOwner: async () => undefined,
  }
  startPageHost({ pages: () => () => Promise.resolve({ default: {} }), hooks: {} })
  stopLeading = leadOnFromEndedSessions()
})
afterEach(() => {
  stopRecording()
  stopLeading()
  delete neighbours.promoUploads
  signOut()
  // Emptied in place, because the callbacks hold this very array.
  seen.length = 0
})

/** From here on, the app only says where it wants to go. */
async function stayOn(url: string): Promise<void> {
  // This comes before the interceptor, which would otherwise refuse and record the opening of the
  // starting page itself.
  await relaunchPage(url)
  stopRecording = addNavigationInterceptor((call) => {
    if (call.kind !== 'back') seen.push(`${call.kind} ${call.url}`)
    return 'refuse'
  })
}

const endSession = () => getConsumerSession().clearSession()
/**
 * A timer fires only after the promise steps that are already queued, so the pause and the move
 * that follows it are over by then.
 */
const settled = () => new Promise((resolve) => setTimeout(resolve))

// The way back is encoded as a whole, its own query included: 'a%2Bb' becomes 'a%252Bb', and
// decoding it once gives the address as it was.
it.each([
  [
    '/pages/me/withdraw?from=a%2Bb',
    ['uploads paused', 'relaunch /pages/auth/login?expired=1&redirect=%2Fpages%2Fme%2Fwithdraw%3Ffrom%3Da%252Bb'],
  ],
  ['/pages/auth/ai-consent', ['uploads paused', 'switchTab /pages/consume/home']],
  ['/pages/trailer/promo-creation', ['uploads paused']],
  ['/pages/auth/login', []],
])('leads on from %s, once, when the session ends', async (url, steps) => {
  await stayOn(url)
  signInAs('ana')
  endSession()
  // The second end must add nothing to the list.
  endSession()
  await settled()
  expect(seen).toEqual(steps)
})

it('leaves the way on to the page where somebody signs out', async () => {
  await stayOn('/pages/me/settings')
  signInAs('ana')
  // The session ends while the mark is set. The uploads still pause, but no move follows.
  await markSigningOut(async () => endSession())
  await settled()
  expect(seen).toEqual(['uploads paused'])
})

it.each(['/pages/me/settings', '/pages/auth/login'])(
  'leads somebody whose account is being closed from %s to where they can call that off',
  async (url) => {
    await stayOn(url)
    signInAs('ana')
    // The reason decides here: even the login page is left, where an ordinary end leads nowhere.
    getConsumerSession().emitInvalidated(ACCOUNT_CLOSING)
    await settled()
    expect(seen).toEqual(['uploads paused', 'relaunch /pages/me/account-closure'])
  },
)

it('leaves somebody alone who has signed in again before the uploads stood still', async () => {
  await stayOn('/pages/me/settings')
  // This pause signs in again before it is done and writes nothing down, so any entry in the list
  // would be a move that should not happen.
  neighbours.promoUploads = { pauseActive: async () => signInAs('ana'), restoreForCurrentOwner: async () => undefined }
  signInAs('ana')
  endSession()
  await settled()
  expect(seen).toEqual([])
  // The new session is put away without a notice, so this isn't taken for another end.
  getConsumerSession().clearSession({ notify: false })
})

it('shows the next person nothing that was told to the one before, and all that is said of the end', async () => {
  await stayOn('/pages/me/settings')
  signInAs('ana')
  messages.showToast({ text: '《月光》：保存失败', isFailure: true })
  endSession()
  // Checked before anything is awaited: the old message goes in the same step as the session. The
  // one shown next has to survive the rest.
  expect(messages.state.toast).toBeUndefined()
  messages.showToast({ text: '请重新登录' })
  await settled()
  expect(messages.state.toast?.text).toBe('请重新登录')
  messages.hideToast()
})

it('lets a guest read on when a stored session is refused at the start', async () => {
  await stayOn('/pages/me/settings')
  getConsumerSession().setSession({ accessToken: '', refreshToken: 'refused' })
  messages.showToast({ text: '已复制' })
  vi.stubGlobal('fetch', async () => new Response('{}', { status: 401 }))
  await expect(getConsumerApiClient().refreshSession()).rejects.toMatchObject({ status: 401 })
  await settled()
  // A refused renewal of this stored session is no end to act on: no pause, no move, and the
  // message stays.
  expect([seen, messages.state.toast?.text]).toEqual([[], '已复制'])
  messages.hideToast()
  vi.unstubAllGlobals()
})

it('knows who is signed in when a window takes over the session of another one', async () => {
  await stayOn('/pages/me/mine-home')
  getAccountState().logout()
  // The session is set directly, without a sign-in. The account id has to come from the "sub" in
  // the token's first part, which is base64 without its padding.
  getConsumerSession()
    .captureSession()
    .commit({ accessToken: `${btoa('{"sub":"ana"}').replaceAll('=', '')}.signature` })
  expect(getAccountState().getAccountId()).toBe('ana')
})
