/*
 * Opens each sheet that has a text field, from the feed and from the pages that offer it, and
 * checks that field and button stay above the keyboard while the page behind doesn't move. `WAYS`
 * describes how to get to a sheet and how to tell that it was sent, `cases` spreads that over the
 * phones, and one test walks through them all. `readPage` is taken before the sheet opens and
 * again with the keyboard up. Two further tests cover a refused PIN and the focus on the search
 * page.
 */
import type { Locator, Page } from 'playwright-core'
import { expect, it } from 'vitest'
import { openApp, type OpenAppOptions } from './support/app'
import { seeInPassing } from './support/passing-words'

/**
 * The window's height less the keyboard's: nothing may reach below 340.
 */
const KEYBOARD_TOP = 640 - 300
const PLAYER = '/pages/consume/player?releaseId=drama-umbrella'
const DRAMA = '/pages/consume/drama-detail?releaseId=drama-umbrella'
const REVIEWS = '/pages/consume/reviews-list?releaseId=drama-umbrella'
const STORY = '/pages/consume/novel-detail?releaseId=story-umbrella'

interface Way {
  /** The feed when nothing is said. */
  path?: string
  /** The buttons and tabs that lead to the sheet. */
  taps: (string | RegExp)[]
  field: string
  submit: string
  /** What tells that a single tap was enough, and whether it leaves by itself. */
  answer?: string
  /**
   * Such an answer must be watched for while the button is pressed, not looked up afterwards.
   */
  isPassing?: boolean
}

/**
 * Without an `answer`, the test takes the field's disappearance as proof that the tap worked.
 */
const TITLE = { taps: [/^分享/, '编辑标题'], field: '编辑分享标题', submit: '完成' }
const REPORT = { taps: [/^分享/, '举报作品'], field: '举报说明', submit: '提交举报', answer: '举报编号：JB' }
/**
 * The answer is the very text that the test types, so the comment itself has to turn up on the
 * page.
 */
const COMMENT = { taps: [/^评论/, '写评论'], field: '写评论', submit: '发送', answer: '写在键盘上面' }
const DANMAKU = { taps: [/发.*弹幕/], field: '弹幕输入', submit: '发送弹幕' }
/**
 * The taps are missing here because the two pages lead to the sheet in different ways, so this
 * isn't a `Way` by itself.
 */
const REVIEW = { field: '剧评内容', submit: '发表剧评', answer: '剧评已发布', isPassing: true }

const WAYS: Record<string, Way> = {
  'share title on the feed': TITLE,
  'share title on the player': { path: PLAYER, ...TITLE },
  'share title on a drama': { path: DRAMA, ...TITLE },
  'share title on a story': { path: STORY, ...TITLE },
  'report on the feed': REPORT,
  'report on the player': { path: PLAYER, ...REPORT },
  'comment on the feed': COMMENT,
  'comment on the player': { path: PLAYER, ...COMMENT },
  'danmaku on the feed': DANMAKU,
  'danmaku on the player': { path: PLAYER, ...DANMAKU },
  'review on a drama': { path: DRAMA, taps: ['剧评', '写剧评'], ...REVIEW },
  'review in the list of reviews': { path: REVIEWS, taps: ['写剧评'], ...REVIEW },
}

async function openPage(phone: 'ios' | 'android', options: OpenAppOptions) {
  const size = { width: 360, height: 640 }
  // The options come last and may replace any of the defaults before them.
  const app = await openApp({ phone, as: 'suye', size, pose: { keyboard: 'touch' }, ...options })
  if (phone === 'ios') await app.page.getByRole('button', { name: '同意并继续' }).tap()
  return app
}

/** Where everything behind the sheet is. */
const readPage = (page: Page) =>
  page.evaluate(() => {
    // Only the page in front is measured, and its sheet is left out, since that is meant to move.
    const elements = document.querySelectorAll(
      '.page:not([inert]) :is(.app-page-shell, main, main > :not(.sheet), nav)',
    )
    return Array.from(elements, (element) => {
      // Whole pixels keep tiny differences in layout from counting as movement.
      const { top, height } = element.getBoundingClientRect()
      // Its other classes tell, for instance, that the page is just coming.
      return `${element.classList[0]} ${Math.round(top)} ${Math.round(height)}`
    })
  })

/** Above the keyboard, and under nothing else. */
const isWhole = (element: Locator) =>
  element.evaluate((one, keyboardTop) => {
    // Two points on the middle line are probed, 3 pixels inside the upper and the lower edge. A
    // hit on a child counts too. A button from 290 to 334 is probed at 293 and 331, and one that
    // ends at 341 fails at once.
    const { left, right, top, bottom } = one.getBoundingClientRect()
    const isOnTop = (y: number) => one.contains(document.elementFromPoint((left + right) / 2, y))
    return top >= 0 && bottom <= keyboardTop && isOnTop(top + 3) && isOnTop(bottom - 3)
  }, KEYBOARD_TOP)

/**
 * Twelve ways on iOS and the four that start from the feed on Android make sixteen cases.
 */
const cases = Object.entries(WAYS).flatMap(([name, way]) => [
  { name, phone: 'ios' as const, way },
  // Android makes the window shorter. What that does to a page doesn't depend on the sheet.
  ...(way.path ? [] : [{ name, phone: 'android' as const, way }]),
])

it.each(cases)('keeps a $name above the keyboard and the page in its place ($phone)', async ({ phone, way }) => {
  const { path = '/pages/launch/conference', taps, field, submit, answer, isPassing } = way
  const { page } = await openPage(phone, { path })
  if (!way.path) await page.getByRole('button', { name: '首页' }).tap()
  const find = (name: string | RegExp) => page.getByRole('button', { name }).or(page.getByRole('tab', { name })).first()
  // All taps but the last are made here. For a title that opens the share sheet, and 编辑标题 is then
  // merely awaited, so the page can be measured before the field's own sheet comes. With a single
  // tap, as for danmaku, the loop does nothing.
  for (const name of taps.slice(0, -1)) await find(name).tap()
  await find(taps.at(-1) ?? '').waitFor()
  // A page that comes in has not found its place yet.
  await expect.poll(() => page.locator('.page:not([inert]) .app-page-shell__body--entering').count()).toBe(0)
  const before = await readPage(page)
  await find(taps.at(-1) ?? '').tap()

  const text = page.getByRole('textbox', { name: field })
  const button = page.getByRole('button', { name: submit, exact: true }).last()
  await text.tap()
  await text.fill('写在键盘上面')
  await expect.poll(() => isWhole(text)).toBe(true)
  await expect.poll(() => isWhole(button)).toBe(true)
  // The keyboard is open by now, so a page that was scrolled or squeezed to make room shows up
  // here.
  expect(await readPage(page)).toEqual(before)

  // A finger stays on the glass for longer than a keyboard needs to close.
  const press = () => button.click({ delay: 150 })
  if (answer && isPassing) return seeInPassing(page, answer, press)
  await press()
  if (answer) await page.getByText(answer).first().waitFor()
  else await text.waitFor({ state: 'detached' })
})

it('asks again for a wrong PIN, with the keyboard still open', async () => {
  const { page, service } = await openPage('ios', { path: '/pages/launch/conference' })
  // The mode is switched on at the server, and the page learns of it with the reload.
  await service.call('POST', '/dev/minor-mode', { enabled: true })
  await page.reload()
  // The name must be exact, as 未成年人模式 is also a part of the next button's name.
  const tap = (name: string) => page.getByRole('button', { name, exact: true }).tap()
  await tap('未成年人模式')
  await tap('关闭未成年人模式')
  const field = page.getByLabel('四位监护密码')
  const confirm = page.getByRole('button', { name: '确认关闭' })
  await field.fill('0000')
  await expect.poll(() => isWhole(confirm)).toBe(true)
  await confirm.click({ delay: 150 })
  await page.getByText('监护密码不正确').waitFor()
  expect(await field.inputValue()).toBe('')
  expect(await isWhole(confirm)).toBe(true)
  // This types into whatever has the focus, without touching the field. It works only if the
  // refused PIN has left the focus where it was.
  await page.keyboard.type('1234')
  await confirm.tap()
  await page.getByRole('button', { name: '搜索' }).waitFor()
})

it.each([
  ['/pages/consume/search', true],
  ['/pages/consume/search?tag=慢热', false],
])('opens %s with the keyboard: %s', async (path, hasKeyboard) => {
  const { page } = await openApp({ path, pose: { keyboard: 'touch' } })
  await page.getByRole('search').waitFor()
  // The focus is read once and not polled, so the change of pages has to be over first.
  await page.waitForSelector('.page-stack:not(.is-changing)')
  expect(await page.getByRole('textbox').evaluate((field) => field === document.activeElement)).toBe(hasKeyboard)
})
