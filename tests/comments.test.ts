/*
 * Tries out the comment sheet: writing, answering, reporting, blocking and the limit on length.
 * openComments opens a kit page on the local back end, taps the named button and returns once the
 * first comment is there, so its callers can act on a filled sheet. The test for the limit goes
 * through the app's player page instead.
 */
import { expect, it } from 'vitest'
import { developmentOrigin, openApp } from './support/app'
import { seeInPassing } from './support/passing-words'

/** The comments that the kit shows, over the local back end. */
async function openComments(name: string, pose: Record<string, string> = {}) {
  const origin = developmentOrigin()
  // The given pose is spread last, so a test can replace the section or the keyboard set here.
  const query = { section: 'comments', keyboard: 'touch', ...pose }
  const app = await openApp({ origin, file: 'dev/kit/phone.html', as: 'linwan', pose: query })
  // The exact match applies to plain strings only; Playwright ignores it for a regular expression,
  // which is why one can be passed as well.
  const tap = (label: string | RegExp) => app.page.getByRole('button', { name: label, exact: true }).first().tap()
  await tap(name)
  const sheet = app.page.getByRole('dialog', { name: '评论', exact: true })
  await sheet.getByRole('article').first().waitFor()
  return { ...app, tap, sheet }
}

it('shows a comment once whose answer was lost, and reports and blocks from others', async () => {
  const { page, service, sheet, tap } = await openComments('首页评论')
  // The comment is stored but the page never hears of it. Whatever the app does next, the sheet
  // must show the text once and not a second time.
  await service.fail({ path: '/api/v1/comments', method: 'POST', does: 'drop-answer' })
  const list = sheet.locator('.comment-scroller')
  // Scrolled away from the top first, so that the 0 checked below proves that sending brought the
  // list back up.
  await list.evaluate((element) => void (element.scrollTop = 500))
  await tap('写评论')
  await page.getByRole('textbox', { name: '写评论' }).fill('雨停了，人还在。')
  await page.getByRole('dialog', { name: '写评论' }).getByRole('button', { name: '发送' }).tap()
  await sheet.getByRole('article').first().getByText('雨停了，人还在。').waitFor()
  expect(await list.evaluate(({ scrollTop }) => scrollTop)).toBe(0)
  expect(await sheet.getByText('雨停了，人还在。').count()).toBe(1)
  expect(await sheet.getByRole('button', { name: '写评论' }).textContent()).toContain('有趣的评论千万条')

  await tap('更多操作')
  await page.getByRole('button', { name: '举报', exact: true }).last().tap()
  await page.getByRole('dialog', { name: '内容举报' }).getByRole('button', { name: '关闭' }).tap()
  await tap('更多操作')
  await tap('拉黑用户')
  await seeInPassing(page, '已加入黑名单', () => tap('拉黑'))
  expect(await service.call('GET', '/dev/blocks')).toHaveLength(1)
})

it('says how long a comment may be when somebody dictates more', async () => {
  const { page } = await openApp({ as: 'suye', path: '/pages/consume/player?releaseId=drama-umbrella' })
  await page.getByRole('button', { name: '评论' }).first().tap()
  await page.getByRole('button', { name: '写评论' }).tap()
  const field = page.getByRole('textbox', { name: '写评论' })
  // One short of the limit: of the four characters dictated, the first still fits and the other
  // three are left out.
  await field.fill('雨'.repeat(499))
  const notice = page.getByRole('status').getByText('最多 500 个字，多出来的没有写进去')
  // What says so is loaded after the first picture.
  const dictate = () => page.keyboard.insertText('下了一夜')
  // Each round dictates again until the notice is there. That doesn't change the result, because
  // the field is full after the first round: 499 + 1 = 500.
  await expect.poll(() => dictate().then(() => notice.count())).toBe(1)
  expect(await field.inputValue()).toBe(`${'雨'.repeat(499)}下`)
})

it("answers somebody from the phone's own text field", async () => {
  const { page, sheet, tap } = await openComments('播放页评论', { 'comment-input': 'native' })
  await tap(/^回复./)
  const field = page.getByRole('textbox', { name: '原生评论输入' })
  await expect.poll(() => field.getAttribute('placeholder')).toMatch(/^回复/)
  await field.fill('同感')
  await field.press('Enter')
  await sheet.getByText('收起回复').waitFor()
  await sheet.getByRole('article').nth(1).getByText('同感').waitFor()
  await expect.poll(() => field.inputValue()).toBe('')
})
