/*
 * Takes visitors through a premiere and checks that they stay at the same moment of it, through
 * messages, lost connections, calls and refused playback. The tests begin an evening, let the
 * visitors enter, and then steer the evening or break something on the phone. Where the film has
 * to be in step, expectTogether compares the page with the evening. Words that show only briefly
 * are watched from before the action that brings them.
 */
import type { Page } from 'playwright-core'
import { expect, it } from 'vitest'
import { openApp, type OpenedApp } from './support/app'
import { seeInPassing, untilShown } from './support/passing-words'
import { savePower } from './support/power-saving'
import { beginEvening, enterRoom, expectTogether, openVisitor } from './support/premiere-room'

/**
 * The last match is taken, as a sheet may hold a button with the same name as one on the page
 * below.
 */
const tap = (page: Page, name: string) => page.getByRole('button', { name, exact: true }).last().tap()

async function writeComment(page: Page, text: string): Promise<void> {
  // Only fills the field and sends nothing, so that a test can also leave the words unfinished.
  await tap(page, '写评论')
  await page.getByRole('textbox', { name: '写评论' }).fill(text)
}

it('leads two people through one evening, and lets each see what the other sends', { timeout: 240_000 }, async () => {
  const viewer = await openVisitor({ phone: 'ios', as: 'chenmo' })
  const size = { width: 360, height: 640 }
  const author = await openVisitor({ phone: 'android', as: 'linwan', meets: viewer, size })
  // Ten minutes leave both visitors time to enter before the start, which the test later moves up
  // to five seconds.
  const evening = await beginEvening(viewer, { inSeconds: 600 })
  await enterRoom(viewer, evening)
  await enterRoom(author, evening, 'creator')
  const pages = [viewer.page, author.page]
  /** All of it follows by itself: the later words may have come and gone while somebody still looks for the first. */
  const showBoth = (...texts: (string | RegExp)[]) =>
    Promise.all(pages.flatMap((page) => texts.map((text) => untilShown(page, text, 90_000))))

  await showBoth(/距离开场 \d+ 分钟/)
  // What they send to each other takes its time on a busy machine.
  const begin = () => evening.change({ inSeconds: 5, growSeconds: 120 })
  // The waits are started before the change, so that words which come quickly are not missed.
  await Promise.all([showBoth('直播中 · 主创致辞', '首映礼现场'), begin()])
  for (const page of pages) await expectTogether(page, evening)

  await tap(viewer.page, '评论')
  await writeComment(viewer.page, '这把伞我认得')
  await tap(viewer.page, '发送')
  await tap(author.page, '评论')
  await author.page.getByText('这把伞我认得').waitFor()
  // The comments have to be closed first, for the button 发弹幕 belongs to the room below them.
  await author.page.keyboard.press('Escape')
  await tap(author.page, '发弹幕')
  await author.page.getByRole('textbox', { name: '弹幕输入' }).fill('雨还在下')
  await seeInPassing(viewer.page, '雨还在下', () => tap(author.page, '发送弹幕'))
  await tap(author.page, '霸屏')
  await tap(author.page, '自定义')
  await author.page.getByRole('textbox', { name: '想对全场说的话' }).fill('谢谢你们今晚都在')
  await seeInPassing(viewer.page, '谢谢你们今晚都在', () => tap(author.page, '发送霸屏'))

  // On a busy machine the first clip may be over by now.
  const isOn = async (clip: string) => (await evening.rowOn())?.item.programItemId === clip
  // Skips only if the first clip is still on; otherwise the skip would hit the one after it.
  if (await isOn('item-2')) await evening.skipToEnd()
  await expect.poll(() => isOn('item-3'), { timeout: 60_000 }).toBe(true)
  await Promise.all([showBoth('THE END', '主创致谢中', '首映礼结束'), evening.skipToEnd()])
})

/**
 * Plays a screen going off and on: the document gets a hidden value of its own, and the event
 * tells the app to read it. The property is configurable, as it is defined again when the screen
 * comes back. Only hidden changes, not visibilityState.
 */
const turnScreen = (page: Page, isOff: boolean) =>
  page.evaluate((hidden) => {
    Object.defineProperty(document, 'hidden', { configurable: true, value: hidden })
    document.dispatchEvent(new Event('visibilitychange'))
  }, isOff)

const BREAKS: Record<string, (app: OpenedApp) => Promise<unknown>> = {
  'twenty seconds without network': async ({ context, page }) => {
    await context.setOffline(true)
    await page.waitForTimeout(20_000)
    await context.setOffline(false)
  },
  'a call': async ({ page }) => {
    await turnScreen(page, true)
    await page.waitForTimeout(5000)
    await turnScreen(page, false)
  },
  'a token that has run out': ({ service }) =>
    service.fail({ path: '/api/v1/premieres/*', does: 'refuse', status: 401, code: 'unauthorized', times: 1 }),
}

it.each(Object.entries(BREAKS))(
  'leads back to the others after %s, with every comment once and the words that were being written',
  async (_name, breakOff) => {
    const app = await openVisitor({ phone: 'android', as: 'chenmo' })
    const { page } = app
    // The evening has already been on for twelve seconds when the visitor enters.
    const evening = await beginEvening(app, { inSeconds: -12 })
    await enterRoom(app, evening)
    await expectTogether(page, evening)
    await tap(page, '评论')
    await evening.change({ comment: '第一句' })
    await page.getByText('第一句').waitFor()
    await writeComment(page, '还没写完')
    // Not awaited yet, so that the comment is said while the connection breaks. It reaches the
    // visitor either just before the break or only by catching up afterwards.
    const said = evening.change({ comment: '第二句' })
    await breakOff(app)
    await said
    await evening.change({ comment: '第三句' })
    await page.getByText('第三句').waitFor({ timeout: 30_000 })
    await expectTogether(page, evening)
    // A count of 1 rules out both a lost comment and one that came twice, live and again when the
    // app caught up.
    for (const text of ['第一句', '第二句', '第三句']) expect(await page.getByText(text).count()).toBe(1)
    // The keyboard may have gone with the call.
    expect(await page.getByRole('button', { name: '写评论', includeHidden: true }).textContent()).toContain('还没写完')
  },
)

it.each([
  [
    'the page was loaded anew',
    async ({ page }: OpenedApp) => {
      // The reload is meant to fall into the entering, which runs at the same time.
      await page.waitForTimeout(1000)
      await page.reload()
    },
  ],
  [
    'the first connect was lost',
    ({ service }: OpenedApp) => service.fail({ path: '/api/v1/premieres/*', does: 'drop-request', times: 1 }),
  ],
  [
    'the phone is a minute ahead',
    ({ page }: OpenedApp) =>
      page.evaluate(() => {
        // The old function is kept first, as the new one would otherwise call itself without end.
        // An app that trusted the phone's clock would now be 60 seconds off.
        const { now } = Date
        Date.now = () => now() + 60_000
      }),
  ],
])('finds the second that all see when %s', async (_name, breakOff) => {
  const app = await openVisitor({ phone: 'android', as: 'chenmo' })
  const evening = await beginEvening(app, { inSeconds: -12 })
  // Started without waiting, so that the break takes effect while the room is being entered. It is
  // awaited afterwards to let its errors come out.
  const broken = breakOff(app)
  await enterRoom(app, evening)
  await broken
  await expectTogether(app.page, evening)
  expect(await app.page.getByText('暂时无法进入放映厅').count()).toBe(0)
})

it('goes on with the speech that a call has broken off', async () => {
  const app = await openVisitor({ phone: 'android', as: 'chenmo' })
  const evening = await beginEvening(app, { inSeconds: 0, speeches: 'long' })
  await enterRoom(app, evening)
  // Matches a clock such as 00:07/00:45, of which readSecond takes the characters 3 and 4, here
  // 07, so 7.
  const clock = app.page.getByText(/^00:\d\d\/00:\d\d$/)
  const readSecond = async () => Number((await clock.textContent())?.slice(3, 5))
  await expect.poll(readSecond, { timeout: 30_000 }).toBeGreaterThan(3)
  await turnScreen(app.page, true)
  await app.page.waitForTimeout(2000)
  await turnScreen(app.page, false)
  await app.page.waitForTimeout(2000)
  const second = await readSecond()
  // Still above 3 after the call shows that the speech has not begun anew; the poll below shows
  // that it is running and not just standing there.
  expect(second).toBeGreaterThan(3)
  await expect.poll(readSecond).toBeGreaterThan(second)
})

/** Runs in the page: as browsers do before somebody has touched it. */
function refuseSound(): void {
  const { play } = HTMLMediaElement.prototype
  // The browser itself takes each look of a test for a touch.
  let isTouched = false
  // Listens in the capture phase, so that the touch is known before any handler of the app calls
  // play in answer to it.
  addEventListener('pointerup', () => (isTouched = true), { capture: true })
  HTMLMediaElement.prototype.play = async function (this: HTMLMediaElement) {
    // Without a touch only a muted video may play; sound elements are refused. As the function is
    // async, the error becomes a rejected promise, which is how browsers refuse.
    const mayPlay = isTouched || (this instanceof HTMLVideoElement && this.muted)
    if (!mayPlay) throw new DOMException('Touch the page first', 'NotAllowedError')
    return play.call(this)
  }
}

it('shows the film to guests who touch nothing, also to one without a network during the speech', async () => {
  const desk = await openApp({ path: '/pages/launch/conference' })
  const evening = await beginEvening(desk, { inSeconds: 15 })
  const path = `/pages/launch/conference-room?premiereId=${evening.premiereId}&role=viewer`
  const enter = async (as: string): Promise<OpenedApp> => {
    const guest = await openApp({ as, meets: desk, path })
    // The init script takes hold only in documents loaded after it, hence the reload, during which
    // the words are watched for.
    await guest.context.addInitScript(refuseSound)
    await seeInPassing(guest.page, '直播中 · 灯光渐暗', () => guest.page.reload())
    return guest
  }
  const [waiting, cutOff] = await Promise.all([enter('chenmo'), enter('suye')])
  // One guest loses the network during the speech and gets it back only when the film, item-2, is
  // on. The other stays connected, for comparison.
  await cutOff.context.setOffline(true)
  await expect.poll(async () => (await evening.rowOn())?.item.programItemId, { timeout: 60_000 }).toBe('item-2')
  await cutOff.context.setOffline(false)
  await expectTogether(cutOff.page, evening, 10_000)
  await expectTogether(waiting.page, evening)
  // The film runs muted for both, so each page has to offer the sound by a touch.
  for (const { page } of [waiting, cutOff]) await page.getByText('轻触开启声音').waitFor()
})

it('asks for a tap where a phone saves power, and leads to the others with it', async () => {
  const app = await openVisitor({ phone: 'ios', as: 'chenmo' })
  const evening = await beginEvening(app, { inSeconds: -12 })
  // Must come before the room is entered, so that the first attempt to play already meets the
  // power saving.
  await app.page.evaluate(savePower)
  await enterRoom(app, evening)
  await app.page.getByText('轻触开始播放').waitFor()
  await app.page.locator('.room').tap()
  await expectTogether(app.page, evening, 10_000)
  await expect.poll(() => app.page.getByText('轻触开始播放').count()).toBe(0)
})
