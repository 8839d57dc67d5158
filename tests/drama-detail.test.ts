/*
 * Follows a viewer through a drama's page: to other dramas and back, between tabs, to an episode,
 * and through writing a review as a guest. Most tests wait for the play button first, since it
 * shows that the server has answered. Several then compare a state with an earlier one, such as
 * the chosen tab, a position on screen or a draft, because the concern is what must survive a
 * step. The last one measures how text is laid out.
 */
import { expect, it } from 'vitest'
import { findSamplePerson } from '../service/people'
import { tapAfterSheet } from './support/after-sheet'
import { openApp } from './support/app'
import { signIn } from './support/create-tab'
import { seeInPassing } from './support/passing-words'

const DRAMA = '/pages/consume/drama-detail?releaseId=drama-umbrella'

it('leads from a drama to another one of its author, and back to where the viewer was', async () => {
  const { page } = await openApp({ as: 'linwan', path: DRAMA })
  // Other dramas are offered once the server has answered; the feed may have lent the page a card before.
  await page.getByRole('button', { name: '开始播放' }).waitFor()
  const reviews = page.getByRole('tab', { name: '剧评' })
  // Moves away from the tab that was open at first, so that coming back to it can be told apart
  // from starting over.
  await reviews.tap()
  await page.getByRole('button', { name: '查看视频切换' }).tap()
  const cards = page.getByRole('button', { name: /^查看《.*》视频信息$/ })
  await expect.poll(() => cards.count()).toBe(3)

  await page.getByRole('button', { name: '返回视频信息' }).tap()
  expect(await reviews.getAttribute('aria-selected')).toBe('true')

  await page.getByRole('button', { name: '查看视频切换' }).tap()
  await expect.poll(() => cards.count()).toBe(3)
  // The first tap brings the second drama to the centre, the next one opens it.
  await page.getByRole('button', { name: '切到第2部' }).tap()
  // Read from the card marked as current after the switch, so the test depends on no particular
  // title.
  const title = await page.locator('[aria-current] h2').textContent()
  await page.getByRole('button', { name: '继续播放' }).tap()
  // The page that was left may still be in the document with its heading; the last one belongs to
  // the newest.
  await expect.poll(() => page.getByRole('heading', { level: 1 }).last().textContent()).toBe(title)
})

it('leaves the tabs where they are when another one is chosen', async () => {
  const { page } = await openApp({ as: 'linwan', path: DRAMA })
  await page.getByRole('button', { name: '开始播放' }).waitFor()
  // A position measured during the entrance animation would differ later for no fault of the tabs.
  // As long as main is missing the comparison is with undefined, so the wait goes on.
  await page.waitForFunction(() => document.querySelector('.page:not([inert]) main')?.getAnimations().length === 0)
  const tabs = page.getByRole('tablist', { name: '视频详情分类' })
  // At the very bottom a shorter panel is most likely to pull the scroll position back, and the
  // tabs with it.
  await page.locator('.drama-detail__body').evaluate((body) => body.scrollTo(0, body.scrollHeight))
  const before = await tabs.boundingBox()
  for (const name of [/^剧评/, '相关推荐', '其他视频信息']) {
    await page.getByRole('tab', { name }).tap()
    // Compares place and size exactly, right after the tap, so even a shift by a pixel counts.
    expect(await tabs.boundingBox()).toEqual(before)
  }
})

it('has room for many episodes', async () => {
  const { page } = await openApp({ as: 'linwan', path: DRAMA })
  await page.getByRole('button', { name: '开始播放' }).tap()
  const cancel = page.getByRole('button', { name: '取消' })
  // Without a box y is undefined, the check throws, and the poll tries again until the sheet has
  // brought the button above 844.
  await expect.poll(async () => (await cancel.boundingBox())?.y).toBeLessThan(844)
  await page.getByRole('heading', { name: '选集' }).waitFor()
  await page.getByRole('button', { name: '第 24 集' }).tap()
  await expect.poll(() => page.url()).toContain('episodeId=drama-umbrella-e24')
})

it('lets a guest sign in to publish what they wrote', async () => {
  const app = await openApp({ path: DRAMA })
  const { page } = app
  const button = (name: string) => page.getByRole('button', { name, exact: true })
  const field = page.getByRole('textbox', { name: '剧评内容' })
  await page.getByRole('tab', { name: '剧评' }).tap()
  await button('写剧评').tap()
  await button('5 星').tap()
  await field.fill('红伞撑开的那一刻，我就知道值了。')
  await button('发表剧评').tap()
  // Stars and text were entered before anyone signed in. The steps below expect both to outlast
  // the detour through the sign-in.
  await page.getByText('登录后可以发表剧评').waitFor()
  await button('去登录').tap()
  await signIn(app, findSamplePerson('suye')?.phone ?? '')
  await expect.poll(() => field.inputValue()).toContain('红伞')
  expect(await button('5 星').getAttribute('aria-pressed')).toBe('true')
  // The tap goes in as a callback, because the message may be gone before a later look could find
  // it.
  await seeInPassing(page, '剧评已发布', () => button('发表剧评').tap())
  await tapAfterSheet(page.getByRole('tab', { name: '剧评' }))
  await page.getByRole('article').filter({ hasText: '红伞撑开的那一刻' }).waitFor()
})

it('keeps a title that runs the other way from turning round the words beside it', async () => {
  const { page } = await openApp({ as: 'linwan', path: DRAMA })
  await page.getByRole('button', { name: '分享' }).tap()
  const line = page.locator('.share__name')
  await line.waitFor()
  // The line has to consist of three nodes: words, title, words.
  const places = await line.evaluate((element) => {
    const [before, title, after] = element.childNodes
    // An empty list counts as sorted, so the check for three places below is what turns a missing
    // node into a failure.
    if (!before || !title || !after) return []
    // U+202E makes the text after it run from right to left. Unless the title is isolated, this
    // carries on into the words behind it.
    title.textContent = '\u202Eabc'
    return [before, title, after].map((node) => {
      // Text nodes have no box of their own; a range around their contents can be measured.
      const range = document.createRange()
      range.selectNodeContents(node)
      return range.getBoundingClientRect().left
    })
  })
  expect(places).toHaveLength(3)
  // Left edges that already rise from first to last mean that the words still stand in reading
  // order.
  expect(places).toEqual([...places].sort((one, other) => one - other))
})
