/*
 * Sends one message in the create tab while something breaks, and checks that it is neither lost
 * nor stored twice. Sending takes two requests, a reservation and then the message, and the table
 * strikes at either of them, at the reply or at the app itself. Each case first settles without
 * help into the rows and the count it names; then the faults are cleared, an unsent message is
 * tapped again, and they all have to end with one stored message and its answer. A last test
 * covers a history that can't be read.
 */
import { expect, it } from 'vitest'
import { openCreateTab, type OpenedChat } from './support/create-tab'

const TEXT = '那把红伞，后来一直挂在我自己家的门后。'
const MINE = `我：${TEXT}`
/**
 * The wording of the reply isn't fixed, so any text of at least nine characters after the speaker
 * will do.
 */
const ANSWERED = [MINE, expect.stringMatching(/^记者：.{9}/)]
const UNSENT = `${MINE} [未发送，点击重试]`
const CHAT = '/api/v1/creation/chats/chat-grandma-2'
// The browser itself repeats a request whose connection breaks, so these strike until they are cleared.
const RESERVATION = { path: `${CHAT}/input-intents`, method: 'POST' }
const MESSAGE = { path: `${CHAT}/messages`, method: 'POST' }

interface Breakage {
  before?(chat: OpenedChat): Promise<unknown>
  /** After the tap on send. */
  after?(chat: OpenedChat): Promise<unknown>
  /** What the person sees at last, if nobody does anything. */
  seen: unknown[]
  /** How often the server holds the message then. */
  stored: number
}

const reload = ({ page }: OpenedChat): Promise<unknown> => page.reload()
const offline = ({ context }: OpenedChat): Promise<void> => context.setOffline(true)

/**
 * Leaves through the home page without loading the app anew, unlike reload, so what the running
 * app holds in memory survives.
 */
async function leaveAndReturn({ page }: OpenedChat): Promise<void> {
  await page.getByRole('button', { name: '关闭创作，返回首页' }).tap()
  await page.locator('[data-tab-id="create"]:visible').tap()
  // A page that is just opening takes no touches.
  await page.waitForSelector('.page-stack:not(.is-changing)')
}

const BREAKAGES: Record<string, Breakage> = {
  'there is no network': { before: offline, seen: [UNSENT], stored: 0 },
  'the reservation is lost': {
    before: ({ service }) => service.fail({ ...RESERVATION, does: 'drop-request' }),
    seen: [UNSENT],
    stored: 0,
  },
  'the message is lost after its reservation': {
    before: ({ service }) => service.fail({ ...MESSAGE, does: 'drop-request' }),
    seen: [UNSENT],
    stored: 0,
  },
  'only the answer to the message is lost': {
    // The server has the message although the screen got no answer. The app has to find that out;
    // sending it as a new one would store it twice.
    before: ({ service }) => service.fail({ ...MESSAGE, does: 'drop-answer' }),
    seen: ANSWERED,
    stored: 1,
  },
  'the message arrives late': {
    before: ({ service }) => service.fail({ ...MESSAGE, does: 'answer-late', delayMs: 4000 }),
    seen: ANSWERED,
    stored: 1,
  },
  'the message is refused': {
    before: ({ service }) => service.call('POST', '/dev/interviewer', { faults: ['refuse'] }),
    seen: [UNSENT],
    stored: 0,
  },
  'the reply is cut': {
    before: ({ service }) => service.call('POST', '/dev/interviewer', { faults: ['cut'] }),
    seen: ANSWERED,
    stored: 1,
  },
  'the reply falls silent': {
    before: ({ service }) => service.call('POST', '/dev/interviewer', { faults: ['silent'] }),
    seen: ANSWERED,
    stored: 1,
  },
  'the page is left during the reply': { after: leaveAndReturn, seen: ANSWERED, stored: 1 },
  'the app is killed before the reservation': {
    // The reservation never gets its answer, so the reload strikes before the message itself has
    // gone out.
    before: ({ service }) => service.fail({ ...RESERVATION, does: 'hang' }),
    after: reload,
    seen: [UNSENT],
    stored: 0,
  },
  'the app is killed during the reply': {
    async after(chat) {
      // Without this wait the reload might come before the message has arrived, and the stored
      // count would depend on timing.
      await expect.poll(() => chat.countOnServer(TEXT)).toBe(1)
      await reload(chat)
    },
    seen: ANSWERED,
    stored: 1,
  },
  'the page is left with an unsent text': {
    before: offline,
    async after(chat) {
      await expect.poll(() => chat.rows(1)).toEqual([UNSENT])
      // The network is back before the return, yet the text must stay unsent: it waits for a tap
      // and doesn't leave by itself.
      await chat.context.setOffline(false)
      await leaveAndReturn(chat)
    },
    seen: [UNSENT],
    stored: 0,
  },
  'the app is killed with an unsent text': {
    before: ({ service }) => service.fail({ ...RESERVATION, does: 'drop-request' }),
    async after(chat) {
      await expect.poll(() => chat.rows(1)).toEqual([UNSENT])
      await reload(chat)
    },
    seen: [UNSENT],
    stored: 0,
  },
}

const PHONES = ['ios', 'android'] as const
/**
 * Phones alternate by position: index 0 runs on ios, 1 on android, 2 on ios again. A case put in
 * the middle changes the phone of those after it.
 */
const CASES = Object.entries(BREAKAGES).map(([name, breakage], index) => {
  return { name, phone: PHONES[index % PHONES.length] ?? 'ios', ...breakage }
})

it.each(CASES)('loses and doubles nothing on $phone when $name', async (breakage) => {
  const chat = await openCreateTab(breakage.phone)
  const { rows, field, page, context, service } = chat
  // The history has to be on screen before anything breaks, so that the fault meets the sending
  // and not the opening.
  await page.locator('.chat-row').last().waitFor()
  await breakage.before?.(chat)
  await chat.say(TEXT)
  await breakage.after?.(chat)
  const isSeen = { timeout: 45_000 }
  // Asks for as many of the last rows as the case names: one for an unsent message, two for a
  // message with its reply.
  await expect.poll(() => rows(breakage.seen.length), isSeen).toEqual(breakage.seen)
  await expect.poll(() => field.inputValue()).toBe('')
  expect(await chat.countOnServer(TEXT)).toBe(breakage.stored)

  // The way on that the screen offers.
  await context.setOffline(false)
  await service.clearFaults()
  // The row offers a retry only where nothing was stored. The other cases must reach the same end
  // without a tap.
  if (breakage.stored === 0) await page.getByRole('button', { name: /点击重试/ }).tap()
  await expect.poll(() => rows(2), isSeen).toEqual(ANSWERED)
  expect(await chat.countOnServer(TEXT)).toBe(1)
  expect(await field.inputValue()).toBe('')
})

it('shows at the next visit what was said while the history could not be read', async () => {
  const { page, rows, say, field, service } = await openCreateTab('android')
  await page.locator('.chat-row').last().waitFor()
  await page.waitForLoadState('networkidle')
  // Only reading is refused. Sending uses the same path with POST and still works.
  await service.fail({ path: `${CHAT}/messages`, method: 'GET', does: 'refuse', status: 500 })
  await page.reload()
  await say(TEXT)
  await expect.poll(() => rows(2)).toEqual(ANSWERED)
  await expect.poll(() => field.getAttribute('aria-disabled')).toBe('false')
  // No creation request is answered from here on, so the rows after the reload can only come from
  // what the phone has kept.
  await service.fail({ path: '/api/v1/creation/*', does: 'hang' })
  await page.reload()
  await expect.poll(() => rows(2)).toEqual(ANSWERED)
})
