/*
 * Tests reading aloud: which sentence is marked, how speech goes on after a call or a video, how
 * it crosses into the next chapter, and whether its temporary files are removed. Each test starts
 * through listen, which returns once speech is running. From there voice steers the posed phone
 * inside the page, while markedText and countTemporaryFiles read the results.
 */
import type { Page } from 'playwright-core'
import { expect, it } from 'vitest'
import { tapAfterSheet } from './support/after-sheet'
import { openApp, type OpenedApp } from './support/app'
import { playGuestVideo } from './support/guest-video'

const STORY = '/pages/consume/novel-read-content?releaseId=story-moon-fever'

/** Opens the story and listens to it. */
async function listen(mode = 'scroll'): Promise<OpenedApp> {
  const size = { width: 360, height: 560 }
  const app = await openApp({ as: 'linwan', path: `${STORY}&chapter=story-moon-fever-c1`, size })
  const { page } = app
  if (mode === 'paged') {
    await page.getByRole('button', { name: '设置', exact: true }).tap()
    await page.getByRole('button', { name: '左右翻页' }).tap()
    await page.keyboard.press('Escape')
  }
  await page.getByRole('button', { name: '听故事' }).tap()
  // The pause button stands for running speech, so callers may skip or disturb from here on.
  await page.getByRole('button', { name: '暂停' }).waitFor()
  return app
}

/** What is marked and in view. */
const markedText = (page: Page): Promise<string> =>
  page.evaluate(() => {
    // Marks are boxes apart from the text, so the marked words are found by position. A character
    // from 100 to 118 has its centre at 109 and counts as marked by a box from 90 to 200, if the
    // heights fit too.
    const boxes = [...document.querySelectorAll('.reader-speech-mark')].map((mark) => mark.getBoundingClientRect())
    const view = document.querySelector('.reader-text-window')?.getBoundingClientRect()
    const range = document.createRange()
    const texts = [...document.querySelectorAll('.reader-typeset p')].flatMap(({ firstChild: node }) => {
      if (!(node instanceof Text)) return []
      return Array.from(node.data, (character, index) => {
        range.setStart(node, index)
        range.setEnd(node, index + 1)
        const { left, right, top, bottom } = range.getBoundingClientRect()
        const [x, y] = [(left + right) / 2, (top + bottom) / 2]
        // Characters outside the reader's window are dropped, so a mark that was not scrolled into
        // view gives an empty text.
        if (!view || x < view.left || x > view.right || y < view.top || y > view.bottom) return ''
        return boxes.some((box) => x > box.left && x < box.right && y > box.top && y < box.bottom) ? character : ''
      })
    })
    return texts.join('')
  })

const voice = (page: Page) => ({
  // Gives undefined while there is no reader voice, which the first test uses to tell that a call
  // has ended it.
  timeMs: () => page.evaluate(() => window.posedPhone?.readerVoice?.timeMs()),
  skipTo: (timeMs: number) => page.evaluate((toMs) => window.posedPhone?.readerVoice?.skipTo(toMs), timeMs),
  disturb: (by: 'system' | 'call') => page.evaluate((from) => window.posedPhone?.readerVoice?.disturb(from), by),
})

const countTemporaryFiles = (page: Page): Promise<number> =>
  page.evaluate(async () => {
    // Opening a cache that doesn't exist creates an empty one, so the count is then 0 and not an
    // error.
    const files = await (await caches.open('posed-phone-files')).keys()
    return files.filter(({ url }) => url.includes('/_tmp/')).length
  })

it('marks the spoken sentence, goes on after a call, and yields to a video', async () => {
  const { page } = await listen()
  const { timeMs, skipTo, disturb } = voice(page)
  await expect.poll(() => markedText(page)).toBe('月亮发烧了。')
  await skipTo(3000)
  await expect.poll(() => markedText(page)).toBe('是值夜班的护士顾小云先发现的。')
  await disturb('call')
  expect(await timeMs()).toBeUndefined()
  await page.getByRole('button', { name: '继续' }).tap()
  await expect.poll(timeMs).toBeGreaterThan(3000)
  // Together with the line before, this shows that speech went on near 3000, and neither began
  // anew nor ran far ahead.
  expect(await timeMs()).toBeLessThan(5000)

  // Undefined while the page has no such video, so only a video that is there and paused satisfies
  // the check below.
  const isVideoPaused = () => page.evaluate(() => document.querySelector<HTMLVideoElement>('#guest')?.paused)
  await playGuestVideo(page)
  await tapAfterSheet(page.getByRole('button', { name: '继续' }))
  await expect.poll(isVideoPaused).toBe(true)
  await expect.poll(timeMs).toBeGreaterThan(3000)
})

it.each(['scroll', 'paged'])('turns to the next chapter and reads on (%s)', async (mode) => {
  const { page } = await listen(mode)
  const { skipTo } = voice(page)
  await skipTo(26_800)
  await expect.poll(() => markedText(page)).toContain('三十八度五。')
  await skipTo(11_000)
  await page.getByRole('heading', { name: '第二章 多喝水' }).waitFor()
  await expect.poll(() => markedText(page)).toBe('小云说，难受的时候，要多喝水。')
})

it('leaves no file behind, also when the next one comes late', async () => {
  const { page, service } = await listen()
  await expect.poll(() => countTemporaryFiles(page)).toBe(2)
  await service.fail({ path: '/media/speech/*', does: 'answer-late', delayMs: 1000 })
  const asked = page.waitForRequest(/speech\/moon-fever-2-1/)
  await voice(page).skipTo(26_900)
  // The tap on cancel must fall while this file is on its way. Its answer comes 1000 ms late, and
  // the 1500 ms after the tap outlast it, so a file stored too late would be counted.
  await asked
  await page.getByRole('button', { name: '取消' }).tap()
  await page.waitForTimeout(1500)
  expect(await countTemporaryFiles(page)).toBe(0)
})
