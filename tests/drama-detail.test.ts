import { expect, it } from 'vitest'
import { openApp } from './support/app'
import { seeInPassing } from './support/passing-words'

const DRAMA = '/pages/consume/drama-detail?releaseId=drama-umbrella'

it('leads from a drama to another one of its author, and back to where the viewer was', async () => {
  const { page } = await openApp({ as: 'linwan', path: DRAMA })
  // Other dramas are offered once the server has answered; the feed may have lent the page a card before.
  await page.getByRole('button', { name: '开始播放' }).waitFor()
  const reviews = page.getByRole('tab', { name: '剧评' })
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
  const title = await page.locator('[aria-current] h2').textContent()
  await page.getByRole('button', { name: '继续播放' }).tap()
  await expect.poll(() => page.getByRole('heading', { level: 1 }).last().textContent()).toBe(title)
})

it('leaves the tabs where they are when another one is chosen', async () => {
  const { page } = await openApp({ as: 'linwan', path: DRAMA })
  await page.getByRole('button', { name: '开始播放' }).waitFor()
  await page.waitForFunction(() => document.querySelector('.page:not([inert]) main')?.getAnimations().length === 0)
  const tabs = page.getByRole('tablist', { name: '视频详情分类' })
  await page.locator('.drama-detail__body').evaluate((body) => body.scrollTo(0, body.scrollHeight))
  const before = await tabs.boundingBox()
  for (const name of [/^剧评/, '相关推荐', '其他视频信息']) {
    await page.getByRole('tab', { name }).tap()
    expect(await tabs.boundingBox()).toEqual(before)
  }
})

it('has room for many episodes', async () => {
  const { page } = await openApp({ as: 'linwan', path: DRAMA })
  await page.getByRole('button', { name: '开始播放' }).tap()
  const cancel = page.getByRole('button', { name: '取消' })
  await expect.poll(async () => (await cancel.boundingBox())?.y).toBeLessThan(844)
  await page.getByRole('heading', { name: '选集' }).waitFor()
  await page.getByRole('button', { name: '第 24 集' }).tap()
  await expect.poll(() => page.url()).toContain('episodeId=drama-umbrella-e24')
})

it('posts a review, and lets a guest keep what they wrote', async () => {
  const write = async (answer: string, person?: string) => {
    const { page } = await openApp({ as: person, path: DRAMA })
    await page.getByRole('tab', { name: '剧评' }).tap()
    await page.getByRole('button', { name: '写剧评' }).tap()
    await page.getByRole('button', { name: '5 星' }).tap()
    await page.getByRole('textbox', { name: '剧评内容' }).fill('红伞撑开的那一刻，我就知道值了。')
    await seeInPassing(page, answer, () => page.getByRole('button', { name: '发表剧评' }).tap())
    return page
  }
  const guest = await write('请先登录再发表评论')
  expect(await guest.getByRole('textbox', { name: '剧评内容' }).inputValue()).toContain('红伞')

  const page = await write('剧评已发布', 'suye')
  await page.getByRole('article').filter({ hasText: '红伞撑开的那一刻' }).waitFor()
})

it('keeps a title that runs the other way from turning round the words beside it', async () => {
  const { page } = await openApp({ as: 'linwan', path: DRAMA })
  await page.getByRole('button', { name: '分享' }).tap()
  const line = page.locator('.share__name')
  await line.waitFor()
  const places = await line.evaluate((element) => {
    const [before, title, after] = element.childNodes
    if (!before || !title || !after) return []
    title.textContent = '\u202Eabc'
    return [before, title, after].map((node) => {
      const range = document.createRange()
      range.selectNodeContents(node)
      return range.getBoundingClientRect().left
    })
  })
  expect(places).toHaveLength(3)
  expect(places).toEqual([...places].sort((one, other) => one - other))
})
