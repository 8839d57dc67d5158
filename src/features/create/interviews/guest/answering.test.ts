/*
 * Runs the guest's answer page, and the accept and result pages around it, against the service
 * called in process. Each test has its own world there, named by a random header, and orders
 * faults that lose or refuse chosen requests. `visit` acts as a fresh load of the page, so a
 * second visit shows what storage has kept. The tests then compare what the page claims with what
 * the author can read, because an answer must arrive once, or the guest must learn that it didn't.
 */
import { randomUUID } from 'node:crypto'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { getConsumerSession } from '@/api/consumer-auth'
import { forgetServerTime, monotonicNowMs, noteServerTime } from '@/platform/clock'
import { storage } from '@/platform/storage'
import { answer } from '../../../../../service/index'
import type { FaultOrder } from '../../../../../service/fault-orders'
import { accessTokenOf, openAccountApp, type AccountApp } from '../../../../../tests/support/account-app'
import { closePageSetups, openPageSetup } from '../../../../../tests/support/page-setup'
import { useAcceptPage } from './use-accept-page'
import { useAnswerPage } from './use-answer-page'
import { useCompletePage } from './use-complete-page'

const ANSWERS = '/api/v1/invites/interviews/answers'
const INVITE = '/api/v1/interview-invites/invite-open'
const TOLD = '是你外公从供销社换来的。'

let app: AccountApp
let world: string

/**
 * Replaces `fetch`: adds the world to the headers and passes the request to the service. The abort
 * signal is left out, so a client that gives up doesn't cancel what the service is doing.
 */
async function carry(address: string, { signal: _signal, ...init }: RequestInit = {}): Promise<Response> {
  const headers = new Headers(init.headers)
  headers.set('x-service-world', world)
  const response = await answer(new Request(address, { ...init, headers }), { isLocal: true })
  // The service can only return a response of type "error", while a real `fetch` rejects with a
  // TypeError when the connection breaks.
  if (response.type === 'error') throw new TypeError('The connection broke')
  return response
}

/**
 * Posts when there is a body, and then leaves `headers` unused; otherwise it gets with them. The
 * status isn't checked, so a refused call shows up only through missing data.
 */
async function call<T>(path: string, body?: object, headers: Record<string, string> = {}): Promise<T> {
  const posted = { method: 'POST', body: JSON.stringify(body), headers: { 'Content-Type': 'application/json' } }
  const response = await carry(`http://localhost${path}`, body ? posted : { headers })
  return ((await response.json()) as { data: T }).data
}

const order = (fault: FaultOrder) => call('/dev/faults', fault)

/** What the author reads below the question that the guest is asked. */
async function readAnswers(): Promise<string[]> {
  // Gets its own access token straight from the service, so that reading as the author leaves the
  // session of the page under test alone.
  const { refreshToken } = await call<{ refreshToken: string }>('/dev/sign-in?as=linwan')
  const order = { refreshToken, clientChannel: 'native' }
  const { accessToken } = await call<{ accessToken: string }>('/api/v1/auth/refresh', order)
  const headers = { Authorization: `Bearer ${accessToken}` }
  const { answers } = await call<{ answers: { questionId: string; text: string }[] }>(
    '/api/v1/interviews/interview-umbrella',
    undefined,
    headers,
  )
  return answers.filter(({ questionId }) => questionId === 'question-1').map(({ text }) => text)
}

/** Opens the link's answer page. What was open before is gone, as after a reload. */
async function visit(inviteId = 'invite-open') {
  closePageSetups()
  const page = openPageSetup(useAnswerPage, { inviteId })
  const { state } = page.result
  const settle = () =>
    vi.waitFor(async () => {
      // With faked timers the page's pauses end only when the clock is pushed, here by 400 ms for
      // each poll.
      if (vi.isFakeTimers()) await vi.advanceTimersByTimeAsync(400)
      expect([state.isLoading, state.isBusy]).toEqual([false, false])
    })
  await settle()
  return {
    ...page.result,
    show: page.show,
    hide: page.hide,
    settle,
    // Ends when the submit does. Tests with a posed clock don't await it but call `settle`, which
    // keeps the timers moving.
    async tell(text: string): Promise<void> {
      page.result.edit(text)
      await page.result.submit()
    },
  }
}

const openedResults = (): string[] => app.opened.filter((url) => url.includes('/pages/h5/h5-complete?'))

beforeEach(() => {
  app = openAccountApp()
  world = randomUUID()
  vi.stubGlobal('fetch', carry)
  // Phone and server start with the same time; a test that needs them apart has to change one.
  noteServerTime(Date.now(), monotonicNowMs())
})
afterEach(() => {
  vi.useRealTimers()
  closePageSetups()
  app.close()
})

const RECEIPT = `${ANSWERS}/requests/*`
/**
 * The requests on the way from opening the link to a filed answer. The keys only serve as test
 * names.
 */
const ROAD = {
  'the right to answer': `${INVITE}/exchange`,
  'whether receipts are kept': `${ANSWERS}/recovery/*`,
  'the question': INVITE,
  'the answer': ANSWERS,
}
/**
 * Four paths times two kinds of break give eight cases. With "drop-request" the service never acts
 * on the request; with "drop-answer" it has acted, but the reply is lost.
 */
const BREAKS = Object.entries(ROAD).flatMap(([name, path]) =>
  (['drop-request', 'drop-answer'] as const).map((does) => [name, does, path] as const),
)

it.each(BREAKS)('brings one answer when the connection breaks over %s (%s)', async (_name, does, path) => {
  await order({ path, does, times: 1 })
  // A lost answer is asked after at once. That breaks, too.
  await order({ path: RECEIPT, does, times: 1 })
  for (let visits = 1; openedResults().length === 0; visits += 1) {
    // Three visits have to be enough: the fourth round fails here instead of looping on.
    expect(visits).toBeLessThan(4)
    const page = await visit()
    // An answer that is already written down is sent again under its own id; typing it anew is
    // only for a page that holds none.
    if (page.state.sent) await page.resend()
    else await page.tell(TOLD)
    const isToldToHaveArrived = page.state.session.phase === 'complete'
    // Checked on each visit, so the page can neither claim an arrival without opening the result
    // nor open the result without saying so.
    expect(isToldToHaveArrived).toBe(openedResults().length > 0)
  }
  expect(await readAnswers()).toEqual([TOLD])
})

it('finds an answer whose reply was lost, and shows that it has arrived', async () => {
  await order({ path: ANSWERS, does: 'drop-answer' })
  // The first question about the receipt gets lost too, which leaves the page in doubt although
  // the answer is filed.
  await order({ path: RECEIPT, does: 'drop-request', times: 1 })
  const page = await visit()
  await page.tell(TOLD)
  expect(page.state.session).toMatchObject({ phase: 'unknown', message: '回答提交结果待核验，请查询原回答' })

  // Opening the page is enough here: it asks after the stored answer without a call to `verify`.
  const { state } = await visit()
  expect(state.session).toMatchObject({
    phase: 'complete',
    message: '回答已提交，暂时无法打开结果页，请再次查看提交结果',
  })
  // The result page gets exactly the query from the opened address, so this also proves that the
  // address carries all it needs.
  const query = new URLSearchParams(openedResults()[0]?.split('?')[1])
  const result = openPageSetup(useCompletePage, Object.fromEntries(query)).result
  await vi.waitFor(() => expect(result.state.isVerified).toBe(true))
  expect(await readAnswers()).toEqual([TOLD])
})

it('sends an answer that never arrived again only when it is told to, also after a reload', async () => {
  await order({ path: ANSWERS, does: 'drop-request', times: 1 })
  await (await visit()).tell(TOLD)
  const page = await visit()
  // The words survive the reload, the right to answer doesn't; `resend` has to exchange the
  // invitation again.
  expect(page.state.session).toMatchObject({ phase: 'unknown', draftText: TOLD, capabilityToken: null })
  // Merely asks. The server knows nothing of the answer, and without `mayResend` nothing is sent.
  await page.verify()
  expect(await readAnswers()).toEqual([])
  await page.resend()
  expect([page.state.session.phase, await readAnswers()]).toEqual(['complete', [TOLD]])
})

const HOUR_MS = 3_600_000
const DAY_MS = 24 * HOUR_MS
/**
 * Only these three are faked; other sources of time run on as usual.
 */
const poseClock = () => vi.useFakeTimers({ now: Date.now(), toFake: ['setTimeout', 'clearTimeout', 'Date'] })
/** On the phone and at the server. */
function letDaysPass(days: number): void {
  // The extra hour goes past the limit instead of meeting it: one day means 25 hours here, six
  // days mean 145.
  vi.setSystemTime(Date.now() + days * DAY_MS + HOUR_MS)
  noteServerTime(Date.now(), monotonicNowMs())
}
/**
 * All of storage as one text, so a test can look for words without knowing under which key they
 * lie.
 */
const keptOnPhone = (): string => JSON.stringify(storage.keys().map((key) => storage.get(key)))

it('takes a new answer when one has never arrived and its words are gone', async () => {
  poseClock()
  await order({ path: ANSWERS, does: 'drop-request', times: 1 })
  const lost = await visit()
  // Not awaited, because a pause inside would wait for a clock that only `settle` moves.
  void lost.tell(TOLD)
  await lost.settle()
  // After 25 hours the stored record is still there, but its words are gone, so it can't be sent
  // again.
  letDaysPass(1)

  // Breaks the question that the next visit asks by itself, so that the doubt lasts until
  // `verify`.
  await order({ path: RECEIPT, does: 'drop-request', times: 1 })
  const offline = await visit()
  expect(offline.state).toMatchObject({ sent: { inviteId: 'invite-open' }, session: { phase: 'unknown' } })
  // Without words the server's ignorance is final: the 404 becomes a rejection, the record is
  // cleared and the question is opened again with an empty draft.
  void offline.verify()
  await offline.settle()
  expect(offline.state).toMatchObject({ sent: null, session: { phase: 'failed', messages: [{ role: 'agent' }] } })
  expect(offline.state.session.message).toBe('上次的回答没有提交，请重新填写')

  void offline.tell('那把伞是红的。')
  await offline.settle()
  expect([offline.state.session.phase, await readAnswers()]).toEqual(['complete', ['那把伞是红的。']])
})

it.each([
  ['at once', false],
  ['after a reload', true],
])(
  'tells the second one who answers a link that it was used, and leaves them their words (%s)',
  async (_name, isLate) => {
    poseClock()
    const second = await visit()
    const { capabilityToken } = second.state.session
    const ids = { invitationId: 'filed-invite-open', interviewId: 'interview-umbrella', questionId: 'question-1' }
    const first = { ...ids, clientRequestId: 'iv-0123456789abcdef', text: '我先答。', authorizationConfirmed: true }
    // Another request id uses up the same capability behind the page's back, so the page still
    // believes that it may answer.
    await call(ANSWERS, { ...first, capability: capabilityToken })

    // Loses the second answer on its way, so that its writer learns of the used invitation only on
    // resending after the reload.
    if (isLate) await order({ path: ANSWERS, does: 'drop-request', times: 1 })
    void second.tell(TOLD)
    await second.settle()
    const page = isLate ? await visit() : second
    if (isLate) void page.resend()
    await page.settle()
    const { session, sent } = page.state
    expect([sent, session.phase, session.draftText]).toEqual([null, 'exhausted', TOLD])
    expect(session.message).toContain('邀请已使用')
    // One more visit shows that the words were stored as a draft, not just left on the screen.
    expect((await visit()).state.session).toMatchObject({ phase: 'exhausted', draftText: TOLD })
    expect(await readAnswers()).toEqual(['我先答。'])
  },
)

it('finds its own answer when the invitation was used by it, though the server knows of it late', async () => {
  poseClock()
  const page = await visit()
  await order({ path: ANSWERS, does: 'drop-answer', times: 1 })
  // Without this the page would find the receipt at once and never need the resend below.
  await order({ path: RECEIPT, does: 'drop-request', times: 1 })
  void page.tell(TOLD)
  await page.settle()
  // The first of these meets the look that comes before resending. If the sending is then refused
  // as used, the page has to read on past further 404s instead of blaming somebody else.
  await order({ path: RECEIPT, does: 'refuse', status: 404, code: 'not_found', times: 3 })
  void page.resend()
  await page.settle()
  expect(page.state.session.phase).toBe('complete')
})

// None of these statuses is a 404, so they tell nothing about the receipt. The page must keep the
// answer and its doubt rather than treat it as rejected.
it.each([401, 403, 429])(
  'never says that somebody else used the invitation when nobody could look: %i',
  async (status) => {
    await order({ path: ANSWERS, does: 'drop-answer', times: 1 })
    await order({ path: RECEIPT, does: 'refuse', status })
    await (await visit()).tell(TOLD)
    const page = await visit()
    await page.resend()
    expect(page.state).toMatchObject({ sent: { text: TOLD }, session: { phase: 'unknown' } })
    // Takes the ordered faults back. `call` can't do it, since it only gets and posts.
    await carry('http://localhost/dev/faults', { method: 'DELETE' })
    await page.verify()
    expect([page.state.session.phase, await readAnswers()]).toEqual(['complete', [TOLD]])
  },
)

it("leads from a closed invitation to the words that were written for it, and to nobody else's", async () => {
  const readInvitation = (inviteId: string) => openPageSetup(useAcceptPage, { inviteId }).result
  becomeKnown()
  const page = await visit('invite-used')
  page.edit(TOLD)
  const { state, openAnswer } = readInvitation('invite-used')
  // Opened beside the first to show that a draft counts for its own invitation only.
  const other = readInvitation('invite-expired').state
  await vi.waitFor(() => expect([state.isLoading, other.isLoading]).toEqual([false, false]))
  expect([state.statusMessage, state.hasAnswer, other.hasAnswer]).toEqual(['邀请已使用，无法再次回答', true, false])
  await openAnswer()
  expect(app.opened.at(-1)).toContain('/pages/h5/h5-chat?inviteId=invite-used')
  expect((await visit('invite-used')).state.session.draftText).toBe(TOLD)

  // With the session cleared the draft no longer shows; it belongs to the person who wrote it.
  getConsumerSession().clearSession()
  const late = readInvitation('invite-used').state
  await vi.waitFor(() => expect(late.isLoading).toBe(false))
  expect(late.hasAnswer).toBe(false)
  // The page that is already open has to notice the change, without a new visit.
  becomeKnown()
  await vi.waitFor(() => expect(late.hasAnswer).toBe(true))
})

it("keeps a guest's words once: for a day what was sent, for a week what they haven't finished", async () => {
  vi.useFakeTimers({ now: Date.now(), toFake: ['Date'] })
  await order({ path: ANSWERS, does: 'drop-request', times: 1 })
  await (await visit()).tell(TOLD)
  // Splitting gives one part more than there are matches, so two parts mean that the words are
  // stored once.
  expect(keptOnPhone().split(TOLD)).toHaveLength(2)
  ;(await visit('invite-used')).edit('没写完')
  // A draft of an invitation that no page here opens; it shows whether clearing reaches beyond the
  // current link.
  storage.set('lumo.interview.draft.v1.another', { text: '没写完', writtenAt: Date.now() })

  letDaysPass(1)
  // Opening the accept page is what clears old words, although they were written on the answer
  // page.
  openPageSetup(useAcceptPage, { inviteId: 'invite-used' })
  await vi.waitFor(() => expect(keptOnPhone()).not.toContain(TOLD))
  expect(keptOnPhone().split('没写完')).toHaveLength(3)
  // Together with the first step this makes 7 days and 2 hours, past the week that drafts are
  // kept.
  letDaysPass(6)
  openPageSetup(useAcceptPage, { inviteId: 'invite-used' })
  await vi.waitFor(() => expect(keptOnPhone()).not.toContain('没写完'))
  // Only the words go. The record of the sent answer stays, so its fate can still be asked after.
  expect(keptOnPhone()).toContain('filed-invite-open')
})

// The third value is the time that has passed by the server, while the phone's clock always moves
// by a week and an hour. In the third case 25 hours have really passed, so the draft must stay;
// NaN makes a date header that can't be read.
it.each([
  ['nothing of what was typed', 'typed', 7 * DAY_MS + HOUR_MS, ''],
  ['nothing of what was sent and never arrived', 'sent', DAY_MS + HOUR_MS, ''],
  ["yesterday's words, though the phone's clock is wrong", 'typed', DAY_MS + HOUR_MS, TOLD],
  ['what is there, when no answer tells the time', 'typed', Number.NaN, TOLD],
])("shows on a tab's first page, a week later by the phone's clock, %s", async (_name, how, passedMs, shown) => {
  poseClock()
  const before = await visit()
  await order({ path: ANSWERS, does: 'drop-request', times: 1 })
  if (how === 'sent') void before.tell(TOLD)
  else before.edit(TOLD)
  await before.settle()

  // Worked out before the phone's clock is moved, so that both times count from the same moment.
  const told = new Date(Date.now() + passedMs)
  vi.setSystemTime(Date.now() + 7 * DAY_MS + HOUR_MS)
  // As on a tab's first page, the time must now be learned from the date header of an answer.
  forgetServerTime()
  vi.stubGlobal('fetch', async (address: string, init?: RequestInit) => {
    const response = await carry(address, init)
    response.headers.set('date', String(told))
    return response
  })
  const next = await visit()
  // Screen and storage have to agree: words that aren't shown mustn't be kept either.
  expect([next.state.session.draftText, keptOnPhone().includes(TOLD)]).toEqual([shown, shown !== ''])
})

it('never doubts a filed answer again, and says that the network is missing', async () => {
  const page = await visit()
  await page.tell(TOLD)
  // One is used up by `verify`, the other by the visit after it.
  await order({ path: RECEIPT, does: 'drop-request', times: 2 })
  await page.verify()
  const unseen = { phase: 'complete', message: '网络不可用，请检查网络后再查看提交结果' }
  expect(page.state.session).toMatchObject(unseen)
  const next = await visit()
  expect(next.state.session).toMatchObject(unseen)
  // Even a 404 can't undo an answer whose receipt is stored: the page changes its message and
  // stays "complete".
  await order({ path: RECEIPT, does: 'refuse', status: 404, times: 1 })
  await next.verify()
  expect(next.state.session.phase).toBe('complete')
  await next.verify()
  // One opening comes from the first submit and one from the last `verify`; the failed looks in
  // between open nothing.
  expect(openedResults()).toHaveLength(2)
})

it('takes two quick taps for one', async () => {
  const page = await visit()
  // The first submit sets `isBusy` before it first waits, so the second finds it set and returns.
  await Promise.all([page.tell(TOLD), page.submit()])
  expect([page.state.session.phase, await readAnswers()]).toEqual(['complete', [TOLD]])
})

it('keeps the words of an answer that was refused, and takes a better one', async () => {
  await order({ path: ANSWERS, does: 'drop-answer', times: 1 })
  // The reply and the look for the receipt both get lost, so the page learns of the rejection only
  // on the next visit.
  await order({ path: RECEIPT, does: 'drop-request', times: 1 })
  await (await visit()).tell('这段不通过')
  const page = await visit()
  expect(page.state.session).toMatchObject({
    phase: 'failed',
    message: '原回答未提交，请核对回答内容后重试',
    draftText: '这段不通过',
    messages: [{ role: 'agent' }],
  })
  await page.tell(TOLD)
  expect([page.state.session.phase, await readAnswers()]).toEqual(['complete', [TOLD]])
})

it('keeps what was written, also when it was refused and nothing works after that', async () => {
  ;(await visit()).edit('这段不')
  const page = await visit()
  expect(page.state.session.draftText).toBe('这段不')
  // After the refusal the page asks for the right to answer again, and that breaks: the words must
  // stay although there is no token.
  await order({ path: `${INVITE}/exchange`, does: 'drop-request', times: 1 })
  await page.tell('这段不通过')
  expect(page.state.session).toMatchObject({ phase: 'failed', draftText: '这段不通过', capabilityToken: null })
  const next = await visit()
  expect(next.state.session.draftText).toBe('这段不通过')
  await next.tell(TOLD)
  expect([next.state.session.phase, await readAnswers()]).toEqual(['complete', [TOLD]])
})

it('takes other words when the server refuses an answer for good, also after one was lost', async () => {
  await order({ path: ANSWERS, does: 'drop-request', times: 1 })
  const page = await visit()
  await page.tell(TOLD)
  // The refusal is certain and the receipt is missing, so the answer counts as never filed: its
  // record is cleared and its words return as a draft.
  await order({ path: ANSWERS, does: 'refuse', status: 451, code: 'unheard_of', times: 1, isFinal: true })
  await page.resend()
  expect(page.state).toMatchObject({ sent: null, session: { phase: 'failed', draftText: TOLD } })
  // With the record gone, this is a new answer under a new id.
  await page.tell(`${TOLD}真的。`)
  expect([page.state.session.phase, await readAnswers()]).toEqual(['complete', [`${TOLD}真的。`]])
})

it('says so when the invitation was withdrawn before the answer came', async () => {
  const page = await visit()
  // A closed invitation isn't opened again, so the phase tells why it closed and no new token is
  // fetched.
  await order({ path: ANSWERS, does: 'refuse', status: 403, code: 'capability_revoked' })
  await page.tell(TOLD)
  expect(page.state).toMatchObject({ sent: null, session: { phase: 'revoked' } })
  expect(page.state.session.message).toBe('原回答未提交，采访授权已失效，请重新打开邀请')
})

it.each([
  ['invite-used', 'exhausted', '邀请已使用，无法再次回答'],
  ['invite-expired', 'expired', '邀请已过期'],
  ['', 'failed', '缺少采访邀请标识'],
  ['unheard-of', 'failed', '邀请不存在，请向邀请你的人再要一次链接'],
])('takes no answer to the link "%s"', async (inviteId, phase, message) => {
  const { state } = await visit(inviteId)
  expect(state.session).toMatchObject({ phase, message, capabilityToken: null })
})

// One case for each request that opening the page needs. Without a token a submit would do
// nothing, so the page has to say at once that it can't go on.
it.each([
  [`${ANSWERS}/recovery/*`, '当前环境无法核验提交回执，请在浏览器中重新打开邀请'],
  [INVITE, '采访问题暂不可用，请返回邀请页重试'],
  [`${INVITE}/exchange`, '暂时无法开始采访，请重新打开邀请'],
])('lets nobody type in vain when %s fails', async (path, message) => {
  await order({ path, does: 'refuse', status: 503 })
  const { state } = await visit()
  expect(state.session).toMatchObject({ phase: 'failed', message, capabilityToken: null })
})

it('shows the result when the guest comes back to the page', async () => {
  const page = await visit()
  page.edit(TOLD)
  const sending = page.submit()
  // Hidden while the answer is under way: the result is confirmed, but no page is opened over
  // whatever the guest is looking at.
  page.hide()
  await sending
  expect(openedResults()).toEqual([])
  page.show()
  await vi.waitFor(() => expect(openedResults()).toHaveLength(1))
})

it('forgets what was typed when somebody signs in meanwhile', async () => {
  const page = await visit()
  page.edit(TOLD)
  // Sets another session instead of continuing the one at hand, so the scope ends at once and the
  // page drops draft and token before the next line.
  getConsumerSession().setSession({ accessToken: accessTokenOf('somebody') })
  expect(page.state.session).toMatchObject({ phase: 'account_mismatch', draftText: '', capabilityToken: null })
  expect((await visit()).state.session.draftText).toBe('')
})

it('believes no address that names another answer', async () => {
  await (await visit()).tell(TOLD)
  const query = Object.fromEntries(new URLSearchParams(openedResults()[0]?.split('?')[1]))
  // The address alone proves nothing: everything else in it fits, yet the foreign id must keep the
  // result unverified.
  const { result } = openPageSetup(useCompletePage, { ...query, answerId: 'another' })
  const doubt = '暂时无法确认这条回答的原提交回执，请返回采访核验'
  await vi.waitFor(() => expect(result.state).toEqual({ isVerified: false, canVerify: true, message: doubt }))
  // Without an answer there is nothing to ask for.
  expect(openPageSetup(useCompletePage, {}).result.state.canVerify).toBe(false)
})

it('goes on showing a filed answer while the server is out of order, not after it has denied it', async () => {
  await (await visit()).tell(TOLD)
  const query = Object.fromEntries(new URLSearchParams(openedResults()[0]?.split('?')[1]))
  const { result } = openPageSetup(useCompletePage, query)
  await vi.waitFor(() => expect(result.state.isVerified).toBe(true))
  // A 503 says nothing about the answer, so what was verified stays; the 404 further down denies
  // it and takes that back.
  await order({ path: RECEIPT, does: 'refuse', status: 503, times: 1 })
  await result.verify()
  expect(result.state.isVerified).toBe(true)
  await order({ path: RECEIPT, does: 'refuse', status: 404 })
  await result.verify()
  expect(result.state.isVerified).toBe(false)
})

/**
 * Commits to the captured session, so a guest who becomes known keeps their scope, unlike after
 * `setSession` with somebody else.
 */
const becomeKnown = (): void =>
  void getConsumerSession()
    .captureSession()
    .commit({ accessToken: accessTokenOf('linwan') })

it('lets a guest go on when a browser learns only then who they are', async () => {
  const page = await visit()
  page.edit(TOLD)
  becomeKnown()
  expect(page.state).toMatchObject({ isLoading: false, session: { draftText: TOLD, message: null } })
  // A submit does nothing while the page can't work, so it is repeated until one gets through; the
  // author must still find a single answer.
  await vi.waitFor(async () => {
    await page.submit()
    expect(page.state.session.phase).toBe('complete')
  })
  expect(await readAnswers()).toEqual([TOLD])
})

it('goes on showing what a guest has filed when a browser learns only then who they are', async () => {
  const page = await visit()
  await page.tell(TOLD)
  const query = Object.fromEntries(new URLSearchParams(openedResults()[0]?.split('?')[1]))
  const { result } = openPageSetup(useCompletePage, query)
  await vi.waitFor(() => expect(result.state.isVerified).toBe(true))
  becomeKnown()
  // Checked right after the change and again after a new look, as either could drop the result.
  expect(result.state.isVerified).toBe(true)
  await result.verify()
  expect(result.state.isVerified).toBe(true)
  expect(page.state.session.phase).toBe('complete')
})
