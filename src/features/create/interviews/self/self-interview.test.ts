/*
 * Runs the controller and the real client against a creation phone that is opened anew for each
 * test. Faults are ordered by path ahead of the request they are to spoil, and the phone's list of
 * sent requests shows what really went out. Several controllers opened in one test share the
 * account and the kept drafts, but each has its own view and memory. One test also mounts the
 * screen on snapshots, and the last group feeds the decoder directly.
 */
import { mount } from '@vue/test-utils'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { getAccountState } from '@/features/account/account-state'
import { messages } from '@/platform/messages/message-state'
import type { FaultOrder } from '../../../../../service/fault-orders'
import { openCreationPhone, type CreationPhone } from '../../../../../tests/support/creation-phone'
import InterviewScreen from './InterviewScreen.vue'
import { decodeSelfInterview } from './self-answer-records'
import { createSelfAnswersClient } from './self-answers-client'
import { createSelfInterviewController } from './self-interview-controller'

const UMBRELLA = 'interview-umbrella'
const ANSWERS = `/api/v1/interviews/${UMBRELLA}/self-answers`
const TOLD = '是外公从供销社换来的。'

let phone: CreationPhone
let toasts: string[]

beforeEach(async () => {
  phone = await openCreationPhone()
  toasts = []
})
afterEach(() => phone.close())

const order = (fault: FaultOrder) => phone.call('/dev/faults', fault)
/**
 * Text and expected revision of each request to the first question's answer path. Comparing the
 * whole list also catches a request too many.
 */
const sentAnswers = () =>
  phone.sent
    .filter(({ path }) => path === `${ANSWERS}/question-1`)
    .map(({ body }) => [body.text, body.expectedAnswerRevision])

/**
 * Makes a new controller and waits for its first load. A second call stands for another visit or
 * another device, because it knows nothing of the first one's view.
 */
async function open(interviewId = UMBRELLA) {
  const account = getAccountState()
  const readScope = () => ({ accountId: account.getAccountId(), sessionGeneration: account.getSessionGeneration() })
  const controller = createSelfInterviewController(createSelfAnswersClient(), readScope, undefined, (text) =>
    toasts.push(text),
  )
  await controller.load(interviewId)
  return {
    ...controller,
    draft: () => {
      const { drafts, activeQuestionId } = controller.snapshot()
      return drafts.get(activeQuestionId)
    },
    answer: () => controller.snapshot().interview?.questions[0]?.answer?.text,
    // The order matters: editing takes the confirmation back, so it has to come before confirming.
    async tell(text: string): Promise<void> {
      controller.edit(text)
      controller.confirm(true)
      await controller.submit()
    },
  }
}

it('takes an answer only once its author has confirmed it, and a better one after it', async () => {
  const page = await open()
  page.edit(TOLD)
  // Nothing has been confirmed yet, so this must not send anything.
  await page.submit()
  expect(sentAnswers()).toEqual([])
  // The space and the line break around the words are gone from both the request and the draft.
  await page.tell(` ${TOLD}\n`)
  expect(page.draft()).toMatchObject({ text: TOLD, confirmed: false, revision: 1, message: '这一题的回答已提交。' })
  // The first answer has made revision 1, so this one must name 1 as the revision it replaces.
  await page.tell('更好的')
  expect([page.answer(), sentAnswers()]).toEqual([
    '更好的',
    [
      [TOLD, 0],
      ['更好的', 1],
    ],
  ])
})

/**
 * Each of these spoils a single request, so a later one to the same path gets through. Spread into
 * a fault, they leave only the kind of failure to add.
 */
const PUT = { path: `${ANSWERS}/question-1`, times: 1 }
const READ = { path: ANSWERS, times: 1 }

// `arrives` tells whether the answer has reached the server. A lost reply is cleared up by the
// reading that follows it. A lost request leaves the answer pending, as reading finds nothing. In
// the third case that reading is lost too, and only the later check by hand finds the answer.
it.each<[what: string, faults: FaultOrder[], message: string, arrives: boolean]>([
  ['the reply', [{ ...PUT, does: 'drop-answer' }], '已核对，这一题的回答已提交。', true],
  ['the answer', [{ ...PUT, does: 'drop-request' }], '尚未确认本次提交结果，请继续核对；不会自动再次提交。', false],
  [
    'the reply, and the question after it',
    [
      { ...PUT, does: 'drop-answer' },
      { ...READ, does: 'drop-request' },
    ],
    '提交结果待确认，网络恢复后请核对结果。',
    true,
  ],
])('never sends an answer twice when %s is lost', async (_what, faults, message, arrives) => {
  const page = await open()
  for (const fault of faults) await order(fault)
  await page.tell(TOLD)
  expect(page.draft()).toMatchObject({ busy: false, message })
  // While the answer is pending, the edit is ignored. Once it is found, the edit takes effect but
  // is unconfirmed. Either way this submit sends nothing, so the list below still holds one
  // request.
  page.edit('换一句')
  await page.submit()
  await page.check()
  expect([page.draft()?.pending === null, page.answer()]).toEqual([arrives, arrives ? TOLD : undefined])
  expect(sentAnswers()).toEqual([[TOLD, 0]])
})

// A refusal is a known result, unlike a lost reply. Nothing stays pending, and the same words may
// go out again.
it('can be sent again after too many requests', async () => {
  const page = await open()
  await order({ ...PUT, does: 'refuse', status: 429 })
  await page.tell(TOLD)
  expect(page.draft()).toMatchObject({ text: TOLD, pending: null, busy: false })
  await page.tell(TOLD)
  expect(page.answer()).toBe(TOLD)
})

it('keeps what was typed when another phone has answered meanwhile', async () => {
  const [page, other] = [await open(), await open()]
  // Both controllers have loaded the question without an answer. This one makes revision 1, so the
  // next submission, which still expects 0, meets a conflict.
  await other.tell('先到的')
  await page.tell(TOLD)
  expect(page.draft()).toMatchObject({ text: TOLD, message: '回答已更新，请读取最新回答后核对并重新确认。' })
  // Reading moves the draft from revision 0 to 1 and clears its tick but leaves the words. The
  // next submission then expects 1 and is accepted.
  await page.load(UMBRELLA)
  const message = '已读取最新回答，请核对后重新确认提交。'
  expect(page.draft()).toMatchObject({ text: TOLD, revision: 1, confirmed: false, message })
  await page.tell(TOLD)
  expect(page.answer()).toBe(TOLD)
})

it('leaves an author their words when a relative was the first to answer', async () => {
  const page = await open()
  const screen = mount(InterviewScreen, { props: { view: page.snapshot() } })
  // With both the request and the reading after it lost, the author's words stay pending while the
  // relative answers.
  await order({ ...PUT, does: 'drop-request' })
  await order({ ...READ, does: 'drop-request' })
  await page.tell(TOLD)
  const { token } = await phone.call('/api/v1/interview-invites/invite-open/exchange', {})
  const ids = { invitationId: 'filed-invite-open', interviewId: UMBRELLA, questionId: 'question-1' }
  const theirs = { clientRequestId: 'iv-0123456789abcdef', text: '我先答。', authorizationConfirmed: true }
  await phone.call('/api/v1/invites/interviews/answers', { ...ids, ...theirs, capability: token })
  await page.check()
  await screen.setProps({ view: page.snapshot() })
  expect(screen.text()).toContain(`待确认的本人回答${TOLD}`)

  // A new controller has no pending submission, only the words kept on the phone. They have to
  // appear beside the relative's answer, with a way to copy them.
  const again = await open()
  await screen.setProps({ view: again.snapshot() })
  expect(screen.text()).toMatch(new RegExp(`当前已有回答我先答。未提交的本人回答${TOLD}复制回答$`))
  const copy = screen.findAll('button').find((button) => button.text() === '复制回答')
  await copy?.trigger('click')
  expect(screen.emitted('copy')).toEqual([[TOLD]])
})

// The first controller's draft still holds its own answer of revision 1 when the second has made
// revision 2. After closing, that old text must not pass for unsent words, so the draft takes up
// the newest answer.
it('takes no older answer for words that were never sent when the interview has closed', async () => {
  const [page, other] = [await open(), await open()]
  await page.tell(TOLD)
  await other.load(UMBRELLA)
  await other.tell('更好的')
  const { fetch } = globalThis
  // Closes the questions in each reply from here on. It has to come after both answers, which need
  // open questions.
  vi.stubGlobal('fetch', async (...request: Parameters<typeof fetch>) => {
    const text = await (await fetch(...request)).text()
    return new Response(text.replaceAll('"canAnswer":true', '"canAnswer":false'))
  })
  await page.load(UMBRELLA)
  expect([page.answer(), page.draft()?.text]).toEqual(['更好的', '更好的'])
})

// The server stores the first request but its reply is lost, and the stub repeats it with the same
// expected revision 0. The page must end at revision 1 with the ordinary success message, not with
// a conflict or a second revision.
it('knows its own answer again when the phone has sent it twice', async () => {
  const page = await open()
  await order({ ...PUT, does: 'drop-answer' })
  const { fetch } = globalThis
  vi.stubGlobal('fetch', async (...request: Parameters<typeof fetch>) => {
    try {
      return await fetch(...request)
    } catch {
      return fetch(...request)
    }
  })
  await page.tell(TOLD)
  expect(page.draft()).toMatchObject({ text: TOLD, revision: 1, pending: null, message: '这一题的回答已提交。' })
})

it('tells of a refused answer by the name of its interview once its author looks at another question', async () => {
  const page = await open()
  await order({ ...PUT, does: 'refuse', status: 422 })
  // Not awaited yet: the words are typed, confirmed and handed to submit before the next line
  // moves to the other question.
  const telling = page.tell(TOLD)
  page.question('question-2')
  await telling
  expect(messages.state.toast?.text).toBe('《外婆的红雨伞》：本次未能提交，请核对采访状态与回答后重试。')
  // The toast state is shared between tests, so it is cleared for the next one.
  messages.hideToast()
})

// The author leaves while the answer is on its way. If it arrived, they are told nothing. If it
// did not, the toast names the interview and asks them to come back and check.
it.each([
  ['drop-answer', undefined],
  ['drop-request', '《外婆的红雨伞》：提交结果待确认，请重新进入核对'],
] as const)('looks for an answer whose author has left before it tells them anything: %s', async (does, text) => {
  const page = await open()
  await order({ ...PUT, does })
  const telling = page.tell(TOLD)
  page.reset()
  await telling
  expect(messages.state.toast?.text).toBe(text)
  messages.hideToast()
})

it('keeps drafts while another interview is looked at, and when the app is closed', async () => {
  const page = await open()
  page.edit(TOLD)
  await page.load('interview-night-train')
  expect(page.draft()?.text).toBe('')
  await page.load(UMBRELLA)
  expect(page.draft()?.text).toBe(TOLD)
  // The reset empties the controller's drafts, so what the next one shows can only come from what
  // was kept on the phone.
  page.reset()
  expect((await open()).draft()).toMatchObject({ text: TOLD, message: '' })
})

// The first words were typed before there was an answer, and must not stand in for the one given
// since.
it('asks again whether an answer from before still fits, once there is another one', async () => {
  const page = await open()
  page.edit(TOLD)
  page.reset()
  const other = await open()
  await other.tell('先到的')
  expect((await open()).draft()?.text).toBe('先到的')
  await order({ ...PUT, does: 'drop-answer' })
  await order({ ...READ, does: 'drop-request' })
  // This arrives as revision 2, though the sender never learns of it. A new controller reads the
  // same words back as the answer, so no warning and nothing pending may remain.
  await other.tell(TOLD)
  expect((await open()).draft()).toMatchObject({ text: TOLD, revision: 2, message: '', pending: null })
})

// A 503 says nothing about access, so the content stays and a toast tells of it. A 404 means the
// interview is gone for this user, so the screen is emptied.
it('keeps the interview on the screen when it can only not be read anew', async () => {
  const page = await open()
  await order({ ...READ, does: 'refuse', status: 503 })
  await page.load(UMBRELLA)
  expect([page.snapshot().error, toasts]).toEqual(['', ['暂时无法刷新采访，已保留当前内容。']])
  await order({ ...READ, does: 'refuse', status: 404 })
  await page.load(UMBRELLA)
  expect(page.snapshot()).toMatchObject({ interview: null, error: '当前会话或采访权限已失效，请重新选择采访。' })
})

it('shows no failure of the interview before beside the list that came after it', async () => {
  const page = await open()
  // The delay lets the refusal of the answer come first. Its error must be gone once the list is
  // shown.
  await order({ path: '/api/v1/interviews', times: 1, does: 'answer-late', delayMs: 50 })
  await order({ ...PUT, does: 'refuse', status: 404 })
  await Promise.all([page.tell(TOLD), page.load()])
  expect(page.snapshot()).toMatchObject({ error: '', interview: null, items: [{}, {}, {}] })
})

// The reply belongs to the account that sent it. By the time it arrives the scope names another
// one, so it must not reach the view.
it('drops an answer that comes after somebody else has signed in', async () => {
  const page = await open()
  const telling = page.tell(TOLD)
  getAccountState().login('somebody')
  await telling
  expect(page.answer()).toBeUndefined()
})

/**
 * A valid question and a valid answer. Each case below spoils one thing, so the error can only
 * come from that.
 */
const question = { questionId: 'q1', prompt: '?', canAnswer: true, blockedReason: null, answer: null }
const answer = {
  answerId: 'a1',
  interviewId: 'i1',
  questionId: 'q1',
  revision: 1,
  text: '',
  mediaId: null,
  isSelf: true,
  authorizationConfirmed: true,
}

it.each([
  ['two questions of one id', [question, question]],
  ['an answer to another question', [{ ...question, answer: { ...answer, questionId: 'q2' } }]],
  ['half a revision', [{ ...question, answer: { ...answer, revision: 1.5 } }]],
  ['no word of an answer', [{ ...question, answer: undefined }]],
])('believes no interview with %s', (_what, questions) => {
  const reply = { interviewId: 'i1', title: '', state: 'open', questions }
  expect(() => decodeSelfInterview(reply, 'i1')).toThrow('interview_decode_failed')
})
