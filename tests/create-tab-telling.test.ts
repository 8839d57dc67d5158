/*
 * Walks through telling a story by voice in the create tab: it is recorded, sent, and has to reach
 * the server exactly once, whatever goes wrong on the way. The main table pairs a phone with an
 * accident, and one test body runs them all: record, break, send, tap retry where the bubble
 * offers it, then read the chat before and after a reload. The rows tell what the person sees and
 * heard() tells what the server got, so a loss and a double both show. The remaining tests cover
 * buying points, the web build, lost sign-ins, idle polling, links and deletion.
 */
import { expect, it } from 'vitest'
import { openApp } from './support/app'
import { ASKS_TO_SIGN_IN, CREATE_TAB, signIn } from './support/create-tab'
import { buyPoints } from './support/points-shop'
import { openTelling, tellingOn, type Telling } from './support/telling'

/**
 * For steps that wait on recording, upload and answer; the default of expect.poll, one second,
 * would be too short.
 */
const SLOW = { timeout: 45_000 }
/**
 * Compared by toEqual with the last two rows. The voice row has no bracket behind it, so a bubble
 * that still offers a button fails; the reply needs at least nine characters after its colon.
 */
const ANSWERED = ['讲述', expect.stringMatching(/^记者：.{9}/)]
const OFFERED = '讲述 [重试 删除]'
const CHAT = '/api/v1/creation/chats/chat-grandma-2'

/**
 * The hooks run in the order before, send, after. Then isOffered decides whether the retry button
 * has to be tapped before the answer is expected.
 */
interface Breakage {
  phone: 'android' | 'ios' | 'harmony'
  /**
   * Handed to tell as its callback, so it takes effect during the telling and before anything is
   * sent.
   */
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
      // The real method is kept, because the replacement sits on the prototype and would otherwise
      // call itself.
      const write = Storage.prototype.setItem
      let isDead = false
      Storage.prototype.setItem = function (key, value) {
        // From the matching write until the reload nothing more is stored, so the next start finds
        // exactly the state of that moment.
        if (isDead) return
        // Writes before it checks, so the record that triggers the end is itself kept.
        write.call(this, key, value)
        if (!key.startsWith('lumo.createChat.voiceOutbox') || !value.includes(text)) return
        isDead = true
        // A promise that never settles gives the app neither an answer nor an error, so its error
        // handling can't tidy up before the reload.
        window.fetch = () => new Promise(() => undefined)
        // The phone finishes the files that it has begun.
        setTimeout(() => location.reload(), 400)
      }
    }, step)

/** Ends the app while the server is at work on this. */
const killDuring =
  (path: RegExp) =>
  async ({ page, send }: Telling) => {
    // Listens before the tap; a request sent at once would otherwise be missed and the wait would
    // run into its timeout.
    const asked = page.waitForRequest((request) => request.method() === 'POST' && path.test(request.url()))
    await send.tap()
    await asked
    await page.reload()
  }

/** The screen locks, and wakes up again. */
async function lockScreen({ page }: Pick<Telling, 'page'>, meanwhile = () => page.waitForTimeout(1000)): Promise<void> {
  // Changes document.hidden and fires the event, as code that listens for visibilitychange
  // expects. The property sits on this document, so a reload removes it.
  const turn = (isHidden: boolean) =>
    page.evaluate((hidden) => {
      // Without configurable the second call, which sets another value, would throw a TypeError.
      Object.defineProperty(document, 'hidden', { configurable: true, value: hidden })
      document.dispatchEvent(new Event('visibilitychange'))
    }, isHidden)
  await turn(true)
  // Runs while the page still counts as hidden. lockWhileTelling therefore demands that the notice
  // is in place before the screen wakes.
  await meanwhile()
  await turn(false)
}

/** What they read once they are back. */
const lockWhileTelling = (telling: Telling) =>
  lockScreen(telling, () => telling.page.getByText('你离开时，录音已停止').waitFor())

/**
 * The key becomes the end of the test's title. An entry without send uses the plain tap, and
 * isOffered states whether the story is expected to wait in the bubble or to arrive without help.
 */
const BREAKAGES: Record<string, Breakage> = {
  'nothing goes wrong on Android': { phone: 'android', isOffered: false },
  'nothing goes wrong on iOS': { phone: 'ios', isOffered: false },
  'the app is killed once it is recorded': {
    phone: 'android',
    isOffered: true,
    before: killAfter('"stage":"recorded"'),
  },
  'the app is killed while its place is reserved': {
    phone: 'ios',
    isOffered: true,
    // The fault outlives the reload. sendOffered clears it before tapping retry, or the second
    // attempt would meet it as well.
    before: ({ service }) => service.fail({ path: `${CHAT}/input-intents`, method: 'POST', does: 'hang' }),
    send: killDuring(/input-intents/),
  },
  'the app is killed while it is sent': {
    phone: 'harmony',
    isOffered: false,
    send: killDuring(/voice-stream-commands/),
  },
  'the app is killed once it is answered': {
    phone: 'android',
    isOffered: false,
    before: killAfter('"stage":"awaiting-history"'),
  },
  'only the answer is lost': {
    phone: 'android',
    isOffered: false,
    before: ({ service }) => service.fail({ path: '/api/v1/creation/voice-stream-commands', does: 'drop-answer' }),
  },
  'there was no network': {
    phone: 'ios',
    isOffered: true,
    before: ({ context }) => context.setOffline(true),
    async after({ context, rows }) {
      // While offline the bubble has a single button, 更新状态. Seeing it first proves that the
      // failure was noticed before the network comes back.
      await expect.poll(() => rows(1), SLOW).toEqual(['讲述 [更新状态]'])
      await context.setOffline(false)
    },
  },
  'the screen locks in the middle': { phone: 'harmony', isOffered: true, send: lockWhileTelling },
  'the screen locks in the middle on Android': { phone: 'android', isOffered: true, send: lockWhileTelling },
}

/** The way on that the bubble offers. */
async function sendOffered({ page, rows, heard, service }: Telling): Promise<void> {
  // The offer is awaited before the server is asked. An empty heard() then shows that nothing had
  // arrived, so the one voice counted at the end comes from the retry.
  await expect.poll(() => rows(1), SLOW).toEqual([OFFERED])
  expect(await heard()).toEqual([])
  await service.clearFaults()
  await page.getByRole('button', { name: '重试' }).tap()
}

it.each(Object.entries(BREAKAGES))('brings a told story into the chat once when %s', async (_case, breakage) => {
  const telling = await openTelling({ phone: breakage.phone })
  const { page, rows, heard } = telling
  // The breakage has to be armed inside tell: killAfter waits for a storage write that happens
  // when the recording is kept, and a later patch would miss it.
  await telling.tell(async () => breakage.before?.(telling))
  await (breakage.send ? breakage.send(telling) : telling.send.tap())
  await breakage.after?.(telling)
  if (breakage.isOffered) await sendOffered(telling)
  await expect.poll(() => rows(2), SLOW).toEqual(ANSWERED)
  // The second look proves that the chat comes from the server or from storage, not merely from
  // what the page held in memory.
  await page.reload()
  await expect.poll(() => rows(2), SLOW).toEqual(ANSWERED)
  // Catches a double that the rows might hide, for instance when the answer was lost and the app
  // sent the same voice again.
  expect(await heard()).toHaveLength(1)
})

it.each(['android', 'ios'] as const)(
  'sends what was told by itself once points were bought for it (%s)',
  async (phone) => {
    const pose = { wallet: 'pays', store: 'buys' }
    const { page, service, tell, send, rows, heard } = await openTelling({ phone, pose })
    // Emptied before the send, so that the tap ends at the button for buying points instead of in
    // an answer.
    await service.call('POST', '/dev/interviewer', { points: 0 })
    await tell()
    await send.tap()
    await page.getByRole('button', { name: '去购买积分' }).tap()
    expect(await heard()).toEqual([])
    await buyPoints(page, '60')
    // Nothing taps send after this; coming back to the chat has to be enough.
    await page.getByRole('button', { name: '去创作' }).tap()
    await expect.poll(() => rows(2), SLOW).toEqual(ANSWERED)
    await page.reload()
    await expect.poll(() => rows(2), SLOW).toEqual(ANSWERED)
    expect(await heard()).toHaveLength(1)
  },
)

it('records with what a browser has, on the web build', async () => {
  const app = await openApp({ build: 'web', path: ASKS_TO_SIGN_IN })
  const { page } = app
  const { record, send, rows, heard } = tellingOn(app)
  await signIn(app, '13800010001')
  // Never settles, like a permission prompt that nobody answers.
  await page.evaluate(() => (navigator.mediaDevices.getUserMedia = () => new Promise(() => undefined)))
  // Changing the hash keeps the document and with it the replaced getUserMedia; a full load would
  // bring the real one back.
  await page.evaluate((hash) => (location.hash = hash), CREATE_TAB)
  const tapRecord = async (): Promise<void> => {
    // A missing attribute reads as null and doesn't pass either, so the tap waits until the button
    // says outright that it is enabled.
    await expect.poll(() => record.getAttribute('aria-disabled'), SLOW).toBe('false')
    await record.tap()
  }
  await tapRecord()
  // Whoever leaves while the browser still asks has told nothing yet.
  await lockScreen(app, () => record.waitFor())
  expect(await page.getByText('录音已停止').count()).toBe(0)
  // Replaces the prompt that never ends with a microphone that answers, so the second tap can
  // record.
  await page.evaluate(hum)
  await tapRecord()
  await expect.poll(() => page.getByRole('timer').textContent(), SLOW).toMatch(/00:0[2-9]/)
  // Listens first, since the dialog may open as soon as the page is asked to close.
  const question = page.waitForEvent('dialog')
  // With runBeforeUnload Playwright runs the page's handler and doesn't wait for the closing.
  // Dismissing the question leaves the page open, and the recording can still be sent.
  await page.close({ runBeforeUnload: true })
  await (await question).dismiss()
  await send.tap()
  await expect.poll(() => rows(2), SLOW).toEqual(ANSWERED)
  expect(await heard()).toHaveLength(1)
  // Once the story is delivered, leaving must not raise the question again.
  expect(await page.evaluate(() => window.onbeforeunload)).toBeNull()
})

it('keeps what is told in a browser that loses its cookie meanwhile, and leads back to it from the sign-in', async () => {
  // A picture at the app's origin: no app code runs yet, so the cookie and the short token
  // lifetime are in place before the first real load.
  const app = await openApp({ build: 'web', file: 'static/lumo-logo.png' })
  const { page, context, service, origin } = app
  const { record, send, rows } = tellingOn(app)
  // Signed in without a code: the next one could be asked for only after a minute.
  const { refreshToken } = (await service.call('GET', '/dev/sign-in?as=linwan')) as { refreshToken: string }
  await context.addCookies([{ name: 'refresh_token', value: refreshToken, url: `${origin}/api/v1/auth/refresh` }])
  // The token runs out while they talk.
  await service.call('POST', '/dev/access-tokens', { lifetimeSeconds: 6 })
  await page.goto(`${origin}/#${CREATE_TAB}`)
  await page.evaluate(hum)
  await expect.poll(() => record.getAttribute('aria-disabled'), SLOW).toBe('false')
  await record.tap()
  const timer = page.getByRole('timer')
  await timer.getByText(/00:0[2-9]/).waitFor()
  // Takes away what a new token is fetched with, while the recording is already two seconds long
  // or more.
  await context.clearCookies()
  // Tokens handed out from here on last again, otherwise the sign-in further down would run out
  // within seconds too.
  await service.call('POST', '/dev/access-tokens', { lifetimeSeconds: 900 })
  // The page may ask for something by itself before they send it.
  const form = page.getByLabel('手机号', { exact: true })
  // Goes on at 00:05 to 00:19, or as soon as the sign-in form shows, whichever comes first.
  await timer
    .getByText(/00:(0[5-9]|1)/)
    .or(form)
    .waitFor()
  // If the form came by itself there is no send button left to tap, and the recording has to
  // survive without it.
  if (await send.isVisible()) await send.tap()
  await form.waitFor()
  await signIn(app, '13800010001')
  await expect.poll(() => page.url()).toContain(CREATE_TAB)
  // Looks through all rows, since the story needn't be among the last ones.
  await expect.poll(() => rows(Infinity), SLOW).toContain(OFFERED)
})

/** A machine without a microphone. */
function hum(): void {
  // Runs inside the page through evaluate, so it may use browser globals but nothing from this
  // module. An oscillator feeds a stream destination, whose stream stands in for the microphone's.
  navigator.mediaDevices.getUserMedia = () => {
    const context = new AudioContext()
    const air = context.createMediaStreamDestination()
    const voice = context.createOscillator()
    voice.connect(air)
    voice.start()
    return Promise.resolve(air.stream)
  }
}

it('asks nothing about voices for a minute in which nobody speaks, also while one waits to be sent', async () => {
  const telling = await openTelling({ phone: 'ios' })
  const { page, rows } = telling
  await telling.tell()
  // Locking ends the recording without a send, which leaves a voice waiting in the bubble.
  await lockScreen(telling)
  await expect.poll(() => rows(1), SLOW).toEqual([OFFERED])
  // Installed before the reload, so that the timers of the fresh page obey the clock from its
  // start.
  await page.clock.install()
  // A start looks once what became of it.
  const hasLooked = page.waitForResponse(/\/voice-messages\//)
  await page.reload()
  await expect.poll(() => rows(1), SLOW).toEqual([OFFERED])
  await hasLooked
  // What a start asks for is over by now and doesn't count; the list begins empty after it.
  await page.waitForLoadState('networkidle')
  const asked: string[] = []
  page.on('request', (request) => asked.push(new URL(request.url()).pathname))
  // Fires a minute's worth of timers without waiting for it, so a poll at any shorter interval
  // would show in the list.
  await page.clock.runFor(60_000)
  expect(asked.filter((path) => /voice|upload-sessions/.test(path))).toEqual([])
})

it('keeps what was told when a link closes the page, and lets the screen go dark again', async () => {
  const { page, tell, rows } = await openTelling({ phone: 'android' })
  // A handle points at the object living in the page, so jsonValue reads its state at that moment.
  // A plain evaluate would return a copy that never changes.
  const isHeldAwake = await page.evaluateHandle(() => {
    const held = { isWanted: false }
    const screen = window.tavloShell?.modules.screenAwake
    if (screen) screen.keep = (isWanted) => void (held.isWanted = isWanted)
    return held
  })
  await tell()
  expect(await isHeldAwake.jsonValue()).toEqual({ isWanted: true })
  await page.evaluate(() => window.posedPhone?.openLink?.('lumo://pages/consume/drama-detail?id=umbrella'))
  await expect.poll(() => page.url(), SLOW).toContain('drama-detail')
  expect(await isHeldAwake.jsonValue()).toEqual({ isWanted: false })
  await page.evaluate(() => window.posedPhone?.openLink?.('lumo://pages/create/create-entry'))
  await expect.poll(() => rows(1), SLOW).toEqual(['讲述 [重试 删除]'])
})

it('offers to send what was told where 更新状态 was, and asks before it deletes it, also over a locked screen', async () => {
  const telling = await openTelling({ phone: 'ios' })
  const { page, context, tell, send, rows } = telling
  await tell(() => context.setOffline(true))
  await send.tap()
  // Waits for the button and remembers where it was, because it will be gone once the network is
  // back.
  const place = await page.getByRole('button', { name: '更新状态' }).boundingBox(SLOW)
  await context.setOffline(false)
  await expect.poll(() => rows(1), SLOW).toEqual([OFFERED])
  // The middle of the old button: x 100 and width 60 give 130.
  const finger = { x: (place?.x ?? 0) + (place?.width ?? 0) / 2, y: (place?.y ?? 0) + (place?.height ?? 0) / 2 }
  // Finds the topmost element at that point, which is what a finger still resting there would hit.
  const readButton = ({ x, y }: typeof finger) => document.elementFromPoint(x, y)?.closest('button')?.textContent
  expect(await page.evaluate(readButton, finger)).toContain('重试')
  await page.getByRole('button', { name: '删除这条语音' }).tap()
  const question = page.getByRole('alertdialog', { name: '删除这段讲述？' })
  await question.waitFor()
  // Asking alone must not delete anything.
  expect(await rows(1)).toEqual([OFFERED])
  await lockScreen(telling)
  await question.getByRole('button', { name: '删除' }).tap()
  await page.getByRole('button', { name: '删除这条语音' }).waitFor({ state: 'hidden' })
})
