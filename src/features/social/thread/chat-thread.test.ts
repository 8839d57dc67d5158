/*
 * Drives the chat thread against a back end that runs inside the test, on a clock that moves only
 * when a test moves it. The stubbed `fetch` passes the page's requests on to that back end, and
 * the switches `isOnline`, `latencyMs`, `broken` and `isAnswerLost` decide how a request fails. It
 * also notes when pages of messages are read and under which ids messages are sent, which is what
 * many tests compare. These variables are shared by the tests and set anew before each one.
 * `open`, `send` and `press` act as the person at the screen, while `friendSays` speaks for the
 * other side.
 */
import { mount, type VueWrapper } from '@vue/test-utils'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { effectScope } from 'vue'
import { getConsumerSession } from '@/api/consumer-auth'
import { copies } from '@/api/own-changes'
import { getAccountState } from '@/features/account/account-state'
import { restoreLoginIdentity } from '@/features/account/session-guard'
import { blockUser } from '@/features/support/block-user'
import { findSamplePerson } from '../../../../service/people'
import { signOut } from '../../../../tests/support/account-app'
import { openBackEnd } from '../../../../tests/support/back-end'
import { closePageSetups, openPageSetup } from '../../../../tests/support/page-setup'
import { refreshInboxBadge } from '../inbox/inbox-badge'
import { inboxLists } from '../inbox/inbox-lists'
import { knownReads } from '../inbox/known-reads'
import { useDirectConversation } from '../inbox/use-direct-conversation'
import ChatThread from './ChatThread.vue'
import { useChatThread } from './use-chat-thread'
import { useThreadOwner } from './use-thread-owner'

type Conversation = { conversationId: string; lastSequence: number }
const START = Date.parse('2026-12-24T12:00:00Z')

let conversationId: string
let fetchAsOwn: (path: string) => Promise<Response>
let friendSays: (text: string) => Promise<unknown>
let friendInvites: () => Promise<unknown>
let isOnline: boolean
let latencyMs: number
/** A path that always fails. */
let broken: string
/** The server takes in what is sent, but nobody hears of it. */
let isAnswerLost: boolean
/**
 * Milliseconds from `START` to each read of a page of messages, counted also when the read fails.
 */
let readAtMs: number[]
/**
 * One entry for each attempt, not for each message: a repeat adds the same id again. The size of a
 * Set of them is therefore the number of different messages.
 */
let sentIds: string[]
let view: VueWrapper | undefined

/**
 * Also lets promises settle between the timers, so `pass(0)` is enough for an answer that needs no
 * time.
 */
const pass = (ms: number) => vi.advanceTimersByTimeAsync(ms)

beforeEach(async () => {
  // The conversation is a second old when a test begins.
  vi.useFakeTimers({ now: START - 1000 })
  localStorage.clear()
  ;[isOnline, latencyMs, broken, isAnswerLost, readAtMs, sentIds] = [true, 0, '', false, [], []]
  const { send, ask, signInAs } = openBackEnd()
  vi.stubGlobal('fetch', async (address: string, init: RequestInit) => {
    const { pathname, search } = new URL(address)
    const body = init.body ? (JSON.parse(init.body as string) as Record<string, string>) : undefined
    // Sending goes to a path with the same ending, but it has a body, and so isn't counted as a
    // read.
    if (pathname.endsWith('/messages') && !body) readAtMs.push(Date.now() - START)
    if (body?.clientMessageId) sentIds.push(body.clientMessageId)
    // The wait comes before the look at `isOnline`, so a connection that breaks meanwhile still
    // fails the request.
    if (latencyMs) await new Promise((resolve) => setTimeout(resolve, latencyMs))
    if (!isOnline || pathname === broken) throw new TypeError('The connection broke')
    const headers = Object.fromEntries(new Headers(init.headers))
    const reply = await send(init.method ?? 'GET', `${pathname}${search}`, body, headers)
    // Thrown after the back end has handled the request, unlike the error above, which keeps it
    // from getting there. Reads have no body and are still answered, so a page can show what an
    // answer didn't.
    if (body && isAnswerLost) throw new TypeError('The connection broke')
    return reply
  })
  const [own, friend] = [await signInAs('chenmo'), await signInAs('linwan')]
  const headers = { Authorization: `Bearer ${friend.accessToken}` }
  const participantIds = [findSamplePerson('chenmo')?.userId]
  const opened = await ask('POST', '/api/v1/conversations', { participantIds }, headers)
  conversationId = (opened as { conversationId: string }).conversationId
  // Goes straight to the back end, past the stubbed `fetch`: it works while `isOnline` is false
  // and adds nothing to `readAtMs`.
  fetchAsOwn = (path) => send('GET', path, undefined, { Authorization: `Bearer ${own.accessToken}` })
  /** Ends when every server knows of it. */
  const friendSends = async (message: object) => {
    await ask('POST', '/api/v1/messages', { conversationId, ...message }, headers)
    // Each word of the friend thus moves the clock on by this lag, which counts in tests that
    // measure time.
    await pass(copies.lagMs)
  }
  // The text is also the message's id, so a friend's words should differ within one test.
  friendSays = (text) => friendSends({ clientMessageId: text, kind: 'text', text })
  friendInvites = () =>
    friendSends({ clientMessageId: 'i', kind: 'watch_party_invite', inviteCapabilityId: 'long-gone' })
  getConsumerSession().setSession({ accessToken: own.accessToken ?? '', refreshToken: own.refreshToken ?? '' })
  restoreLoginIdentity()
  vi.setSystemTime(START)
})
afterEach(() => {
  // Goes first, while the session and the fake clock that the thread was using are still there.
  view?.unmount()
  signOut()
  vi.useRealTimers()
})

async function open(id = conversationId) {
  view = mount(ChatThread, { props: { conversationId: id, shown: true } })
  // Lets the first read be answered before the test looks at the screen.
  await pass(0)
  return view
}

async function send(text: string): Promise<void> {
  await view?.get('input').setValue(text)
  await view?.get('form').trigger('submit')
  await pass(0)
}
async function press(name: string): Promise<void> {
  await view
    ?.findAll('button')
    .find((one) => one.text() === name)
    ?.trigger('click')
  await pass(0)
}
const bubbles = () => view?.findAll('.thread-row__bubble').map((one) => one.text())
const field = () => view?.get('input').element.value

it('asks nobody for a conversation without a name', async () => {
  const thread = await open('')
  await pass(60_000)
  expect(thread.text()).toContain('会话链接不完整，请从消息列表重新进入')
  expect(readAtMs).toEqual([])
})

it('closes once its other person is blocked, also while nobody knows who that is', async () => {
  const thread = await open()
  const userId = findSamplePerson('linwan')?.userId ?? ''
  await blockUser({ source: 'private', targetId: conversationId, userId })
  expect(thread.emitted('blocked')).toHaveLength(1)
})

it('asks less and less often while nothing can be read, and every five seconds otherwise', async () => {
  isOnline = false
  const thread = await open()
  expect(thread.text()).toContain('重新查询')
  await pass(70_000)
  // The gaps are 10, 20 and 40 seconds: each failure doubles the wait.
  expect(readAtMs).toEqual([0, 10_000, 30_000, 70_000])
  isOnline = true
  await pass(85_000)
  // The next gap is 60 seconds rather than 80, so the wait stops growing at a minute. Being online
  // again doesn't shorten it here, as no "online" event is sent. From the first success at 130
  // seconds on, the gap is 5 seconds.
  expect(readAtMs.slice(4)).toEqual([130_000, 135_000, 140_000, 145_000, 150_000, 155_000])
  await thread.setProps({ shown: false })
  await pass(60_000)
  // Four failed reads and six good ones; the minute in which the thread isn't shown adds none.
  expect(readAtMs).toHaveLength(10)
})

it('has each word on the screen at the tap, and sends them on by itself, one after the other', async () => {
  await open()
  isOnline = false
  await send('下雨了')
  await send('带伞了吗')
  // Both words are on the screen and the field is empty, but one request has left: the second word
  // waits for the first.
  expect([bubbles(), field(), sentIds.length]).toEqual([['下雨了', '带伞了吗'], '', 1])
  expect(view?.text()).not.toContain('重新发送')
  await pass(1000)
  expect(view?.text()).toContain('发送结果未知，请回查后重试')
  isOnline = true
  await press('重新发送')
  // Four attempts with two ids: the repeats keep the id of their message, so the server can tell
  // them from new ones.
  expect([bubbles(), sentIds.length, new Set(sentIds).size]).toEqual([['下雨了', '带伞了吗'], 4, 2])
  await pass(1000)
  expect([bubbles(), view?.findAll('.thread-row--leaving')]).toEqual([['下雨了', '带伞了吗'], []])
})

it('sends what was written without a network as soon as there is one', async () => {
  await open()
  isOnline = false
  await send('地铁里没信号')
  // Long enough for attempts to fail. After the event no time passes, so it is the event that
  // sends the message and not a timer.
  await pass(20_000)
  isOnline = true
  window.dispatchEvent(new Event('online'))
  await pass(0)
  expect(view?.findAll('.thread-row--leaving')).toEqual([])
})

/** The session ends by itself, and the same person signs in again after some time. */
async function signInAgain(afterMs: number): Promise<void> {
  const session = getConsumerSession()
  const [accessToken = '', refreshToken] = [session.getAccessToken(), session.getRefreshToken()]
  session.clearSession()
  getAccountState().expire()
  // Comes before the wait and the new sign-in, so what is sent on after that leaves without an
  // open thread.
  view?.unmount()
  await pass(afterMs)
  isOnline = true
  session.setSession({ accessToken, refreshToken })
  restoreLoginIdentity()
  await refreshInboxBadge()
  await pass(1000)
}
/** As every server knows it. */
const fetchTexts = async (): Promise<(string | null)[]> => {
  // Moves the clock, so that a message taken in just now is in the answer.
  await pass(copies.lagMs)
  const reply = await fetchAsOwn(`/api/v1/conversations/${conversationId}/messages`)
  const { data } = (await reply.json()) as { data: { items: { text: string | null }[] } }
  return data.items.map(({ text }) => text)
}

it('sends on what was said before the session ended, each word as often as it was said, though nobody opens the talk', async () => {
  await open()
  isOnline = false
  // The two equal words are two messages and must not be merged because their text is the same.
  for (const text of ['好', '好', '走吧']) await send(text)
  await signInAgain(60_000)
  expect(await fetchTexts()).toEqual(['好', '好', '走吧'])
})

it('sends words of the day before only when they are asked for', async () => {
  // 25 hours before `START`. Setting the clock later jumps over that time without running the
  // timers in between, so the message is over a day old at the next sign-in.
  vi.setSystemTime(START - 90_000_000)
  await open()
  isOnline = false
  await send('今晚看吗')
  vi.setSystemTime(START)
  await signInAgain(60_000)
  await open()
  await send('昨晚没信号')
  // The new words have left although the older ones are held back, so these don't block the queue.
  expect([await fetchTexts(), view?.text()]).toEqual([['昨晚没信号'], expect.stringContaining('这条消息还没有发出')])
  await press('重新发送')
  // The server orders by arrival, so yesterday's words come second once they are sent.
  expect(await fetchTexts()).toEqual(['昨晚没信号', '今晚看吗'])
  expect(bubbles()).toEqual(['昨晚没信号', '今晚看吗'])
})

it('shows words once on a phone whose clock is fast', async () => {
  await open()
  // Stays on to the end, so repeats get no answer either, and a page that is read has to show that
  // the words arrived.
  isAnswerLost = true
  vi.setSystemTime(START + 300_000)
  await send('到了')
  vi.setSystemTime(START)
  await friendSays('好')
  await pass(5000)
  expect(bubbles()).toEqual(['到了', '好'])
})

it('has what was being said again when somebody signs in after their session has ended', async () => {
  await open()
  // Three states to bring back: words that the server has without the sender knowing, words that
  // never reached it, and a draft that wasn't sent. Two ids at the end mean that the first words
  // weren't sent as a new message.
  isAnswerLost = true
  await send('带伞了吗')
  isAnswerLost = false
  isOnline = false
  await send('我到了')
  await view?.get('input').setValue('等等我')
  await signInAgain(60_000)
  await open()
  await pass(1000)
  expect([bubbles(), field(), new Set(sentIds).size]).toEqual([['带伞了吗', '我到了'], '等等我', 2])
  expect(view?.findAll('.thread-row--leaving')).toEqual([])
})

it('goes on after a refusal, and puts the refused words before what is being written', async () => {
  await open()
  await send('不通过')
  await send('在吗')
  expect(view?.text()).toContain('消息请求不合法')
  await friendSays('在的')
  await pass(10_000)
  expect(bubbles()).toEqual(['不通过', '在吗', '在的'])
  await view?.get('input').setValue('明天见')
  await press('修改')
  // The refused words leave the list and stand before the draft, with a space between. Opening the
  // thread anew must find the same field.
  expect([field(), bubbles()]).toEqual(['不通过 明天见', ['在吗', '在的']])
  view?.unmount()
  await open()
  expect(field()).toBe('不通过 明天见')
})

it('calls news only what the other one has said below what is being read', async () => {
  const scope = effectScope()
  // Used without a component because the test reads `hasNews` itself. The scope takes the
  // component's place, and has to be stopped here since `afterEach` unmounts only `view`.
  const thread = scope.run(() => useChatThread(conversationId, () => true))
  await pass(0)
  thread?.sendText('在吗')
  await pass(10_000)
  expect([thread?.messages.value.length, thread?.hasNews.value]).toEqual([1, false])
  await friendSays('在的')
  await pass(10_000)
  expect(thread?.hasNews.value).toBe(true)
  scope.stop()
})

it('takes a page that shows a message for its answer, but no older one with the same words', async () => {
  await open()
  await send('好')
  // Breaks sending alone: pages are read under the path of their conversation, so they keep coming
  // and show the first "好".
  broken = '/api/v1/messages'
  await send('好')
  expect(bubbles()).toEqual(['好', '好'])
  await pass(20_000)
  // The page holds a "好", but it is the earlier one. The second must still count as not sent.
  expect(view?.findAll('.thread-row--leaving')).toHaveLength(1)
  broken = ''
  isAnswerLost = true
  await press('重新发送')
  await send('走吧')
  await pass(5000)
  isAnswerLost = false
  await pass(30_000)
  // Three messages were said, and three ids were used, however many attempts it took.
  expect([bubbles(), new Set(sentIds).size]).toEqual([['好', '好', '走吧'], 3])
})

it('opens a talk of 600 messages with one page, and reads those above it on the way up', async () => {
  const { data } = (await (await fetchAsOwn('/api/v1/conversations')).json()) as { data: { items: Conversation[] } }
  // Without a match `open` would fall back to the usual conversation, which has no 50 messages to
  // show.
  const long = data.items.find(({ lastSequence }) => lastSequence === 600)
  await inboxLists.refresh()
  latencyMs = 100
  await open(long?.conversationId)
  // A little more than one answer takes and less than two in a row, so the 50 messages must come
  // with the first request.
  await pass(110)
  expect([readAtMs.length, bubbles()?.length]).toEqual([1, 50])
  await press('加载更多消息')
  await pass(110)
  expect(bubbles()).toHaveLength(100)
})

it('draws nothing when a poll brings nothing', async () => {
  await friendSays('在吗')
  let changes = 0
  const observer = new MutationObserver((records) => void (changes += records.length))
  const { element } = (await open()).get('.thread')
  // The first drawing has to be over before the observer starts, or it would count as a change.
  await pass(100)
  observer.observe(element, { attributes: true, characterData: true, childList: true, subtree: true })
  await pass(20_000)
  // Five reads: one on opening, then one after each 5 of the 20 seconds.
  expect([changes, readAtMs.length]).toEqual([0, 5])
  await friendSays('在看什么')
  await pass(5000)
  // Shows that the observer does notice changes, so the zero above means something.
  expect(changes).toBeGreaterThan(0)
  observer.disconnect()
})

it('names the other one once there is a first message', async () => {
  await open()
  expect(view?.get('h1').text()).toBe('私信')
  await send('你好')
  await pass(copies.lagMs)
  expect(view?.get('h1').text()).toBe('林晚')
})

it('names whoever is written to for the first time', async () => {
  const { result: direct } = openPageSetup(() => useDirectConversation())
  const found = direct.find(findSamplePerson('linwan')?.userId ?? '')
  // The clock has to move before the promise is awaited, as nothing else would let a timer it
  // depends on run.
  await pass(100)
  await open((await found) ?? '')
  await pass(copies.lagMs)
  expect(view?.get('h1').text()).toBe('林晚')
  closePageSetups()
})

it('remembers what was read when the server could not be told before the page was left', async () => {
  await friendSays('在吗')
  broken = '/api/v1/messages/read'
  await open()
  view?.unmount()
  // The friend's one message has sequence 1, and it stays noted as read after the page is gone.
  expect(knownReads.unconfirmed()).toEqual([{ conversationId, throughSequence: 1 }])
})

it('shows a thread at once to whoever comes back, also without a connection', async () => {
  await friendSays('在吗')
  await open()
  view?.unmount()
  isOnline = false
  await open()
  expect(bubbles()).toEqual(['在吗'])
  getAccountState().logout()
  restoreLoginIdentity()
  view?.unmount()
  await open()
  // The connection is still off, so an empty thread shows that logging out has dropped what was
  // kept.
  expect(bubbles()).toEqual([])
})

it('shows nothing to somebody else, and begins anew when the page is opened in their name', () => {
  const { result, show } = openPageSetup(useThreadOwner, { conversationId: ' c ' })
  const ownKey = result.accountKey.value
  expect([result.conversationId, result.isShown.value, ownKey === '']).toEqual(['c', true, false])
  getAccountState().login('somebody else')
  expect(result.accountKey.value).toBe('')
  show()
  // The new key is neither empty nor the old one, so nothing kept under the old one fits it.
  expect([ownKey, '']).not.toContain(result.accountKey.value)
  closePageSetups()
})

it('writes the time above what was said after five minutes of silence', async () => {
  await friendSays('一')
  await pass(240_000)
  await friendSays('二')
  await pass(300_000)
  await friendSays('三')
  await open()
  // Above the first message and the third. The second follows after a little over four minutes and
  // gets none.
  expect(view?.findAll('time')).toHaveLength(2)
})

it('says that an invitation is over for as long as it takes to read it', async () => {
  await friendInvites()
  const thread = await open()
  await thread.get('.invite-card button').trigger('click')
  await pass(20_000)
  expect(thread.text()).toContain('共看房间或邀请已失效')
})

it('dates what was said today anew after midnight', async () => {
  await friendSays('晚安')
  const thread = await open()
  expect(thread.get('time').text()).not.toContain('昨天')
  isOnline = false
  vi.setSystemTime(START + 86_400_000)
  // Gives the page's clock time to tick. Without a connection, the new label can't come from a
  // fresh read.
  await pass(30_000)
  expect(thread.get('time').text()).toContain('昨天')
})
