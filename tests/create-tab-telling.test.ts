import { expect, it } from 'vitest'
import { openTelling, type Telling } from './support/telling'

const SLOW = { timeout: 45_000 }
const ANSWERED = ['讲述', expect.stringMatching(/^记者：.{9}/)]
const CHAT = '/api/v1/creation/chats/chat-grandma-2'

interface Breakage {
  phone: 'android' | 'ios' | 'harmony'
  before?(telling: Telling): Promise<unknown>
  /** Instead of the tap that sends. */
  send?(telling: Telling): Promise<unknown>
  after?(telling: Telling): Promise<unknown>
  /** It hasn't arrived, and the bubble offers to send it. */
  isOffered: boolean
}

/** Ends the app in the moment in which it has written this down. */
const killAfter =
  (step: string) =>
  async ({ page }: Telling) =>
    page.evaluate((text) => {
      const write = Storage.prototype.setItem
      let isDead = false
      Storage.prototype.setItem = function (key, value) {
        if (isDead) return
        write.call(this, key, value)
        if (!key.startsWith('lumo.createChat.voiceOutbox') || !value.includes(text)) return
        isDead = true
        window.fetch = () => new Promise(() => undefined)
        // The phone finishes the files that it has begun.
        setTimeout(() => location.reload(), 400)
      }
    }, step)

/** Ends the app while the server is at work on this. */
const killDuring =
  (path: RegExp) =>
  async ({ page, send }: Telling) => {
    const asked = page.waitForRequest((request) => request.method() === 'POST' && path.test(request.url()))
    await send.tap()
    await asked
    await page.reload()
  }

/** The screen locks, and wakes up again. */
async function lockScreen({ page }: Telling): Promise<void> {
  const turn = (isHidden: boolean) =>
    page.evaluate((hidden) => {
      Object.defineProperty(document, 'hidden', { configurable: true, value: hidden })
      document.dispatchEvent(new Event('visibilitychange'))
    }, isHidden)
  await turn(true)
  await page.waitForTimeout(1000)
  await turn(false)
}

const BREAKAGES: Record<string, Breakage> = {
  'nothing goes wrong on Android': { phone: 'android', isOffered: false },
  'nothing goes wrong on iOS': { phone: 'ios', isOffered: false },
  'the app is killed once it is recorded': {
    ...{ phone: 'android', isOffered: true },
    before: killAfter('"stage":"recorded"'),
  },
  'the app is killed while its place is reserved': {
    ...{ phone: 'ios', isOffered: true },
    before: ({ service }) => service.fail({ path: `${CHAT}/input-intents`, method: 'POST', does: 'hang' }),
    send: killDuring(/input-intents/),
  },
  'the app is killed while it is sent': {
    ...{ phone: 'harmony', isOffered: false },
    send: killDuring(/voice-stream-commands/),
  },
  'the app is killed once it is answered': {
    ...{ phone: 'android', isOffered: false },
    before: killAfter('"stage":"awaiting-history"'),
  },
  'only the answer is lost': {
    ...{ phone: 'android', isOffered: false },
    before: ({ service }) => service.fail({ path: '/api/v1/creation/voice-stream-commands', does: 'drop-answer' }),
  },
  'there was no network': {
    ...{ phone: 'ios', isOffered: true },
    before: ({ context }) => context.setOffline(true),
    async after({ context, rows }) {
      await expect.poll(() => rows(1), SLOW).toEqual(['讲述 [更新状态]'])
      await context.setOffline(false)
    },
  },
  'the screen locks in the middle': { phone: 'harmony', isOffered: true, send: lockScreen },
  'the screen locks in the middle on Android': { phone: 'android', isOffered: true, send: lockScreen },
}

/** The way on that the bubble offers. */
async function sendOffered({ page, rows, heard, service }: Telling): Promise<void> {
  await expect.poll(() => rows(1), SLOW).toEqual(['讲述 [重试 删除]'])
  expect(await heard()).toEqual([])
  await service.clearFaults()
  await page.getByRole('button', { name: '重试' }).tap()
}

it.each(Object.entries(BREAKAGES))('brings a told story into the chat once when %s', async (_case, breakage) => {
  const telling = await openTelling({ phone: breakage.phone })
  const { page, rows, heard } = telling
  await telling.tell(async () => breakage.before?.(telling))
  await (breakage.send ? breakage.send(telling) : telling.send.tap())
  await breakage.after?.(telling)
  if (breakage.isOffered) await sendOffered(telling)
  await expect.poll(() => rows(2), SLOW).toEqual(ANSWERED)
  await page.reload()
  await expect.poll(() => rows(2), SLOW).toEqual(ANSWERED)
  expect(await heard()).toHaveLength(1)
})
