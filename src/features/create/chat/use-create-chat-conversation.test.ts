import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import type { ConversationApi, CreateChatConversation } from './conversation/conversation-types'
import { CHAT_ID, createTestInterviewer, REPLY, type TestInterviewer } from './conversation/test-interviewer'
import { readComposerDraft } from './records/composer-draft'
import { createChatWindowScope } from './records/chat-window-scope'
import { useCreateChatConversation } from './use-create-chat-conversation'

const TEXT = '外婆的信是在阁楼上找到的。'
let owner = 'user-0'
let phones: Phone[] = []

interface Phone {
  chat: CreateChatConversation
  /** The app is gone at once: nothing that it had begun goes on. */
  kill(): void
}

async function openPhone(server: TestInterviewer): Promise<Phone> {
  let isAlive = true
  const delivery = Object.fromEntries(
    Object.entries(server.api).map(([name, call]) => [
      name,
      (...args: never[]) => (isAlive ? Reflect.apply(call, undefined, args) : new Promise(() => undefined)),
    ]),
  ) as unknown as ConversationApi
  const chat = useCreateChatConversation({
    delivery,
    windowScope: createChatWindowScope(),
    principalKeyResolver: async () => owner,
  })
  const phone = {
    chat,
    kill() {
      isAlive = false
      vi.clearAllTimers()
    },
  }
  phones.push(phone)
  const restored = chat.restore().catch(() => undefined)
  await vi.advanceTimersByTimeAsync(500)
  await restored
  return phone
}

/** What the user sees: each row, with what it says about itself and what a tap does. */
const look = ({ chat }: Phone): string[] =>
  chat.messages.value.map(({ role, content, status, showThinking }) => {
    const tail = status ? ` [${status.label}${status.action ? `→${status.action}` : ''}]` : ''
    return `${role === 'user' ? '我' : '记者'}：${content}${showThinking ? '…' : ''}${tail}`
  })

const seconds = (count: number) => vi.advanceTimersByTimeAsync(count * 1000)

beforeEach(() => {
  vi.useFakeTimers({ now: new Date('2026-05-01T08:00:00Z') })
  // The journal keeps its records in memory too.
  owner = `user-${Number(owner.slice(5)) + 1}`
})

afterEach(() => {
  for (const { chat } of phones) chat.dispose()
  phones = []
  localStorage.clear()
  vi.useRealTimers()
})

it('sends a text and shows its reply while it is written', async () => {
  const server = createTestInterviewer()
  const phone = await openPhone(server)
  const sent = phone.chat.send(TEXT)
  await vi.advanceTimersByTimeAsync(0)
  expect(look(phone)).toEqual([`我：${TEXT} [发送中…]`])
  await seconds(1)
  expect(look(phone)).toEqual([`我：${TEXT}`, expect.stringMatching(/^记者：后来.*…$/)])
  expect(phone.chat.isAIThinking.value).toBe(true)
  await seconds(3)
  expect(await sent).toBe(true)
  expect(look(phone)).toEqual([`我：${TEXT}`, `记者：${REPLY}`])
  expect(server.countOf(TEXT)).toBe(1)
})

const MINE = `我：${TEXT}`
const ANSWER = `记者：${REPLY}`
const RESERVED = '未查到发送记录，内容已保留，可重新发送'

interface World {
  server: TestInterviewer
  phone: Phone
  /** Sends the text and lets some time pass. */
  send(secondsLater: number): Promise<void>
}

interface Breakage {
  happens(world: World): Promise<unknown>
  /** What stands on the screen afterwards. */
  seen: string[]
  /** How often the server holds the message then. */
  stored: number
  /** What is in the composer. */
  draft?: string
}

/** The app is started again with what the phone has kept. */
async function restart(world: World): Promise<void> {
  world.phone.kill()
  world.phone = await openPhone(world.server)
}

async function hideAndShow({ phone }: World, secondsAway: number): Promise<void> {
  phone.chat.interruptStream('page-hide')
  await seconds(secondsAway)
  const restored = phone.chat.restore()
  await seconds(1)
  await restored
}

const BREAKAGES: Record<string, Breakage> = {
  'there is no network': {
    async happens({ server, send }) {
      server.setOnline(false)
      await send(1)
    },
    seen: [`${MINE} [未发送，内容已保留→resend]`],
    stored: 0,
  },
  'the reservation is lost': {
    happens({ server, send }) {
      server.breaks.reserve = 'lost'
      return send(1)
    },
    seen: [`${MINE} [未发送，内容已保留→resend]`],
    stored: 0,
  },
  'the message is lost after its reservation': {
    happens({ server, send }) {
      server.breaks.post = 'lost'
      return send(10)
    },
    seen: [`${MINE} [${RESERVED}→resend]`],
    stored: 0,
  },
  'only the answer to the message is lost': {
    happens({ server, send }) {
      server.breaks.post = 'unanswered'
      return send(5)
    },
    seen: [MINE, ANSWER],
    stored: 1,
  },
  'the server takes more than a minute': {
    happens({ server, send }) {
      server.breaks.post = 'late'
      return send(61)
    },
    seen: [`${MINE} [暂未获取最新回复状态→reload]`],
    stored: 0,
  },
  'the server refuses': {
    happens({ server, send }) {
      server.breaks.post = 'refused'
      return send(1)
    },
    seen: [`${MINE} [积分不足，内容已保留]`],
    stored: 0,
  },
  'the reply breaks off': {
    happens({ server, send }) {
      server.breaks.stream = 'cut'
      return send(5)
    },
    seen: [MINE, ANSWER],
    stored: 1,
  },
  'the network goes for twenty seconds in the middle of the reply': {
    async happens({ server, send }) {
      await send(1)
      server.setOnline(false)
      await seconds(20)
      server.setOnline(true)
      await seconds(15)
    },
    seen: [MINE, ANSWER],
    stored: 1,
  },
  'the reply falls silent': {
    happens({ server, send }) {
      server.breaks.stream = 'silent'
      return send(32)
    },
    seen: [MINE, ANSWER],
    stored: 1,
  },
  'the page is hidden during the reply': {
    async happens(world) {
      await world.send(1)
      await hideAndShow(world, 10)
    },
    seen: [MINE, ANSWER],
    stored: 1,
  },
  'the page is hidden with an unsent text': {
    async happens(world) {
      world.server.setOnline(false)
      await world.send(1)
      world.server.setOnline(true)
      await hideAndShow(world, 1)
    },
    seen: [],
    stored: 0,
    draft: TEXT,
  },
  'the app is killed before the reservation': {
    async happens(world) {
      await world.send(0)
      await restart(world)
    },
    seen: [`${MINE} [未发送，内容已保留→resend]`],
    stored: 0,
  },
  'the app is killed before the message has left': {
    async happens(world) {
      world.server.breaks.post = 'lost'
      await world.send(0.03)
      await restart(world)
      await seconds(10)
    },
    seen: [`${MINE} [${RESERVED}→resend]`],
    stored: 0,
  },
  'the app is killed during the reply': {
    async happens(world) {
      await world.send(1)
      await restart(world)
      await seconds(5)
    },
    seen: [MINE, ANSWER],
    stored: 1,
  },
  'the app has never been online and is killed': {
    async happens(world) {
      world.server.setOnline(false)
      await restart(world)
      await world.send(1)
      world.server.setOnline(true)
      await restart(world)
    },
    seen: [],
    stored: 0,
    draft: TEXT,
  },
  'the app is killed with an unsent text': {
    async happens(world) {
      world.server.setOnline(false)
      await world.send(1)
      world.server.setOnline(true)
      await restart(world)
    },
    seen: [],
    stored: 0,
    draft: TEXT,
  },
}

/** What a patient user does: takes the way on that the row offers, or sends what the composer still holds. */
async function takeWayOn({ chat }: Phone): Promise<void> {
  const { status } = chat.messages.value.find((row) => row.role === 'user') ?? {}
  const draft = readComposerDraft(owner, CHAT_ID)
  if (status?.action === 'resend') void chat.resendPendingTurn(status.requestId)
  else if (status?.action === 'reload') chat.retryPendingTurn(status.requestId)
  else if (draft) void chat.send(draft)
  await seconds(20)
}

it.each(Object.entries(BREAKAGES))('when %s, nothing is lost and nothing doubled', async (_name, breakage) => {
  const server = createTestInterviewer()
  const world: World = {
    server,
    phone: await openPhone(server),
    async send(secondsLater) {
      void world.phone.chat.send(TEXT)
      await seconds(secondsLater)
    },
  }
  await breakage.happens(world)
  expect(look(world.phone)).toEqual(breakage.seen)
  expect(server.countOf(TEXT)).toBe(breakage.stored)
  expect(readComposerDraft(owner, CHAT_ID)).toBe(breakage.draft ?? '')

  server.setOnline(true)
  Object.assign(server.breaks, { reserve: undefined, post: undefined, stream: undefined })
  if (breakage.seen.join().includes('积分不足')) await hideAndShow(world, 1)
  await takeWayOn(world.phone)
  expect(look(world.phone)).toEqual([MINE, ANSWER])
  expect(server.countOf(TEXT)).toBe(1)
})
