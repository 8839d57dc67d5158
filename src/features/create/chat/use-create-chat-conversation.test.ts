/*
 * Plays whole conversations between a test phone and a test interviewer on a fake clock, and
 * compares what stands on the screen with what the server holds. The largest part is a table of
 * breakages: each one is brought about, checked, repaired and then carried on by the way the row
 * offers, after which the message must be stored once and answered once. The other tests cover
 * drawing, restoring, repeated taps, overlapping replies, other phones and cleaning up.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { watch } from 'vue'
import { createTestInterviewer, REPLY, type TestInterviewer } from './conversation/test-interviewer'
import { createTestPhones, look, type TestPhone } from './conversation/test-phone'

const TEXT = '外婆的信是在阁楼上找到的。'
/**
 * The digits after `user-` are counted up before each test, so the first one runs as `user-1`.
 */
let owner = 'user-0'
const { answered, closeAll, open, seconds } = createTestPhones(vi)

/**
 * The owner is looked up when the phone asks for it. Phones opened within one test share it, which
 * lets a restarted phone find what the earlier one kept.
 */
const openPhone = (server: TestInterviewer): Promise<TestPhone> =>
  open(server, { principalKeyResolver: async () => owner })

beforeEach(() => {
  vi.useFakeTimers({ now: new Date('2026-05-01T08:00:00Z') })
  // The journal keeps its records in memory too.
  owner = `user-${Number(owner.slice(5)) + 1}`
})

// The phones are closed first, while the storage and the fake clock they ran on are still in
// place.
afterEach(() => {
  closeAll()
  localStorage.clear()
  vi.useRealTimers()
})

it('sends a text and shows its reply while it is written', async () => {
  const server = createTestInterviewer()
  const phone = await openPhone(server)
  // Not awaited here: the promise settles only when the clock moves, which happens below.
  const sent = phone.chat.send(TEXT)
  await vi.advanceTimersByTimeAsync(0)
  expect(look(phone.chat)).toEqual([`我：${TEXT} [发送中…]`])
  await seconds(1)
  // After one second the reply is still partial, which the closing ellipsis shows.
  expect(look(phone.chat)).toEqual([`我：${TEXT}`, expect.stringMatching(/^记者：后来.*…$/)])
  expect(phone.chat.isAIThinking.value).toBe(true)
  await seconds(3)
  expect(await sent).toBe(true)
  expect(look(phone.chat)).toEqual([`我：${TEXT}`, `记者：${REPLY}`])
  expect(server.countOf(TEXT)).toBe(1)
})

const MINE = `我：${TEXT}`
const ANSWER = `记者：${REPLY}`
/**
 * In such a line the brackets hold the row's status, and the word after the arrow is the action it
 * offers.
 */
const UNSENT = `${MINE} [未发送，内容已保留→resend]`
const RESERVED = '未查到发送记录，内容已保留，可重新发送'

/**
 * `phone` is replaced when the app is restarted, so helpers have to reach it through the world and
 * not hold on to it.
 */
interface World {
  server: TestInterviewer
  phone: TestPhone
  /** Sends the text and lets some time pass. */
  send(secondsLater: number): Promise<void>
}

/**
 * `seen` and `stored` describe the moment right after the breakage, before anything is repaired or
 * sent again.
 */
interface Breakage {
  happens(world: World): Promise<unknown>
  /** What stands on the screen afterwards. */
  seen: string[]
  /** How often the server holds the message then. */
  stored: number
}

/** The app is started again with what the phone has kept. */
async function restart(world: World): Promise<void> {
  // The new phone is opened against the same server, so what it shows comes from there or from
  // what was kept.
  world.phone.kill()
  world.phone = await openPhone(world.server)
}

/**
 * Leaves the stream as a hidden page does, lets the time pass and restores as on the next visit.
 */
async function hideAndShow({ phone }: World, secondsAway: number): Promise<void> {
  phone.chat.interruptStream('page-hide')
  await seconds(secondsAway)
  await answered(phone.chat.restore())
}

/**
 * The keys complete the title of the test that runs over the table. `stored` shows whether the
 * message had reached the server, which the phone can't always tell.
 */
const BREAKAGES: Record<string, Breakage> = {
  'there is no network': {
    async happens({ server, send }) {
      server.setOnline(false)
      await send(1)
    },
    seen: [UNSENT],
    stored: 0,
  },
  'the reservation is lost': {
    happens({ server, send }) {
      server.breaks.reserve = 'lost'
      return send(1)
    },
    seen: [UNSENT],
    stored: 0,
  },
  'the message is lost after its reservation': {
    // Ten seconds leave the phone time to find out that the server has no record, which is why the
    // row says so and not just that it is unsent.
    happens({ server, send }) {
      server.breaks.post = 'lost'
      return send(10)
    },
    seen: [`${MINE} [${RESERVED}→resend]`],
    stored: 0,
  },
  'only the answer to the message is lost': {
    // The server has the message, so the phone must find the reply without offering to send again.
    happens({ server, send }) {
      server.breaks.post = 'unanswered'
      return send(5)
    },
    seen: [MINE, ANSWER],
    stored: 1,
  },
  'the server takes more than a minute': {
    // After 61 seconds the outcome is open. The row offers `reload`, since a resend could double a
    // message that is still on its way.
    happens({ server, send }) {
      server.breaks.post = 'late'
      return send(61)
    },
    seen: [`${MINE} [暂未获取最新回复状态→reload]`],
    stored: 0,
  },
  'the message arrives after it was sent again': {
    // Six seconds later than in the case above, the row offers `resend` although the late message
    // may still come. The final count of one shows that both are taken for the same message.
    happens({ server, send }) {
      server.breaks.post = 'late'
      return send(67)
    },
    seen: [`${MINE} [${RESERVED}→resend]`],
    stored: 0,
  },
  'the server refuses': {
    happens({ server, send }) {
      server.breaks.post = 'refused'
      return send(1)
    },
    seen: [`${MINE} [积分不足，内容已保留→resend]`],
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
    // One second brings the reply under way, and the 15 seconds after the gap are for catching up.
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
    // The connection stays open but brings nothing more. Within 32 seconds the phone has to notice
    // and get the reply another way.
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
    // The network is back before the page is shown again, yet the text stays unsent: restoring
    // must not send it without the user.
    async happens(world) {
      world.server.setOnline(false)
      await world.send(1)
      world.server.setOnline(true)
      await hideAndShow(world, 1)
    },
    seen: [UNSENT],
    stored: 0,
  },
  'the app is killed before the reservation': {
    // With zero seconds the send has begun but no time has passed, so the text must already be
    // kept by then.
    async happens(world) {
      await world.send(0)
      await restart(world)
    },
    seen: [UNSENT],
    stored: 0,
  },
  'the app is killed before the message has left': {
    // 0.03 seconds is enough for the reservation but the message itself is lost. The restarted
    // phone then needs time to learn that nothing arrived.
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
    // This phone starts offline and is killed offline, so the text has to be kept without any
    // answer from the server.
    async happens(world) {
      world.server.setOnline(false)
      await restart(world)
      await world.send(1)
      world.server.setOnline(true)
      await restart(world)
    },
    seen: [UNSENT],
    stored: 0,
  },
  'the app is killed before there is a chat to write in': {
    // Opened offline, the phone has no chat yet when the network returns, and 10 milliseconds
    // later it is killed.
    async happens(world) {
      world.server.setOnline(false)
      await restart(world)
      world.server.setOnline(true)
      await world.send(0.01)
      await restart(world)
    },
    seen: [UNSENT],
    stored: 0,
  },
  'the app is killed with an unsent text': {
    async happens(world) {
      world.server.setOnline(false)
      await world.send(1)
      world.server.setOnline(true)
      await restart(world)
    },
    seen: [UNSENT],
    stored: 0,
  },
}

/** What a patient user does: takes the way on that the row offers. */
async function takeWayOn({ chat }: TestPhone): Promise<void> {
  // A row without a status offers no action. Then nothing is tapped and only the time passes, so a
  // message that went through isn't sent again.
  const { status } = chat.messages.value.find((row) => row.role === 'user') ?? {}
  if (status?.action === 'resend') void chat.resendPendingTurn(status.requestId)
  else if (status?.action === 'reload') chat.retryPendingTurn(status.requestId)
  await seconds(20)
}

it.each(Object.entries(BREAKAGES))('when %s, nothing is lost and nothing doubled', async (_name, breakage) => {
  const server = createTestInterviewer()
  const world: World = {
    server,
    phone: await openPhone(server),
    // Looks up `world.phone` at each call, because a restart may have put another phone there. The
    // send isn't awaited, as it may outlast the time that is let pass.
    async send(secondsLater) {
      void world.phone.chat.send(TEXT)
      await seconds(secondsLater)
    },
  }
  await breakage.happens(world)
  expect(look(world.phone.chat)).toEqual(breakage.seen)
  expect(server.countOf(TEXT)).toBe(breakage.stored)

  server.setOnline(true)
  // Clears what the breakage had set, so that the rest of the test shows the recovery alone.
  Object.assign(server.breaks, { reserve: undefined, post: undefined, stream: undefined })
  await takeWayOn(world.phone)
  expect(look(world.phone.chat)).toEqual([MINE, ANSWER])
  expect(server.countOf(TEXT)).toBe(1)
  const { isAIThinking, isBackendTurnPending } = world.phone.chat
  // Even with the right rows, a flag left on would keep the chat looking busy.
  expect([isAIThinking.value, isBackendTurnPending.value]).toEqual([false, false])
})

it('draws only the row of a reply that is being written, at most twenty times a second', async () => {
  const server = createTestInterviewer()
  for (let count = 0; count < 5; count++) server.write(`第${count}句`)
  const phone = await openPhone(server)
  await seconds(3)
  await answered(phone.chat.refreshLatest())
  // Single characters over 600 milliseconds come faster than the rows may be drawn, so the limit
  // has something to hold back.
  server.chunkSize = 1
  server.replyTimeMs = 600
  void phone.chat.send(TEXT)
  // The row of the reply has to be there before the count starts, so that what follows is only its
  // growth.
  await seconds(0.1)
  const before = phone.chat.messages.value
  let changes = 0
  // With `sync` the watcher runs at each change. The default would gather several into one and
  // hide how often the rows are replaced.
  const stop = watch(phone.chat.messages, () => void (changes += 1), { flush: 'sync' })
  await seconds(0.4)
  stop()
  const after = phone.chat.messages.value
  expect(changes).toBeGreaterThan(4)
  // 0.4 seconds at twenty a second allow 8 changes. More than 4 shows that the reply does grow
  // meanwhile.
  expect(changes).toBeLessThanOrEqual(8)
  // Compares the row objects themselves: an unchanged row must remain the same object, or it would
  // be drawn again.
  expect(after.filter((row, index) => row !== before[index]).map(({ role }) => role)).toEqual(['assistant'])
})

it('opens the chat after all when somebody writes before it is there', async () => {
  const server = createTestInterviewer()
  server.write('从前')
  await seconds(3)
  const { chat } = await openPhone(server)
  const restored = chat.restore()
  void chat.send(TEXT)
  await seconds(5)
  // The message written meanwhile must not make the restore count as superseded.
  expect(await restored).toBe('applied')
  expect(chat.restoreState.value).toBe('ready')
  // The older history goes above the text that was sent before it had arrived.
  expect(chat.messages.value.map(({ content }) => content)).toEqual(['从前', REPLY, TEXT, REPLY])
})

it('takes a second tap for the same message, and another text for another one', async () => {
  const server = createTestInterviewer()
  const { chat } = await openPhone(server)
  const token = chat.beginInputIntent()
  const first = chat.send(TEXT, { foregroundToken: token })
  // The same token with the same text gives back the very same promise, so a double tap waits for
  // one send.
  expect(chat.send(TEXT, { foregroundToken: token })).toBe(first)
  // The token already stands for the first text, so another text under it is turned down.
  expect(await chat.send('别的', { foregroundToken: token })).toBe(false)
  await seconds(3)
  expect(await first).toBe(true)
  expect(server.items.map(({ text }) => text)).toEqual([TEXT])
})

it('lets a reply go on while the next message is written', async () => {
  const server = createTestInterviewer()
  const phone = await openPhone(server)
  void phone.chat.send('一')
  await seconds(1)
  // The first reply is still being written here. Each must end up whole and below its own message.
  void phone.chat.send('二')
  await seconds(6)
  expect(look(phone.chat)).toEqual(['我：一', `记者：${REPLY}`, '我：二', `记者：${REPLY}`])
})

it('shows what was written on another phone', async () => {
  const server = createTestInterviewer()
  const phone = await openPhone(server)
  server.write('在别处写的')
  await seconds(3)
  expect(await answered(phone.chat.refreshLatest())).toBe(true)
  expect(look(phone.chat)).toEqual(['我：在别处写的', `记者：${REPLY}`])
})

it('leaves no gap when more came from another phone than a page holds', async () => {
  const server = createTestInterviewer()
  const { chat } = await openPhone(server)
  void chat.send(TEXT)
  await seconds(5)
  // Sixty messages and their replies are more than one page holds, so the latest page alone
  // doesn't reach back to what the phone has.
  for (let count = 0; count < 60; count++) server.write(`第${count}句`)
  await seconds(5)
  void chat.send('还在吗')
  await seconds(5)
  // Loads page after page until the start of the chat. Comparing the seqs then finds holes,
  // doubles and a wrong order alike.
  while (chat.hasOlder.value) await answered(chat.loadOlder())
  expect(chat.messages.value.map(({ seq }) => seq)).toEqual(server.items.map(({ seq }) => seq))
})

it('ends without leaving a timer behind', async () => {
  const { chat } = await openPhone(createTestInterviewer())
  void chat.send(TEXT)
  await seconds(1)
  // Waits for a message that never comes, so that `dispose` has to settle it with null instead of
  // leaving the caller hanging.
  const identity = chat.awaitSentMessageIdentity('nobody')
  chat.dispose()
  expect(await identity).toBeNull()
  await seconds(1)
  // Closed in the middle of a reply, the chat must have cancelled its timers, including those of
  // the open stream.
  expect(vi.getTimerCount()).toBe(0)
})
