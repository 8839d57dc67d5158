/*
 * Drives the invitee's side of a casting invitation, from acceptance through upload to the
 * completion check, against the service running in the same process. The stubbed `fetch` and the
 * tests' own helper calls both go through `carry`, which ties them to one world per test and logs
 * them in `asked`. Set-up signs in the author, makes one fresh invitation and keeps its id and
 * capability in `link`, which pages get as their query. Tests then order faults, act on a page,
 * and compare what it says with what the author's list holds. The page acts for the consumer
 * session, while helpers act for `authorToken`.
 */
import { randomUUID } from 'node:crypto'
import { mount } from '@vue/test-utils'
import { afterEach, beforeEach, expect, it, onTestFinished, vi } from 'vitest'
import { nextTick } from 'vue'
import { answer } from '../../../service/index'
import type { CastWorld } from '../../../service/cast/cast-world'
import type { FaultOrder } from '../../../service/fault-orders'
import { getConsumerSession } from '@/api/consumer-auth'
import { losses } from '@/api/own-changes'
import { openAccountApp, type AccountApp } from '../../../tests/support/account-app'
import { closePageSetups, openPageSetup } from '../../../tests/support/page-setup'
import { useCastAcceptPage } from './acceptance/use-cast-accept-page'
import CastUploadScreen from './material/CastUploadScreen.vue'
import { resolveCastCompletion } from './material/completion'
import { castSubmissionHandoff } from './material/submission'
import { uploadCastMaterial } from './material/upload-material'
import { useCastUploadPage } from './material/use-cast-upload-page'

/**
 * The author's route: a GET lists the invitations, a POST makes one, and `/review` below an
 * invitation's id judges its material.
 */
const FILM = '/api/v1/promo-videos/asset-promo-village/cast-invitations'
/**
 * Faults ordered for this pattern strike the invitee's calls. FILM begins with another path, so
 * `readAsAuthor` can still see what the service recorded while such a fault is in force.
 */
const ALL = '/api/v1/cast-invitations/*'
/**
 * Keyed by the page's method names, so that a test can look up the notice with the same word it
 * uses to call `page[action]()`.
 */
const UNANSWERED = {
  accept: { text: '接受结果未知，请回查', kind: 'warning' },
  reject: { text: '参演响应结果未知，请回查', kind: 'warning' },
}
const ACCEPTED = { text: '已接受邀请，请继续上传素材', kind: 'info' }
const DECLINED = { text: '已暂不参演', kind: 'info' }

let app: AccountApp
let world: string
/**
 * Sent as the bearer token by `call`; an empty string leaves the header out. Tests blank it before
 * they sign in somebody else, and put it back where they need the author again.
 */
let authorToken: string
let link: { invitationId: string; capability: string }
/** What the phone's picker gives next, and what is in each file. */
let picked: string
/** Browsers try once more by themselves when a connection breaks before the first byte of an answer. */
let sendsAgain: boolean
/**
 * Holds entries such as "GET /api/v1/…", without the query. It also takes the helpers' calls, so
 * set-up empties it before a test begins.
 */
const asked: string[] = []

/**
 * Takes the place of `fetch`. The signal is left out of what is passed on, so an abort in the page
 * doesn't stop the service from doing its work. A broken connection comes back as a response of
 * type "error", and leaves here as the TypeError that a real `fetch` would throw.
 */
async function carry(address: string, { signal: _signal, ...init }: RequestInit = {}): Promise<Response> {
  const headers = new Headers(init.headers)
  headers.set('x-service-world', world)
  // Logged before sending, so a test can notice a request whose answer is still on its way. A
  // repeat by `sendsAgain` adds no second entry.
  asked.push(`${init.method ?? 'GET'} ${new URL(address).pathname}`)
  // Each attempt needs a new Request, because a request's body can be read just once.
  const send = () => answer(new Request(address, { ...init, headers }), { isLocal: true })
  let response = await send()
  if (response.type === 'error' && sendsAgain) response = await send()
  if (response.type === 'error') throw new TypeError('The connection broke')
  return response
}

/**
 * A body makes it a POST, none a GET. The status isn't checked: whatever the answer has under
 * `data` is returned, so a refused step shows up later, where its result is used.
 */
async function call<T>(path: string, body?: object): Promise<T> {
  const headers = new Headers(authorToken ? { Authorization: `Bearer ${authorToken}` } : {})
  if (body) headers.set('Content-Type', 'application/json')
  const init = body ? { method: 'POST', body: JSON.stringify(body), headers } : { headers }
  return ((await (await carry(`http://localhost${path}`, init)).json()) as { data: T }).data
}
/**
 * Two steps: the development sign-in yields a refresh token, which is then exchanged for a pair of
 * tokens on the native channel. Nothing is stored here; the caller decides whether the result
 * becomes `authorToken` or the page's session.
 */
async function signInOnPhone(name: string): Promise<{ accessToken: string; refreshToken: string }> {
  const { refreshToken } = await call<{ refreshToken: string }>(`/dev/sign-in?as=${name}`)
  return call('/api/v1/auth/refresh', { refreshToken, clientChannel: 'native' })
}
/**
 * Goes through `carry` like the rest, so the fault is ordered under the same world header as the
 * requests it is meant for.
 */
const order = (fault: FaultOrder) => call('/dev/faults', fault)
const clearFaults = () => carry('http://localhost/dev/faults', { method: 'DELETE' })

interface Sent {
  invitationId: string
  state: string
  materialRevision: number
  reviewRevision: number
}
/**
 * Needs the author's token in `authorToken`. Gives undefined when the list has no invitation with
 * the id in `link`.
 */
const readAsAuthor = async (): Promise<Sent | undefined> =>
  (await call<{ items: Sent[] }>(FILM)).items.find((item) => item.invitationId === link.invitationId)

/** Opens a page as after a reload. */
async function open<Page extends { state: { isLoading: boolean } }>(setup: () => Page, query: object = link) {
  // The earlier page is closed first, so it can't react to what the next one does. The default
  // query is evaluated at each call, so a test that assigns another `link` opens that one.
  closePageSetups()
  const page = openPageSetup(setup, { ...query })
  // The first read must have settled, or a test would act on a page that doesn't know its
  // invitation yet.
  await vi.waitFor(() => expect(page.result.state.isLoading).toBe(false))
  return { ...page.result, show: page.show }
}

/**
 * The acceptance has to be finished before the upload page opens, since that page reads the
 * invitation's state as it loads.
 */
async function acceptAndOpenUpload() {
  await (await open(useCastAcceptPage)).accept()
  return open(useCastUploadPage)
}

// The order matters: the world and the stubbed `fetch` come before the first request, and the
// token is blanked so that the sign-in doesn't carry the one from the previous test.
beforeEach(async () => {
  app = openAccountApp()
  world = randomUUID()
  vi.stubGlobal('fetch', carry)
  authorToken = ''
  authorToken = (await signInOnPhone('heqingshan')).accessToken
  // The sample invitations hold files, which nobody can read in an environment with a document.
  const { tavloWorlds } = globalThis as { tavloWorlds?: Map<string, { casting?: CastWorld }> }
  // Must come after a request in this world: without an entry in the map, the assignment would
  // land on a throwaway object and the samples would stay.
  Object.assign(tavloWorlds?.get(world) ?? {}, { casting: { invitations: [] } satisfies CastWorld })
  // 86,400,000 ms are 24 hours, so the invitation can't expire during a test.
  const invitation = { roleId: '孙女', expiresAt: new Date(Date.now() + 86_400_000).toISOString() }
  const { invitationId, token } = await call<{ invitationId: string; token: string }>(FILM, invitation)
  link = { invitationId, capability: token }
  // The bytes are made from the path, so "/picked/hello.mp3" and "/picked/better.mp3" are files
  // with different contents. `choose` reads `picked` when it is called, so a test can change the
  // next choice by assigning it.
  Object.assign(window.tavloShell?.modules ?? {}, {
    files: { read: async (path: string) => new TextEncoder().encode(`ID3${path}`) },
    documents: { choose: async () => picked },
  })
  picked = '/picked/hello.mp3'
  sendsAgain = false
  // Comes last, so that tests which expect an empty log don't see the requests of the set-up. The
  // array is emptied in place because it is a constant.
  asked.length = 0
})
// The hand-off outlives a closed page, so it is cleared separately; otherwise a submission from
// one test could count as a completion in the next.
afterEach(() => {
  closePageSetups()
  castSubmissionHandoff.clear()
  app.close()
})

/**
 * Runs with the author's token, since it reads the author's friends. If the name weren't found,
 * `subjectUserId` would be undefined, JSON would drop it, and the invitation would name nobody.
 */
async function inviteLinwan() {
  const { items } = await call<{ items: { userId: string; displayName: string }[] }>(
    '/api/v1/relationships?tab=friends',
  )
  const subjectUserId = items.find(({ displayName }) => displayName === '林晚')?.userId
  const expiresAt = new Date(Date.now() + 86_400_000).toISOString()
  const made = await call<{ invitationId: string; token: string }>(FILM, { roleId: '孙女', expiresAt, subjectUserId })
  return { invitationId: made.invitationId, capability: made.token }
}

it('leads a guest whom the invitation names to the sign-in, and knows them when that comes late', async () => {
  const page = await open(useCastAcceptPage, await inviteLinwan())
  expect(page.state.isSignInWanted).toBe(true)
  await page.signIn()
  expect(app.opened.at(-1)).toContain('/pages/auth/login?gate=1')

  // Otherwise the sign-in of the invitee would be sent with the author's token. The page stays
  // open: it has to notice the new session and read the invitation again by itself.
  authorToken = ''
  getConsumerSession().setSession(await signInOnPhone('linwan'))
  await vi.waitFor(() => expect(page.state).toMatchObject({ isSignInWanted: false, isLoading: false, notice: null }))
})

it('names the work, and the wish for another file, to an actor who becomes known after the page has opened', async () => {
  link = await inviteLinwan()
  // `call` knows one token at a time, so the author's is set aside while the actor signs in, and
  // put back for the review.
  const authorsToken = authorToken
  authorToken = ''
  const actor = await signInOnPhone('linwan')
  getConsumerSession().setSession(actor)
  const sent = await acceptAndOpenUpload()
  await sent.selectVoice()
  await sent.submit()
  authorToken = authorsToken
  // A review names the revision it is based on, so that has to be read after the material was
  // sent.
  const { reviewRevision: expectedRevision } = (await readAsAuthor())!
  await call(`${FILM}/${link.invitationId}/review`, { action: 'request_reupload', reason: '听不清', expectedRevision })

  authorToken = ''
  getConsumerSession().clearSession()
  const page = await open(useCastUploadPage)
  // This title shows that the page couldn't learn the work's name without a session. Once the same
  // actor is back, it has to give way to the real one.
  expect(page.state.context.workTitle).toBe('参演作品')
  getConsumerSession().setSession(actor)
  await vi.waitFor(() => expect(page.state.reuploadReason).toBe('听不清'))
  expect(page.state.context.workTitle).not.toBe('参演作品')
})

it('shows the invitation to somebody who comes while another person is answering it', async () => {
  authorToken = ''
  getConsumerSession().setSession(await signInOnPhone('linwan'))
  const page = await open(useCastAcceptPage)
  // The delay of 200 ms keeps the answer open long enough for the account to change in between.
  await order({ path: ALL, method: 'POST', does: 'answer-late', delayMs: 200 })
  const answering = page.accept()
  // Waits until the answer has been sent. A change of account before that would test a different
  // case, in which no request is under way.
  await vi.waitFor(() => expect(asked.at(-1)).toContain('/respond'))
  getConsumerSession().setSession(await signInOnPhone('chenmo'))
  await answering
  await vi.waitFor(() => expect(page.state).toMatchObject({ isLoading: false, isBusy: false }))
})

it('says nothing of a file to whoever comes after the one who has picked it', async () => {
  authorToken = ''
  getConsumerSession().setSession(await signInOnPhone('linwan'))
  const page = await acceptAndOpenUpload()
  await page.selectVoice()
  expect(page.state.notice?.text).toBe('已选择语音，可提交')
  getConsumerSession().setSession(await signInOnPhone('chenmo'))
  // Checked without waiting: the choice and its notice must be gone as soon as the session
  // changes, not after some later read.
  expect(page.state).toMatchObject({ selection: null, notice: null })
})

// Columns: what the guest does, the fault, the state the author then sees, and what a reload
// shows. With "drop-request" the service never gets the answer and the state stays pending; with
// "drop-answer" it records it and the reply is lost.
it.each([
  ['accept', 'drop-request', 'pending', { notice: null, standing: null }],
  ['accept', 'drop-answer', 'accepted', { notice: ACCEPTED, standing: null }],
  ['reject', 'drop-request', 'pending', { notice: null, standing: null }],
  ['reject', 'drop-answer', 'rejected', { notice: null, standing: { status: '已婉拒' } }],
] as const)('tells the truth when the connection breaks (%s, %s)', async (action, does, state, afterReload) => {
  await order({ path: ALL, method: 'POST', does })
  const page = await open(useCastAcceptPage)
  await page[action]()
  // Both faults look alike from the page, so it must claim neither outcome. Even an acceptance
  // that was recorded doesn't ask for material until a reload has confirmed it.
  expect(page.state).toMatchObject({ notice: UNANSWERED[action], isMaterialWanted: false })
  expect((await readAsAuthor())?.state).toBe(state)

  const again = await open(useCastAcceptPage)
  expect(again.state).toMatchObject({ ...afterReload, isMaterialWanted: state === 'accepted' })
})

it('leaves nobody in doubt about an answer that was given offline', async () => {
  const page = await open(useCastAcceptPage)
  // With the network reported as "none", the same dropped request counts as a plain failure. In
  // the test above, without this report, it leaves the result unknown.
  Object.assign(window.tavloShell?.modules ?? {}, { network: { type: async () => 'none' } })
  await order({ path: ALL, method: 'POST', does: 'drop-request' })
  await page.accept()
  expect(page.state.notice).toEqual({ text: '操作失败，请重试', kind: 'warning' })
})

it.each([
  ['accept', ACCEPTED],
  ['reject', DECLINED],
] as const)('knows its own answer when the browser has sent it twice (%s)', async (action, notice) => {
  const page = await open(useCastAcceptPage)
  sendsAgain = true
  // The first sending is carried out but its answer is lost, and the fault is then used up. The
  // second meets an invitation that already has this answer, and the page has to take that for its
  // own success.
  await order({ path: ALL, method: 'POST', does: 'drop-answer', times: 1 })
  await page[action]()
  expect(page.state).toMatchObject({ notice, isBusy: false, isMaterialWanted: action === 'accept' })
})

it('declines nothing that was accepted in another window', async () => {
  const page = await open(useCastAcceptPage)
  // Sent around the page, which therefore still holds the invitation as unanswered when it
  // declines. The refusal has to come from the service.
  const response = { action: 'accept', capability: link.capability, authorizationConfirmed: true }
  const evidence = { authorizationEvidence: 'h5-explicit-portrait-authorization-v1' }
  await call(`/api/v1/cast-invitations/${link.invitationId}/respond`, { ...response, ...evidence })
  await page.reject()
  expect(page.state.notice).toEqual({ text: '邀请已接受，不能重复接受', kind: 'warning' })
})

it('says that somebody declines only when the author knows', async () => {
  await order({ path: ALL, method: 'POST', does: 'drop-request' })
  const page = await open(useCastAcceptPage)
  await page.reject()
  expect(page.state.notice).toEqual(UNANSWERED.reject)
  await clearFaults()
  // Reads the invitation again and sends no second refusal: it is still pending, so the notice
  // goes away. A refusal that got through would have left DECLINED instead.
  await page.retry()
  expect(page.state.notice).toBeNull()
  await page.reject()
  expect(page.state.notice).toEqual(DECLINED)
  expect((await readAsAuthor())?.state).toBe('rejected')
})

it('takes two quick taps for one acceptance', async () => {
  const page = await open(useCastAcceptPage)
  // The three calls start in the same turn, before any answer. The first one counts; the refusal
  // must not get through either.
  await Promise.all([page.accept(), page.accept(), page.reject()])
  expect(page.state.notice).toEqual(ACCEPTED)
})

// An id alone isn't enough, and neither is a full link that is marked as expired. Each case is
// decided from the query, which the empty log proves.
it.each([
  [{}, '缺少参演邀请标识', 'warning'],
  [{ invitationId: 'i1' }, '邀请缺少一次性授权凭据', 'warning'],
  [{ invitationId: 'i1', capability: 'k', simulate: 'expired' }, '邀请已过期', 'warning'],
])('opens a link with %j without asking the server', async (query, text, kind) => {
  const { state } = await open(useCastAcceptPage, query)
  expect(state.notice).toEqual({ text, kind })
  expect(asked).toEqual([])
})

it('opens older links, and leads to the upload with what they say', async () => {
  const page = await open(useCastAcceptPage, { inviteId: link.invitationId, token: link.capability })
  await page.accept()
  await page.upload()
  // The old names `inviteId` and `token` have to come out as `invitationId` and `capability`. The
  // whole address is compared, so the order of the parameters counts too.
  const query = new URLSearchParams({ ...link, role: '孙女' })
  expect(app.opened).toEqual([`navigate /pages/cast/cast-upload?${query}`])
})

it('sends the file that was picked last, and lets the result page know', async () => {
  const page = await acceptAndOpenUpload()
  expect(page.state.canSubmit).toBe(false)
  await page.selectVoice()
  picked = '/picked/better.mp3'
  await page.selectVoice()
  // Two taps before the first answer: a revision of 1 shows that the service took one upload, not
  // two.
  await Promise.all([page.submit(), page.submit()])
  expect(await readAsAuthor()).toMatchObject({ materialRevision: 1 })
  expect(page.state).toMatchObject({ notice: { text: '素材已由服务端接收', kind: 'info' }, canSubmit: false })
  // A completion is believed when its media id matches the one in the hand-off. The same query
  // with the id "other" is therefore not complete.
  const mediaId = castSubmissionHandoff.read()?.mediaId ?? ''
  const completion = { visualSeed: false, outcome: 'bound', mediaId, correlationId: null, roleName: '' }
  const { workTitle } = page.state.context
  expect(workTitle).not.toBe('参演作品')
  expect(resolveCastCompletion(completion)).toMatchObject({ realComplete: true, workTitle })
  expect(resolveCastCompletion({ ...completion, mediaId: 'other' }).realComplete).toBe(false)
})

it('knows the name of the work also when the invitation could not be read before its material was sent', async () => {
  await (await open(useCastAcceptPage)).accept()
  // Ordered after the acceptance, so that the single refusal meets the upload page's first read.
  // Later reads succeed, which lets the submission learn the title after all.
  await order({ path: ALL, method: 'GET', does: 'refuse', status: 503, times: 1 })
  const page = await open(useCastUploadPage)
  await page.selectVoice()
  await page.submit()
  expect(page.state.context.workTitle).not.toBe('参演作品')
  expect(castSubmissionHandoff.read()?.workTitle).toBe(page.state.context.workTitle)
})

it('goes on after the upload though the invitation cannot be read', async () => {
  await (await open(useCastAcceptPage)).accept()
  await order({ path: ALL, method: 'GET', does: 'refuse', status: 503, times: 1 })
  const page = await open(useCastUploadPage)
  await page.selectVoice()
  await order({ path: ALL, method: 'GET', does: 'hang' })
  // Not awaited, because the read that follows the upload hangs. The written hand-off is the sign
  // that the page went on without it, and it gets up to five seconds.
  void page.submit()
  await vi.waitFor(() => expect(castSubmissionHandoff.read()).not.toBeNull(), 5000)
})

const LOST = { text: '素材上传结果未知，请检查网络后重新提交', kind: 'warning' }
// Columns: the fault on the upload, whether reads break too, the revision the author sees, and the
// notice. While reads work, the page can look up whether the file arrived: revision 0 means
// failed, 1 means uploaded. When they break as well, both cases end in LOST.
it.each([
  ['drop-request', false, 0, { text: '素材上传失败，请检查网络', kind: 'warning' }],
  ['drop-request', true, 0, LOST],
  ['drop-answer', false, 1, { text: '素材已上传，请回查提交结果', kind: 'warning' }],
  ['drop-answer', true, 1, LOST],
] as const)(
  'says what is known of a file whose connection breaks (%s, for good: %s)',
  async (does, isForGood, materialRevision, notice) => {
    const page = await acceptAndOpenUpload()
    await page.selectVoice()
    await order({ path: ALL, method: 'POST', does })
    if (isForGood) await order({ path: ALL, method: 'GET', does: 'drop-request' })
    await page.submit()
    expect(page.state.notice).toEqual(notice)
    await clearFaults()
    expect(await readAsAuthor()).toMatchObject({ materialRevision })

    const known = materialRevision ? { text: '素材已由服务端接收', kind: 'info' } : null
    // With the faults gone, a new read settles the doubt: revision 1 gives the receipt, 0 clears
    // the notice. The picked file is kept either way, so it can be sent again without choosing it
    // anew.
    await page.retry()
    expect(page.state).toMatchObject({ notice: known, selection: { filePath: picked }, canSubmit: true })
    expect((await open(useCastUploadPage)).state.notice).toEqual(known)
  },
)

it('finds a file that the server was still taking when the connection broke', async () => {
  // `losses` is shared by the whole module, so it is put back when the test ends, also when it
  // fails.
  Object.assign(losses, { atWorkMs: 1000, lastLossMs: -Infinity })
  onTestFinished(() => void Object.assign(losses, { atWorkMs: 0, lastLossMs: -Infinity }))
  const page = await acceptAndOpenUpload()
  await page.selectVoice()
  await order({ path: ALL, method: 'POST', does: 'drop-early', times: 1 })
  await page.submit()
  expect(page.state.notice).toEqual({ text: '素材已上传，请回查提交结果', kind: 'warning' })
})

it('tells the page of the invitation when its material has arrived, and of no other', async () => {
  const page = await open(useCastAcceptPage)
  await page.accept()
  const sent = { mediaId: 'm', transportAssetId: 'c', roleName: '孙女', castSubmissionId: 'cast-1' }
  // The foreign id goes first, while the notice is still that of the acceptance; in the other
  // order, an ignored write couldn't be told from one that had an effect.
  for (const [invitationId, notice] of [
    ['another', ACCEPTED],
    [link.invitationId, { text: '素材已由服务端接收', kind: 'info' }],
  ] as const) {
    castSubmissionHandoff.write({ ...sent, invitationId })
    // The page reacts to the hand-off through Vue, so its state is looked at one tick later.
    await nextTick()
    expect(page.state.notice).toEqual(notice)
  }
  expect(page.state.isMaterialWanted).toBe(false)
})

it('opens no result over another page when somebody leaves while a file is sent', async () => {
  const page = await acceptAndOpenUpload()
  await page.selectVoice()
  const sending = page.submit()
  // Closed while the upload is under way. The submission still finishes and writes its hand-off,
  // but must not navigate, since the user is somewhere else by then.
  closePageSetups()
  await sending
  expect(castSubmissionHandoff.read()).not.toBeNull()
  expect(app.opened).toEqual([])
})

it('goes on when a file is sent again whose receipt was lost', async () => {
  const page = await acceptAndOpenUpload()
  await page.selectVoice()
  await order({ path: ALL, method: 'POST', does: 'drop-answer' })
  await page.submit()
  await clearFaults()
  // The service already holds this very file from the first attempt. Sending it again has to end
  // as a success, and the revision stays at 1.
  await page.submit()
  expect(page.state.notice).toEqual({ text: '素材已由服务端接收', kind: 'info' })
  expect(await readAsAuthor()).toMatchObject({ materialRevision: 1 })
})

it('takes no second file that never arrived for the first one', async () => {
  const page = await acceptAndOpenUpload()
  await page.selectVoice()
  await order({ path: ALL, method: 'POST', does: 'drop-answer' })
  await page.submit()
  expect(page.state.notice?.text).toBe('素材已上传，请回查提交结果')
  await clearFaults()
  picked = '/picked/better.mp3'
  await page.selectVoice()
  // The service now holds the first file while the second is lost on its way. A page that merely
  // looked for some material would report the second as uploaded.
  await order({ path: ALL, method: 'POST', does: 'drop-request' })
  await page.submit()
  expect(page.state.notice?.text).toBe('素材上传失败，请检查网络')
})

it('asks for another file when the author does, and tells what became of it', async () => {
  const page = await acceptAndOpenUpload()
  await page.selectVoice()
  await page.submit()
  const { reviewRevision: expectedRevision } = (await readAsAuthor())!
  const review = { action: 'request_reupload', reason: '听不清', expectedRevision }
  await call(`${FILM}/${link.invitationId}/review`, review)

  // Shadows the request log of the same name within this test.
  const asked = { isMaterialWanted: true, standing: { status: '需重传', text: '听不清' } }
  expect((await open(useCastAcceptPage)).state).toMatchObject(asked)
  const again = await open(useCastUploadPage)
  expect(again.state.reuploadReason).toBe('听不清')
  await again.selectVoice()
  await again.submit()
  // The same path gives the same bytes, and the service refuses them after a request for another
  // file. The new path "/picked/louder.mp3" changes the contents and is accepted.
  expect(again.state.notice).toEqual({ text: '作者要求重新上传，请更换素材后再提交', kind: 'fault' })
  picked = '/picked/louder.mp3'
  await again.selectVoice()
  await again.submit()
  expect(again.state.notice?.text).toBe('素材已由服务端接收')

  expect((await open(useCastAcceptPage)).state.standing?.status).toBe('待审核')
  // Read again, since the revision used for the first review may be out of date after it and the
  // new material.
  const { reviewRevision: latest } = (await readAsAuthor())!
  await call(`${FILM}/${link.invitationId}/review`, { action: 'accept', expectedRevision: latest })
  const { state } = await open(useCastAcceptPage)
  expect(state).toMatchObject({ standing: { status: '资料已通过' }, notice: null })
})

// Reading again can't mend a picture that isn't recognised, so a "fault" gets no button, while a
// "warning" gets one.
it.each([
  ['fault', 0],
  ['warning', 1],
] as const)('offers to read the invitation again only where that may help (%s)', (statusKind, offers) => {
  const screen = mount(CastUploadScreen, { props: { statusMessage: '照片内容无法识别', statusKind } })
  expect(screen.text()).toContain('照片内容无法识别')
  expect(screen.findAll('button').filter((button) => button.text() === '重新读取')).toHaveLength(offers)
})

it('says when the phone has no picker for sounds, and nothing when somebody changes their mind', async () => {
  const page = await acceptAndOpenUpload()
  // A picker that was closed rejects with this message, which must not be shown as a failure. The
  // two cases after it, a blank path and no picker at all, each get their own notice.
  const choose = () => Promise.reject(new Error('chooseFile:fail cancel'))
  Object.assign(window.tavloShell?.modules ?? {}, { documents: { choose } })
  await page.selectVoice()
  expect(page.state.notice).toBeNull()
  picked = ' '
  Object.assign(window.tavloShell?.modules ?? {}, { documents: { choose: async () => picked } })
  await page.selectVoice()
  expect(page.state.notice?.text).toBe('未选择有效文件')
  Object.assign(window.tavloShell?.modules ?? {}, { documents: undefined })
  await page.selectVoice()
  expect(page.state.notice?.text).toBe('当前平台不支持选择语音文件，可先上传照片')
})

it.each([
  [{}, '缺少参演邀请标识'],
  [{ invitationId: 'i1' }, '缺少参演授权凭据'],
])('sends nothing from a link with %j, and says why', async (query, text) => {
  const page = await open(useCastUploadPage, query)
  expect(page.state.notice).toEqual({ text, kind: 'warning' })
  await page.selectVoice()
  await page.submit()
  // The reason must outlast both calls: neither choosing nor submitting may replace it with a
  // notice about the file.
  expect(page.state.notice).toEqual({ text, kind: 'warning' })
  expect(asked).toEqual([])
})

const uploaded = { mediaId: 'm', invitationId: 'i', componentId: 'c' }
// Columns: status, raw body, and the fields that must match. An unreadable 502 is an invalid
// result, a 409 is told by its error code, and a success is refused when it lacks an id. In the
// last row the missing revision becomes 0 and the numeric etag null.
it.each([
  [413, '{}', { message: '素材超出大小限制', blocked: false }],
  [503, '{}', { message: '素材存储当前不可用（服务端未就绪）', blocked: true }],
  [502, '<html>', { message: '素材上传结果无效', blocked: false }],
  [409, '{"error":{"code":"cast_review_final"}}', { message: '该参演已由作者完成审核，不能再上传素材' }],
  [400, '{"error":{"message":"bad"}}', { message: '素材上传失败（HTTP 400）' }],
  [200, '{"data":{"mediaId":"m","invitationId":"i"}}', { message: 'cast_material_upload_missing_componentId' }],
  [200, '{"data":3}', { message: 'cast_material_upload_decode_failed' }],
  [200, JSON.stringify({ data: { ...uploaded, etag: 5 } }), { data: { revision: 0, etag: null } }],
])('reads an upload that is answered with %s %s', async (status, body, expected) => {
  // Replaces `carry` for this test, so no service is asked; the set-up of the next one puts it
  // back.
  vi.stubGlobal('fetch', async () => new Response(body, { status }))
  expect(await uploadCastMaterial({ ...link, filePath: '/a.mp3' })).toMatchObject(expected)
})

// No hand-off was written here, so even "bound" with a media id stays incomplete. Fields missing
// from the query keep the values in `blank`, which is why the correlation id reads "n/a".
it.each([
  [{ outcome: 'bound', mediaId: 'm' }, 'query 不得单独构造成功态；请回查服务端绑定'],
  [{ outcome: 'unknown' }, '结果未知，请回查 correlationId=n/a'],
  [{}, '尚未 finalize + 领域绑定，不能展示真实完成'],
])('believes no address that says %j', (query, statusMessage) => {
  const blank = { visualSeed: false, outcome: '', mediaId: null, correlationId: null, roleName: '外婆' }
  expect(resolveCastCompletion({ ...blank, ...query })).toMatchObject({ realComplete: false, statusMessage })
})
