/*
 * Drives the deletion request and the closure page on a simulated phone, and judges them by the
 * routes opened, the calls sent and what is left of session and local storage. All tests but the
 * last go through askToLeave, which submits a valid code; several then use openClosure, which
 * waits for the first read of the closure. Faults are ordered just before the call they should
 * meet. The tests share the phone and a faked clock, both set anew before each one.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { hasPendingAccountClosure, restoreConsumerSessionState } from '@/api/consumer-auth'
import { getAccountState } from '@/features/account/account-state'
import { getConsumerLoginIdentity } from '@/features/account/login-identity'
import { hasConsumerSession } from '@/features/account/session-guard'
import { writeComposerDraft } from '@/features/create/chat/records/composer-draft'
import { listPendingTurns, savePendingTurn } from '@/features/create/chat/records/pending-turns'
import { createCeremonyDraftStore } from '@/features/launch/apply/draft-store'
import type { FaultOrder } from '../../../../service/fault-orders'
import { openOwnPhone, type OwnPhone } from '../../../../tests/support/own-phone'
import { useAccountClosure } from './use-account-closure'
import { useDeletionRequest } from './use-deletion-request'

const OWN = '13800010001'
const CLOSURE = '/api/v1/account-closure'
/**
 * The query is recorded percent-encoded: %2Fpages%2Fme%2Fmine-home is the /pages/me/mine-home that
 * the stashed redirect holds in plain form.
 */
const SIGN_IN = 'relaunch /pages/auth/login?redirect=%2Fpages%2Fme%2Fmine-home'

let phone: OwnPhone
/** Each test begins when the codes of the one before may be asked for again. */
let startMs = Date.parse('2026-12-24T12:00:00Z')
beforeEach(async () => {
  // Adds an hour per test, so the first one runs at 13:00 UTC and the second at 14:00. Only Date
  // and the intervals are faked; setTimeout stays real.
  vi.useFakeTimers({ now: (startMs += 3_600_000), toFake: ['Date', 'setInterval', 'clearInterval'] })
  phone = await openOwnPhone()
})
afterEach(() => {
  phone.close()
  window.localStorage.clear()
  vi.useRealTimers()
})

/**
 * The fault is set after the code has been requested and read, so it meets the submit and not the
 * steps before it. The page is returned so that a test can submit once more.
 */
async function askToLeave(fault?: FaultOrder) {
  const page = phone.open(useDeletionRequest)
  await page.result.sendCode()
  page.result.form.code = await phone.readCode(OWN)
  if (fault) await phone.fail(fault)
  await page.result.submit()
  // What a test does next is to be answered normally, such as a second submit on the same page.
  await phone.clearFaults()
  return page
}

it('lets somebody leave whose web view has sent their wish once more by itself', async () => {
  phone.repeatCalls(CLOSURE)
  await askToLeave()
  expect(phone.opened.at(-1)).toBe('relaunch /pages/me/account-closure')
})

it('leads home whoever goes back before the page knows how their leaving stands', async () => {
  await askToLeave()
  // Nothing is awaited between opening and back(), so state.closure is still null and only the
  // pending mark can lead home instead of to the security page.
  await phone.open(useAccountClosure).result.back()
  expect(phone.opened.at(-1)).toBe('relaunch /pages/consume/home')
})

async function openClosure() {
  const { result: page, show } = phone.open(useAccountClosure)
  // Fits only a page that stays: load leaves isLoading at true when it turns to the sign-in, and
  // this would then wait in vain.
  await vi.waitFor(() => expect(page.state.isLoading).toBe(false))
  return { page, show }
}

it.each<[string, FaultOrder | undefined]>([
  ['at once', undefined],
  ['after a lost answer', { path: CLOSURE, does: 'drop-answer', times: 1 }],
])('lets somebody leave %s, and change their mind after a restart', async (_when, fault) => {
  // With `times: 1` a single answer is lost and one submit still gets through. The same fault
  // without `times` ends in an error message in the test of the unheard closure.
  await askToLeave(fault)
  expect(phone.opened.at(-1)).toBe('relaunch /pages/me/account-closure')
  // The session ends while the pending mark stays, and that mark is what the closure page can go
  // by afterwards.
  expect([hasConsumerSession(), hasPendingAccountClosure(), getAccountState().getMode()]).toEqual([
    false,
    true,
    'guest',
  ])

  expect(await restoreConsumerSessionState()).toEqual({ state: 'closure_pending' })
  const { page, show } = await openClosure()
  expect(page.view.value).toBe('cooling')
  // In the second case the answer to the cancellation is lost as well, and the page must still end
  // as canceled without an error.
  if (fault) await phone.fail({ path: `${CLOSURE}/cancel`, does: 'drop-answer' })
  await page.cancel()
  await phone.clearFaults()
  expect([page.view.value, page.state.error, hasPendingAccountClosure()]).toEqual(['canceled', '', false])

  // Being shown again must not read the closure or ask for a session, as onShow returns early in
  // the canceled view.
  show()
  await page.back()
  expect(phone.opened.at(-1)).toBe(SIGN_IN)
  expect(getAccountState().consumeRedirectOnce()).toBe('/pages/me/mine-home')
  await phone.signInAs('linwan')
  // A newly opened page has no isCanceledHere of its own, so 'confirm' shows that the account has
  // no closure any more.
  expect((await openClosure()).page.view.value).toBe('confirm')
})

it('finds the closure that it could not hear of when it is asked for again', async () => {
  const page = await askToLeave({ path: CLOSURE, does: 'drop-answer' })
  expect(page.result.form).toMatchObject({ errorField: 'code', error: '注销申请失败，请稍后重试' })
  // The form still holds its code and challenge, so the second submit needs no new code.
  await page.result.submit()
  // Compares the whole list: the failed attempt must not have opened anything.
  expect(phone.opened).toEqual(['relaunch /pages/me/account-closure'])
})

it('goes on with an accepted closure when its page was left meanwhile', async () => {
  // Not awaited yet, so that another page can be opened after the request is sent and before its
  // answer comes 50 ms later.
  const leaving = askToLeave({ path: CLOSURE, does: 'answer-late', delayMs: 50 })
  await vi.waitFor(() => expect(phone.sent).toContain(`POST ${CLOSURE}`))
  phone.open(useAccountClosure)
  await leaving
  expect(phone.opened.at(-1)).toBe('relaunch /pages/me/account-closure')
})

it('keeps whoever has signed in again before they hear that the closure was called off', async () => {
  await askToLeave()
  const { page } = await openClosure()
  await phone.fail({ path: `${CLOSURE}/cancel`, does: 'answer-late', delayMs: 50 })
  // Left running on purpose: the sign-in has to fall between the sent cancellation and its late
  // answer.
  const cancelling = page.cancel()
  await vi.waitFor(() => expect(phone.sent).toContain(`POST ${CLOSURE}/cancel`))
  await phone.signInAs('linwan')
  await cancelling
  expect(hasConsumerSession()).toBe(true)
})

// The second column is the state of the closure, the third the view made from it. The spellings
// differ: state 'cancelled' becomes view 'canceled'.
it.each([
  ['called off on another phone', 'cancelled', 'canceled'],
  ['held up', 'blocked', 'blocked'],
  ['carried out', 'completed', 'closed'],
])('shows a closure that was %s', async (_how, state, view) => {
  await askToLeave()
  await phone.ask('POST', '/dev/account-closure', { as: 'linwan', state })
  const { page } = await openClosure()
  // Only a cancelled closure takes the pending mark away; a blocked or completed one keeps it.
  expect([page.view.value, hasPendingAccountClosure()]).toEqual([view, state !== 'cancelled'])
})

it('opens the sign-in when the phone can no longer look after a closure', async () => {
  await askToLeave()
  // Ordered after the leaving is done, so it is the closure page's own read that is refused.
  await phone.fail({ path: CLOSURE, does: 'refuse', status: 401 })
  phone.open(useAccountClosure)
  await vi.waitFor(() => expect(phone.opened.at(-1)).toBe(SIGN_IN))
  expect(hasPendingAccountClosure()).toBe(false)
})

it('deletes what was recorded for premieres with the wish to leave, and nothing once that was called off', async () => {
  // Read while still signed in, because the leaving ends the session that the id comes from.
  const { userId = '' } = getConsumerLoginIdentity() ?? {}
  const drafts = createCeremonyDraftStore({ accountId: userId })
  const writeDraft = () =>
    drafts.save({
      schemaVersion: 1,
      accountId: userId,
      dramaId: 'rain',
      updatedAt: new Date().toISOString(),
      creatorWords: '欢迎',
      curtainThanks: '谢谢',
      selectedSlotId: 'friday',
      voiceMode: 'custom',
      recording: null,
      uploadSessionId: 'under-way',
      sampleAssetId: null,
      idempotencyKey: 'premiere-1',
      submissionPhase: 'editing',
    })
  await writeDraft()
  await askToLeave()
  expect(await drafts.listDrafts()).toEqual([])

  await phone.ask('POST', '/dev/account-closure', { as: 'linwan', state: 'cancelled' })
  // Written anew after the cancellation. Opening the page must spare it, since cleanUp returns
  // early for the state 'cancelled'.
  await writeDraft()
  await openClosure()
  expect(await drafts.listDrafts()).toHaveLength(1)
})

it('leaves nothing on the phone that was being written to the interviewer', async () => {
  const { userId = '' } = getConsumerLoginIdentity() ?? {}
  const turn = { clientRequestId: 'r1', text: '外婆的伞', chatId: 'c1', afterSeq: 4, createdAt: Date.now() }
  const writeAs = (owner: string): void => {
    writeComposerDraft(owner, 'c1', `${owner}：外婆的伞`)
    savePendingTurn(owner, turn)
  }
  // Both owners write the same things, so the test can tell deleting one account's texts from
  // emptying the storage.
  for (const owner of [userId, 'ben']) writeAs(owner)
  await askToLeave()
  // Searches the whole storage as one text, so a draft is found under whatever key it lies.
  const isKept = (owner: string) => JSON.stringify(window.localStorage).includes(`${owner}：外婆的伞`)
  expect([isKept(userId), isKept('ben')]).toEqual([false, true])
  expect([listPendingTurns(userId), listPendingTurns('ben')]).toEqual([[], [turn]])
})

it('leaves a closed account for good', async () => {
  await askToLeave()
  await phone.ask('POST', '/dev/account-closure', { as: 'linwan', state: 'completed' })
  const { page } = await openClosure()
  // done() returns without a step while isCleanupPending is set, so reaching the guest page also
  // shows that the cleanup went through.
  await page.done()
  expect(phone.opened.at(-1)).toBe('relaunch /pages/me/mine-guest')
  expect(await restoreConsumerSessionState()).toMatchObject({ state: 'anonymous' })
})

it('forgets a code once its session is over, and asks for no second one too soon', async () => {
  const { result: page } = phone.open(useDeletionRequest)
  await page.sendCode()
  expect(page.countdown.value).toBe(60)
  page.form.code = '302918'
  await phone.signInAs('chenmo')
  expect(page.form).toMatchObject({ code: '', challengeId: undefined })
  await phone.signInAs('linwan')
  // The first one was asked for on another phone.
  window.localStorage.clear()
  const { result: again } = phone.open(useDeletionRequest)
  await again.sendCode()
  expect(again.form.error).toContain('验证码获取过于频繁')
  // Local storage was emptied, so this wait can't have been read from there.
  expect(again.countdown.value).toBeGreaterThan(50)
})
