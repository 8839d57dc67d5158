import { mount, type VueWrapper } from '@vue/test-utils'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { getConsumerSession } from '@/api/consumer-auth'
import { getAccountState } from '@/features/account/account-state'
import { restoreLoginIdentity } from '@/features/account/session-guard'
import { findSamplePerson } from '../../../../service/people'
import { signOut } from '../../../../tests/support/account-app'
import { openBackEnd } from '../../../../tests/support/back-end'
import { closePageSetups, openPageSetup } from '../../../../tests/support/page-setup'
import { knownReads } from '../inbox/known-reads'
import { useDirectConversation } from '../inbox/use-direct-conversation'
import ChatThread from './ChatThread.vue'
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
/** The server has more than it shows yet. */
let shownMessages: number
let readAtMs: number[]
let sentIds: string[]
let view: VueWrapper | undefined

const pass = (ms: number) => vi.advanceTimersByTimeAsync(ms)

beforeEach(async () => {
  vi.useFakeTimers({ now: START })
  ;[isOnline, latencyMs, broken, shownMessages, readAtMs, sentIds] = [true, 0, '', Infinity, [], []]
  const { send, ask, signInAs } = openBackEnd()
  vi.stubGlobal('fetch', async (address: string, init: RequestInit) => {
    const { pathname, search } = new URL(address)
    const body = init.body ? (JSON.parse(init.body as string) as Record<string, string>) : undefined
    if (pathname.endsWith('/messages') && !body) readAtMs.push(Date.now() - START)
    if (body?.clientMessageId) sentIds.push(body.clientMessageId)
    if (latencyMs) await new Promise((resolve) => setTimeout(resolve, latencyMs))
    if (!isOnline || pathname === broken) throw new TypeError('The connection broke')
    const headers = Object.fromEntries(new Headers(init.headers))
    const reply = await send(init.method ?? 'GET', `${pathname}${search}`, body, headers)
    if (body || shownMessages === Infinity) return reply
    const { data } = (await reply.json()) as { data: { items: { sequence: number }[] } }
    return Response.json({ data: { ...data, items: data.items.filter(({ sequence }) => sequence <= shownMessages) } })
  })
  const [own, friend] = [await signInAs('chenmo'), await signInAs('linwan')]
  const headers = { Authorization: `Bearer ${friend.accessToken}` }
  const participantIds = [findSamplePerson('chenmo')?.userId]
  const opened = await ask('POST', '/api/v1/conversations', { participantIds }, headers)
  conversationId = (opened as { conversationId: string }).conversationId
  fetchAsOwn = (path) => send('GET', path, undefined, { Authorization: `Bearer ${own.accessToken}` })
  friendSays = (text) =>
    ask('POST', '/api/v1/messages', { conversationId, clientMessageId: text, kind: 'text', text }, headers)
  friendInvites = () =>
    ask(
      'POST',
      '/api/v1/messages',
      { conversationId, clientMessageId: 'i', kind: 'watch_party_invite', inviteCapabilityId: 'long-gone' },
      headers,
    )
  getConsumerSession().setSession({ accessToken: own.accessToken ?? '', refreshToken: own.refreshToken ?? '' })
  restoreLoginIdentity()
})
afterEach(() => {
  view?.unmount()
  signOut()
  vi.useRealTimers()
})

async function open(id = conversationId) {
  view = mount(ChatThread, { props: { conversationId: id, shown: true } })
  await pass(0)
  return view
}

async function send(text: string): Promise<void> {
  await view?.get('input').setValue(text)
  await view?.get('form').trigger('submit')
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

it('asks less and less often while nothing can be read, and every five seconds otherwise', async () => {
  isOnline = false
  const thread = await open()
  expect(thread.text()).toContain('重新查询')
  await pass(70_000)
  expect(readAtMs).toEqual([0, 10_000, 30_000, 70_000])
  isOnline = true
  await pass(85_000)
  expect(readAtMs.slice(4)).toEqual([130_000, 135_000, 140_000, 145_000, 150_000, 155_000])
  await thread.setProps({ shown: false })
  await pass(60_000)
  expect(readAtMs).toHaveLength(10)
})

it('keeps the text of a message whose outcome is unknown, and repeats it under its id before another one leaves', async () => {
  await open()
  isOnline = false
  await send('下雨了')
  expect(view?.text()).toContain('发送结果未知，请回查后重试')
  expect(field()).toBe('下雨了')
  await send('带伞了吗')
  expect(view?.text()).toContain('上一条消息结果未知，请使用相同内容重试或等待服务端回查')
  isOnline = true
  await send('带伞了吗')
  expect([bubbles(), field()]).toEqual([['下雨了', '带伞了吗'], ''])
  expect([sentIds.length, new Set(sentIds).size]).toEqual([4, 2])
})

it('lets a refused text be changed, and finds what was being written when somebody comes back', async () => {
  await open()
  await send('不通过')
  expect([view?.text(), field()]).toEqual([expect.stringContaining('消息请求不合法'), '不通过'])
  await view?.get('input').setValue('那就算了')
  expect(view?.text()).not.toContain('消息请求不合法')
  view?.unmount()
  await open()
  expect(field()).toBe('那就算了')
})

it('waits with the next message until the last one is on the screen', async () => {
  await friendSays('在吗')
  await open()
  shownMessages = 1
  await send('在')
  expect(view?.text()).toContain('消息已获服务端确认，但回查暂时失败；可重试回查')
  await send('怎么了')
  expect([sentIds.length, field()]).toEqual([1, '怎么了'])
  await view
    ?.findAll('button')
    .find((one) => one.text() === '重新查询')
    ?.trigger('click')
  await pass(0)
  expect(view?.text()).toContain('消息已获服务端确认，但服务端回查尚未包含该消息；可再次重试回查')
  shownMessages = Infinity
  await pass(1000)
  expect(bubbles()).toEqual(['在吗', '在'])
  expect(view?.text()).not.toContain('重新查询')
})

it('has the newest of 600 messages as soon as the pages can be read, and lets an answer go before them', async () => {
  const { data } = (await (await fetchAsOwn('/api/v1/conversations')).json()) as { data: { items: Conversation[] } }
  latencyMs = 100
  await open(data.items.find(({ lastSequence }) => lastSequence === 600)?.conversationId)
  await pass(150)
  await send('我也在看')
  expect(sentIds).toHaveLength(1)
  await pass(1400)
  expect([view?.findAll('.thread-row').length, bubbles()?.at(-1)]).toEqual([601, '我也在看'])
})

it('draws nothing when a poll brings nothing', async () => {
  await friendSays('在吗')
  let changes = 0
  const observer = new MutationObserver((records) => void (changes += records.length))
  const { element } = (await open()).get('.thread')
  await pass(100)
  observer.observe(element, { attributes: true, characterData: true, childList: true, subtree: true })
  await pass(20_000)
  expect([changes, readAtMs.length]).toEqual([0, 5])
  await friendSays('在看什么')
  await pass(5000)
  expect(changes).toBeGreaterThan(0)
  observer.disconnect()
})

it('names the other one once there is a first message', async () => {
  await open()
  expect(view?.get('h1').text()).toBe('私信')
  await send('你好')
  expect(view?.get('h1').text()).toBe('林晚')
})

it('names whoever is written to for the first time', async () => {
  const { result: direct } = openPageSetup(() => useDirectConversation())
  const found = direct.find(findSamplePerson('linwan')?.userId ?? '')
  await pass(100)
  await open((await found) ?? '')
  expect(view?.get('h1').text()).toBe('林晚')
  closePageSetups()
})

it('remembers what was read when the server could not be told before the page was left', async () => {
  await friendSays('在吗')
  broken = '/api/v1/messages/read'
  await open()
  view?.unmount()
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
  expect(bubbles()).toEqual([])
})

it('shows nothing to somebody else, and begins anew when the page is opened in their name', () => {
  const { result, show } = openPageSetup(useThreadOwner, { conversationId: ' c ' })
  const ownKey = result.accountKey.value
  expect([result.conversationId, result.isShown.value, ownKey === '']).toEqual(['c', true, false])
  getAccountState().login('somebody else')
  expect(result.accountKey.value).toBe('')
  show()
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
  expect(view?.findAll('time')).toHaveLength(2)
})

it('says that an invitation is over for as long as it takes to read it', async () => {
  await friendInvites()
  const thread = await open()
  await thread.get('.thread-row__invite button').trigger('click')
  await pass(20_000)
  expect(thread.text()).toContain('共看房间或邀请已失效')
})

it('dates what was said today anew after midnight', async () => {
  await friendSays('晚安')
  const thread = await open()
  expect(thread.get('time').text()).not.toContain('昨天')
  isOnline = false
  vi.setSystemTime(START + 86_400_000)
  await pass(30_000)
  expect(thread.get('time').text()).toContain('昨天')
})
