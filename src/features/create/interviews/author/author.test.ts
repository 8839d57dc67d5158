/*
 * Runs an interview owner's pages against a test phone: inviting relatives, listing interviews and
 * reading what came back. Faults are ordered from the service for a path and a number of calls, so
 * a test can lose a request or an answer and then watch the page recover. Invitations are counted
 * both as requests sent and as records at the service, since a lost answer makes the two differ.
 * The last group of tests needs no page and checks the pure mapping of records to views.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { getConsumerSession } from '@/api/consumer-auth'
import type { FaultOrder } from '../../../../../service/fault-orders'
import { accessTokenOf } from '../../../../../tests/support/account-app'
import { openCreationPhone, type CreationPhone } from '../../../../../tests/support/creation-phone'
import { closePageSetups, openPageSetup } from '../../../../../tests/support/page-setup'
import type { InterviewRecord } from '../interview-records'
import { interviewReturnItem, interviewSummary } from './interview-returns'
import { myInterviewItems, readMyInterviewsTab } from './my-interviews'
import { useInvitePage } from './use-invite-page'
import { useOwnInterviews } from './use-own-interviews'

const INTERVIEWS = '/api/v1/interviews'
const INTERVIEW = `${INTERVIEWS}/interview-umbrella`

let phone: CreationPhone
beforeEach(async () => {
  phone = await openCreationPhone()
})
afterEach(() => {
  closePageSetups()
  phone.close()
})

const order = (fault: FaultOrder) => phone.call('/dev/faults', fault)
/**
 * Counts requests sent, failed ones included, not invitations that came into being.
 */
const invitationsMade = () => phone.sent.filter(({ path }) => path === `${INTERVIEW}/invites`).length

/**
 * Returns once the first read is over, whether it succeeded or not, so a test that wants the
 * failure can look at it right away.
 */
async function openForm(options: Record<string, string> = { interviewId: 'interview-umbrella' }) {
  const page = openPageSetup(useInvitePage, options)
  const { view } = page.result
  const isRead = () => vi.waitFor(() => expect(view.value.phase).not.toBe('loading'))
  await isRead()
  // A function, because the sharing payload changes after each send or close and a copied value
  // would be out of date.
  return { ...page, ...page.result, isRead, shared: () => page.result.sharing.payload.value }
}

it('shares an invitation that a guest can open, and makes no second one to show it again', async () => {
  const form = await openForm()
  await form.send()
  const shared = form.shared()
  expect(shared).toMatchObject({
    title: '外婆的红雨伞',
    subtitle: '我想邀请您参与「外婆的红雨伞」采访。提交内容仅回流给发起者。',
  })
  // The link carries nothing but the invitation's id, and the id taken from it must open an active
  // invitation at the service.
  const link = new URL(shared?.shareUrl ?? '')
  expect([link.pathname, [...link.searchParams.keys()]]).toEqual(['/pages/h5/h5-accept', ['inviteId']])
  const invite = await phone.call(`/api/v1/interview-invites/${link.searchParams.get('inviteId')}`)
  expect(invite).toMatchObject({ title: '外婆的红雨伞', inviteState: 'active' })

  form.sharing.close()
  form.pickFriends()
  // Closing the sheet keeps the invitation: picking friends shows the same link, and the count of
  // requests stays at 1.
  expect([form.shared()?.shareUrl, invitationsMade()]).toEqual([link.href, 1])
})

/**
 * Three ways to fail: the request never arrives, the answer gets lost on its way back, or the
 * service refuses. The page has to cope with each alike.
 */
const BREAKS = [
  ['drop-request', { does: 'drop-request' }],
  ['drop-answer', { does: 'drop-answer' }],
  ['503', { does: 'refuse', status: 503 }],
] as const

it.each(BREAKS)('tells that the interview could not be read (%s), and reads it again', async (_name, fault) => {
  // The fault holds for one call, so the later load succeeds.
  await order({ path: INTERVIEW, times: 1, ...fault })
  const form = await openForm()
  expect(form.view.value).toMatchObject({ phase: 'unread', label: '读取失败', error: '采访记录读取失败' })
  await form.load()
  expect(form.view.value).toMatchObject({ phase: 'ready', label: '发送采访邀请', error: '' })
})

const countInvitations = async () => ((await phone.call('/dev/interviewer')).invites as object[]).length

it.each(BREAKS)(
  'makes one invitation although its answer got lost (%s), and then another one',
  async (_name, fault) => {
    // The service may already hold invitations, so the test compares with this number instead of
    // zero.
    const before = await countInvitations()
    await order({ path: `${INTERVIEW}/invites`, times: 1, ...fault })
    const form = await openForm()
    await form.send()
    expect(form.shared()).toBeNull()
    expect(form.view.value).toMatchObject({ label: '发送失败，请重试', error: '发送失败', link: '' })
    // Not before it was read again: the interview may have changed.
    await form.send()
    // The second send made no request, as the form has to be read again after a failure.
    expect(invitationsMade()).toBe(1)
    await form.load()
    await form.send()
    expect(form.shared()?.shareUrl).toContain('inviteId=')
    // One more in all three cases. With 'drop-answer' the first request may already have made the
    // invitation, and the repeated send must not add another.
    expect(await countInvitations()).toBe(before + 1)
    await form.send()
    // Once an invitation has been shared, sending again is a new wish and makes a second one.
    expect(await countInvitations()).toBe(before + 2)
  },
)

it('shares an invitation again after the next one has failed, and after the interview was read anew', async () => {
  const form = await openForm()
  await form.send()
  const link = form.shared()?.shareUrl
  form.sharing.close()
  await order({ path: `${INTERVIEW}/invites`, times: 1, does: 'refuse', status: 503 })
  await form.send()
  // The first round does nothing and the second reads the interview again; after both, the earlier
  // link must still be there. The count stays at 2: one send that worked and one that was refused.
  for (const readAnew of [() => undefined, form.load]) {
    await readAnew()
    form.pickFriends()
    expect([form.shared()?.shareUrl, invitationsMade()]).toEqual([link, 2])
    form.sharing.close()
  }
})

// Without an id the button itself says that sending is impossible, while an unreadable interview
// keeps the usual label. Both show the empty form.
it.each([
  [{}, '缺少采访记录，无法发送邀请', '无法发送'],
  [{ interviewId: 'somebody-elses' }, '采访不存在或已删除', '发送采访邀请'],
])('sends no invitation for %j', async (options, error, label) => {
  const form = await openForm(options)
  expect(form.view.value).toMatchObject({ error, label, form: { title: '采访邀请', questions: [] } })
  await form.send()
  expect(form.shared()).toBeNull()
})

it('tells an owner of the interview, not of an invitation, when it was withdrawn', async () => {
  // The code could also apply to an invitation, so the test pins the wording meant for the owner.
  await order({ path: INTERVIEW, times: 1, does: 'refuse', status: 403, code: 'interview_revoked' })
  const form = await openForm()
  expect(form.view.value.error).toBe('采访已不可用，请重新读取')
})

it('says so when the interview has ended meanwhile', async () => {
  const form = await openForm({ interviewId: 'interview-wedding' })
  // The page read the interview without trouble; the end comes to light on sending and puts the
  // form back to 'unread'.
  await form.send()
  expect(form.view.value).toMatchObject({ phase: 'unread', error: '采访已结束，不能再邀请' })
})

it('forgets the form when somebody else signs in, and its link when the page is left', async () => {
  const form = await openForm()
  await form.send()
  form.hide()
  expect(form.view.value.link).toBe('')
  form.show()
  await form.isRead()
  expect(form.view.value.phase).toBe('ready')
  // Not awaited yet: the account has to change while the request is under way, so that its answer
  // arrives for somebody who has left.
  const sending = form.send()
  getConsumerSession().setSession({ accessToken: accessTokenOf('somebody') })
  await sending
  expect([form.view.value.error, form.shared()]).toEqual(['登录状态已更新，请重新读取采访记录', null])
})

const interview = (changes: Partial<InterviewRecord> = {}): InterviewRecord => ({
  interviewId: 'i1',
  title: '',
  state: 'open',
  questions: ['q1', 'q2', 'q3'].map((questionId) => ({ questionId, prompt: `${questionId}?` })),
  answers: [],
  ...changes,
})

it('shows each question with all answers to it, in the order in which they came', () => {
  // Covers a question answered twice, one with media but no text, and one answer whose question
  // isn't in the interview. q2 is left without an answer.
  const answers = [
    { questionId: 'q1', text: '妈妈说的', mediaId: null },
    { questionId: 'q3', text: '', mediaId: 'm1' },
    { questionId: 'q1', text: '舅舅说的', mediaId: null },
    { questionId: 'gone', text: '没人问过', mediaId: null },
  ]
  const { qa, ...rest } = interviewSummary(interview({ answers }))
  expect(qa.map(({ role, text }) => role + text)).toEqual([
    '问q1?',
    '答妈妈说的',
    '答舅舅说的',
    '问q2?',
    '问q3?',
    '答此回答包含媒体素材',
  ])
  // Four answers are counted although the one to 'gone' has no place among the questions above.
  expect(rest).toMatchObject({ title: '采访记录', statusLabel: '已回流', meta: '3 个问题 · 4 条回答' })
  expect(interviewReturnItem(interview())).toMatchObject({ statusLabel: '待回答', canOpenSummary: true })
})

it('sorts interviews by their state, and knows none for an unheard-of tab', () => {
  const all = ['open', 'closed', 'revoked'].map((state) => interview({ interviewId: state, state }))
  // 'closed' is a state but not a tab, so it is read as 'invited', which lists nothing. The
  // revoked interview shows up under none of the three.
  const listed = ['ongoing', 'ended', 'closed'].map((tab) =>
    myInterviewItems(all, readMyInterviewsTab(tab)).map(({ id }) => id),
  )
  expect(listed).toEqual([['open'], ['closed'], []])
})

it.each(BREAKS)('tells that there was no list (%s), and reads it again', async (_name, fault) => {
  await order({ path: INTERVIEWS, times: 1, ...fault })
  const { interviews, isLoading, failure, load } = openPageSetup(useOwnInterviews).result
  await vi.waitFor(() => expect(isLoading.value).toBe(false))
  // Null says that no list was ever read, which differs from an empty list.
  expect([interviews.value, failure.value]).toEqual([null, '请稍后重试'])
  await load()
  expect([interviews.value?.length, failure.value]).toEqual([3, ''])
})

it('keeps the list when a newer one is lost, and shows it to nobody else', async () => {
  const page = openPageSetup(useOwnInterviews)
  const { interviews, isLoading, failure, load } = page.result
  await vi.waitFor(() => expect(interviews.value).toHaveLength(3))
  await order({ path: INTERVIEWS, does: 'drop-answer', times: 1 })
  await load()
  // The failure is told beside the old list, which stays usable.
  expect([interviews.value?.length, failure.value]).toEqual([3, '请稍后重试'])

  page.hide()
  getConsumerSession().setSession({ accessToken: accessTokenOf('somebody') })
  // Checked without waiting: the former owner's list has to be gone at once, not after the next
  // read.
  expect([interviews.value, isLoading.value]).toEqual([null, true])
})
