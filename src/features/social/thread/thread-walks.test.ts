import { afterAll, afterEach, beforeAll, beforeEach, expect, it, vi } from 'vitest'
import { decodeConversationPage } from '../inbox/inbox-pages'
import { findSamplePerson } from '../../../../service/people'
import { openBackEnd } from '../../../../tests/support/back-end'
import { createChance, seedsOr, type Chance } from '../../../../tests/support/chance'
import { openTalkingPhone, type TalkingPhone } from '../../../../tests/support/talking-phone'

const NAMES = ['linwan', 'chenmo'] as const
/** Write, send, refresh, turn the phone away or back, leave, and kill the app. */
const DEEDS = Array.from('wwwwssssssssrhhlk')
const REFUSED = '不通过'
const MESSAGES = '/api/v1/messages'

const phones: TalkingPhone[] = []
beforeAll(async () => {
  for (const _name of NAMES) phones.push(await openTalkingPhone())
})
afterAll(() => void vi.resetModules())
beforeEach(() => vi.useFakeTimers({ now: Date.parse('2026-12-24T12:00:00Z') }))
afterEach(() => {
  for (const phone of phones) phone.close()
  vi.useRealTimers()
})

const pass = (ms: number) => vi.advanceTimersByTimeAsync(ms)
const pause = (ms: number) => new Promise((resolve) => setTimeout(resolve, ms))

/** Somebody has tapped "send". */
interface Said {
  phone: TalkingPhone
  text: string
  /** It has left the phone. Another one may have had to go first. */
  hasLeft?: boolean
  /** The phone was killed, or somebody else signed in, before it had arrived. */
  isForgiven?: boolean
}

function openDay(chance: Chance) {
  const backEnd = openBackEnd()
  const network = { lossRate: chance.pick([0.05, 0.2, 0.4, 0.7]) ?? 0 }
  const said: Said[] = []
  let lastSendMs = 0

  vi.stubGlobal('fetch', async (address: string, init: RequestInit) => {
    const { pathname, search } = new URL(address, 'http://localhost')
    const headers = Object.fromEntries(new Headers(init.headers))
    const body = init.body ? (JSON.parse(init.body as string) as Record<string, string>) : undefined
    if (pathname === MESSAGES) {
      lastSendMs = Date.now()
      for (const one of said) if (one.text === body?.text) one.hasLeft = true
    }
    const reach = () => backEnd.send(init.method ?? 'GET', `${pathname}${search}`, body, headers)
    const isGivenUp = new Promise<never>((_resolve, reject) => {
      init.signal?.addEventListener('abort', () => reject(new DOMException('given up', 'AbortError')))
    })
    const carry = async (): Promise<Response> => {
      const luck = chance.isIn(network.lossRate) ? chance.pick(['call', 'answer', 'hangs', 'late']) : 'fine'
      await pause(chance.pick([20, 80, 300, 1500]) ?? 0)
      if (luck === 'late') await pause(20_000)
      if (luck === 'hangs') return new Promise(() => undefined)
      if (luck === 'call') throw new TypeError('The connection broke')
      const reply = await reach()
      if (luck === 'answer') throw new TypeError('The connection broke')
      return reply
    }
    const carried = carry()
    carried.catch(() => undefined)
    return Promise.race([carried, isGivenUp])
  })
  return { backEnd, network, said, lastSendMs: () => lastSendMs }
}

async function live(seed: number): Promise<string[]> {
  const chance = createChance(seed)
  const { backEnd, network, said, lastSendMs } = openDay(chance)
  const ids = NAMES.map((name) => findSamplePerson(name)?.userId ?? '')
  const signIn = async (place: number): Promise<void> => {
    const session = (await backEnd.signInAs(NAMES[place] ?? '')) as { accessToken: string; refreshToken: string }
    phones[place]?.signIn(ids[place] ?? '', session)
  }
  await Promise.all(NAMES.map((_name, place) => signIn(place)))
  const ask = (place: number, method: string, path: string, body?: object) =>
    backEnd.ask(method, path, body, { Authorization: `Bearer ${phones[place]?.accessToken}` })
  const { conversationId } = (await ask(0, 'POST', '/api/v1/conversations', { participantIds: [ids[1]] })) as {
    conversationId: string
  }
  const faults: string[] = []

  /** How far the thread has stood on each one's screen. */
  const seen = NAMES.map(() => 0)
  const readRow = async (place: number) => {
    const page = decodeConversationPage(await ask(place, 'GET', '/api/v1/conversations'))
    const rows = page.ok ? [...page.data.items, ...page.data.strangerItems] : []
    const all = rows.reduce((sum, { unreadCount }) => sum + unreadCount, 0)
    const row = rows.find((one) => one.conversationId === conversationId)
    return { last: row?.lastSequence ?? 0, read: row?.readThroughSequence ?? 0, unread: row?.unreadCount ?? 0, all }
  }
  const others = await Promise.all(
    NAMES.map(async (_name, place) => {
      const notices = (await ask(place, 'GET', '/api/v1/notifications?limit=100')) as { items: { readAt: unknown }[] }
      return (await readRow(place)).all + notices.items.filter(({ readAt }) => readAt === null).length
    }),
  )

  async function look(): Promise<void> {
    for (const [place, phone] of phones.entries()) {
      const shown = phone.isShown() ? (phone.thread()?.thread.value.lastSequence ?? 0) : 0
      const most = (seen[place] = Math.max(seen[place] ?? 0, shown))
      const { last, read } = await readRow(place)
      if (read > most) faults.push(`${read} read, ${most} seen`)
      const unread = (others[place] ?? 0) + phone.countUnread(conversationId, last)
      if (phone.badge() > unread) faults.push(`${phone.badge()} on the badge, ${unread} unread`)
    }
  }

  async function tapSend(phone: TalkingPhone): Promise<void> {
    const thread = phone.thread()
    const text = thread?.draft.value.trim()
    if (!thread || !text || !thread.canSend.value) return
    said.push({ phone, text })
    thread.sendText(text)
    await pass(0)
    if (lastSendMs() !== Date.now()) faults.push(`"${text}" waits`)
  }

  let count = 0
  async function doAnything(phone: TalkingPhone, place: number): Promise<void> {
    const thread = phone.thread()
    const luck = chance.pick(DEEDS)
    if (!thread) return phone.enter(conversationId)
    if (luck === 'w') thread.draft.value = `${NAMES[place]} ${(count += 1)}${chance.isIn(0.05) ? REFUSED : ''}`
    if (luck === 's') await tapSend(phone)
    if (luck === 'r') thread.refresh()
    if (luck === 'h') phone.show(!phone.isShown())
    if (luck === 'l') phone.leave()
    if (luck === 'k' && chance.isIn(0.3)) {
      for (const one of said) if (one.phone === phone) one.isForgiven = true
      await signIn(place)
    }
  }

  for (let step = 0; step < 120; step += 1) {
    const place = chance.isIn(0.5) ? 0 : 1
    const phone = phones[place]
    if (phone) await doAnything(phone, place)
    await look()
    await pass(chance.pick([0, 100, 700, 3000]) ?? 0)
    await look()
  }

  network.lossRate = 0
  for (const phone of phones) {
    if (!phone.thread()) phone.enter(conversationId)
    phone.show(true)
  }
  for (let step = 0; step < 30; step += 1) {
    for (const phone of phones) {
      const thread = phone.thread()
      if (thread?.status.value === '消息请求不合法') thread.draft.value = ''
      await tapSend(phone)
      if (thread?.status.value) thread.refresh()
    }
    await pass(3000)
    await look()
  }

  const { items } = (await ask(0, 'GET', `/api/v1/conversations/${conversationId}/messages?limit=100`)) as {
    items: { text: string }[]
  }
  const texts = items.map(({ text }) => text)
  const timesOf = (text: string): number => texts.filter((one) => one === text).length
  for (const { text, hasLeft, isForgiven } of said) {
    const times = timesOf(text)
    const wanted = hasLeft && !isForgiven && !text.includes(REFUSED) ? 1 : 0
    if (times > 1 || times < wanted) faults.push(`"${text}" stands ${times} times`)
  }
  for (const [place, phone] of phones.entries()) {
    const thread = phone.thread()
    const shown = thread?.thread.value.items.map(({ text }) => text)
    if (shown?.join() !== texts.join()) faults.push(`${NAMES[place]} sees ${shown?.length} of ${texts.length}`)
    if (!thread?.canSend.value || thread.status.value)
      faults.push(`${NAMES[place]} can't write: ${thread?.status.value}`)
  }
  for (const [place, phone] of phones.entries()) {
    await Promise.all([phone.refreshBadge(), pass(20_000)])
    if (phone.badge() !== others[place]) faults.push(`${phone.badge()} on the badge in the end, not ${others[place]}`)
  }
  return faults
}

// After a change to how a thread is written and read, let some thousand others walk: SEEDS=1000-5000
it.each(seedsOr([1, 2, 3, 4, 5, 6, 7, 8]))(
  'holds each message once, whatever two people do while calls get lost (%s)',
  async (seed) => {
    expect(await live(seed), `seed ${seed}`).toEqual([])
  },
)
