/*
 * Follows a story through the whole app: where it opens again, how it goes on without the service,
 * and how it is left. Places are compared by the first characters in the window, which firstLine
 * reads from the screen, so the tests don't depend on how the app stores a position.
 */
import { expect, it } from 'vitest'
import { openApp, type OpenedApp } from './support/app'

const STORY = '/pages/consume/novel-read-content?releaseId=story-umbrella'

/** The first characters that are whole inside the reader's window. */
const firstLine = ({ page }: OpenedApp): Promise<string> =>
  page.evaluate(() => {
    const window = document.querySelector('.reader-text-window')?.getBoundingClientRect()
    if (!window) return ''
    // Probes downwards in steps of 6 pixels, because a point may fall between lines or on
    // something other than text. A window whose top is at 100 is probed at 112, 118 and so on. The
    // first text found gives up to eight characters from the caret on; if there is none, the
    // result is empty.
    for (let y = window.top + 12; y < window.bottom; y += 6) {
      const place = document.caretPositionFromPoint(window.left + 30, y)
      const text = place?.offsetNode.textContent ?? ''
      if (place?.offsetNode.nodeType === Node.TEXT_NODE && text) return text.slice(place.offset, place.offset + 8)
    }
    return ''
  })

const textIsThere = ({ page }: OpenedApp): Promise<unknown> => page.waitForSelector('.reader-typeset p')

it.each(['scroll', 'paged'])('goes on at the same line after a restart, and on another phone (%s)', async (mode) => {
  const app = await openApp({ as: 'linwan', path: `${STORY}&chapter=story-umbrella-c3` })
  const { page, service } = app
  await textIsThere(app)
  if (mode === 'paged') {
    await page.getByRole('button', { name: '设置', exact: true }).tap()
    await page.getByRole('button', { name: '左右翻页' }).tap()
    await page.keyboard.press('Escape')
    // The text hears no keys before the settings are gone.
    await page.locator('.reader-text-window:not(.is-blocked)').press('ArrowRight')
  } else {
    await page.locator('.reader-text-window').evaluate((window) => window.scrollBy(0, 500))
  }
  // The phone has noted the place, and the server hasn't heard of it yet.
  await page.waitForTimeout(600)
  const line = await firstLine(app)
  // An empty line would equal another empty line later and make the comparisons worthless.
  expect(line).not.toBe('')

  await page.reload()
  await textIsThere(app)
  await expect.poll(() => firstLine(app)).toBe(line)
  await expect
    .poll(async () => (await service.call('GET', '/dev/reading-progress')) as object[])
    .toMatchObject([{ componentId: 'story-umbrella-c3', lastPosition: expect.toSatisfy((at: number) => at > 1000) }])

  // Without the bookmark in local storage the phone is like a new one, and the place has to come
  // from the server, which the poll above has seen to hold it.
  await page.evaluate(() => localStorage.removeItem('lumo.reader.bookmark.release:story-umbrella'))
  // The address must not name the chapter either, or it would give part of the answer. The reload
  // makes sure that the app starts anew, even where the two addresses differ in their hash alone.
  await page.goto(page.url().replace(/&chapter=[^&]*/, ''))
  await page.reload()
  await textIsThere(app)
  await expect.poll(() => firstLine(app)).toBe(line)
})

it('turns to the next chapter although the service hangs', async () => {
  const app = await openApp({ path: `${STORY}&chapter=story-umbrella-c5` })
  const { page, service } = app
  await textIsThere(app)
  await page.getByRole('button', { name: '下一章' }).tap()
  await page.getByRole('heading', { name: '第六章 生意就是生意' }).waitFor()
  // Gives the app a moment to fetch the chapter after this one while the service still answers.
  // From the next line on, requests under /api/ hang, so the seventh chapter can't come from
  // there.
  await page.waitForTimeout(1000)
  await service.fail({ path: '/api/*', does: 'hang' })
  await page.getByRole('button', { name: '下一章' }).tap()
  const next = page.getByRole('heading', { name: '第七章 不候' })
  await expect.poll(() => next.isVisible(), { timeout: 2000 }).toBe(true)
})

it('closes one thing at a time on the way back, and leads from a link to the story', async () => {
  const { page } = await openApp({ path: STORY })
  await page.getByRole('button', { name: '目录' }).tap()
  await page.getByRole('dialog', { name: '故事目录' }).getByRole('button', { name: '第二章 周记修伞' }).waitFor()
  // The first step back closes the contents and leaves the reader open; the button then leads to
  // the story's own page, though the app was entered through a link.
  await page.goBack()
  await expect.poll(() => page.getByRole('dialog', { name: '故事目录' }).count()).toBe(0)
  await page.getByRole('button', { name: '返回' }).tap()
  await page.getByRole('button', { name: '开始阅读' }).waitFor()
  await page.getByRole('button', { name: '开始阅读' }).tap()
  await page.waitForSelector('.reader-typeset p')
})
