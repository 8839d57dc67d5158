/*
 * Edits one novel and checks that covers, titles and labels survive lost answers, a second phone,
 * a reload and a stay outside the app. openEditor brings the editor to rest and hands out a tap
 * helper; changeTitle needs such an editor and leaves it at rest again. Faults are set on the
 * service just before the step they are to hit, and the outcome is read from the page or from the
 * points.
 */
import type { Page } from 'playwright-core'
import { expect, it } from 'vitest'
import { openApp, type OpenAppOptions, type OpenedApp } from './support/app'
import { seeInPassing } from './support/passing-words'
import { leaveApp } from './support/promo-wizard'

const STORY = '/api/v1/novels/novel-sample-early'
const EDITOR = '/pages/create/novel-editor?novelId=novel-sample-early'

async function openEditor({ phone = 'android', ...options }: OpenAppOptions = {}) {
  // The options come last, so a test can replace any default, for instance to join the app of a
  // first phone by sameAs.
  const app = await openApp({ phone, as: 'heqingshan', path: EDITOR, pose: { keyboard: 'touch' }, ...options })
  const { page, service } = app
  if (phone === 'ios') await page.getByRole('button', { name: '同意并继续' }).tap()
  await service.call('POST', '/dev/interviewer', { pace: 0.1 })
  await page.getByText('封面预览').waitFor()
  // Taps wait until the pages have stopped moving, here and after each change of page in
  // changeTitle.
  await page.waitForSelector('.page-stack:not(.is-changing)')
  return { ...app, tap: (name: string | RegExp) => page.getByRole('button', { name, exact: true }).tap() }
}

const shown = (page: Page, text: string | RegExp) => page.getByText(text).first().waitFor()

async function changeTitle({ page, tap }: Awaited<ReturnType<typeof openEditor>>, title: string): Promise<void> {
  await tap(/^书名/)
  await page.waitForSelector('.page-stack:not(.is-changing)')
  await page.getByLabel('书名', { exact: true }).fill(title)
  // The editor below has a button of the same name. It is inert while the title page lies over it,
  // so the search is kept to the page on top.
  await page.locator('.page:not([inert])').getByRole('button', { name: '保存' }).tap()
  await page.getByRole('button', { name: `书名 ${title}` }).waitFor()
  await page.waitForSelector('.page-stack:not(.is-changing)')
}

const pointsOf = async ({ service }: OpenedApp): Promise<number> =>
  ((await service.call('GET', '/dev/points')) as { heqingshan: number }).heqingshan

it.each([
  { lost: 'answer', does: 'drop-answer' as const, says: '封面结果已更新', retry: false },
  {
    lost: 'request',
    does: 'drop-request' as const,
    says: '本次生成结果暂未确认，请稍后再次点击 AI 推荐重试',
    retry: true,
  },
])('draws and charges one cover when its $lost is lost, and saves meanwhile', async ({ does, says, retry }) => {
  const app = await openEditor()
  const { page, service, tap } = app
  // Collects the distinct keys of all requests for a cover. A repeated request with the same key
  // adds nothing, while one with a new key would make the size 2.
  const keys = new Set<string | undefined>()
  page.on('request', (request) => {
    if (request.url().endsWith('cover:generate')) keys.add(request.headers()['idempotency-key'])
  })
  // Read before the first request, as the charge is measured against it.
  const points = await pointsOf(app)
  await service.fail({ path: `${STORY}/cover:generate`, does })
  await tap('AI 推荐')
  await seeInPassing(page, says, () => tap('确认生成'))
  // The fault has to go before the retry below, which would otherwise be lost as well.
  await service.clearFaults()

  // The labels are saved while the drawn cover is not yet confirmed, and the save must not cost
  // the user that cover.
  await tap('删除标签回忆')
  await seeInPassing(page, '已保存', () => tap('保存'))

  if (retry) {
    // If the request itself was lost, nothing was drawn, so the user asks again. This second
    // request has to carry the key of the first.
    await tap('AI 推荐')
    await tap('确认重试')
  }
  await service.fail({ path: `${STORY}/cover:confirm`, does: 'drop-answer' })
  await seeInPassing(page, '封面候选已确认并替换当前封面', () => tap('使用这张'))
  await expect.poll(() => page.getByAltText('故事封面').getAttribute('src')).toContain('/covers/')
  // One key and one charge in both cases: whoever had 300 points must have 270 left, not 240.
  expect([keys.size, await pointsOf(app)]).toEqual([1, points - 30])
})

it.each(['保存', '发布'])(
  'tells the second of two phones that the story has changed when it taps "%s"',
  async (name) => {
    const first = await openEditor()
    // Both phones have loaded the story before the first one saves, so the second works on an old
    // state.
    const second = await openEditor({ sameAs: first })
    await changeTitle(first, '父亲的旧算盘')
    await seeInPassing(first.page, '已保存', () => first.tap('保存'))

    await second.tap('删除标签回忆')
    await second.tap(name)
    await shown(second.page, '服务端资料已更新，请刷新后重试轻编辑。')
    await second.page.reload()
    await second.page.getByRole('button', { name: '书名 父亲的旧算盘' }).waitFor()
    expect(await second.page.getByRole('button', { name: /^删除标签/ }).count()).toBe(2)
  },
)

it.each(['ios', 'android'] as const)('takes the cover that was picked while the app was hidden (%s)', async (phone) => {
  const { page, tap } = await openEditor({ phone })
  // A screenshot serves as the picture, so no image file is needed.
  const file = { name: 'cover.png', mimeType: 'image/png', buffer: await page.screenshot() }
  await tap('上传图片')
  // The wait for the file chooser starts together with the tap, as the event could be over before
  // a wait that came later.
  const [album] = await Promise.all([page.waitForEvent('filechooser'), tap('从相册选择')])
  await album.setFiles(file)
  await tap('确认上传封面')
  await shown(page, '封面已上传')
  await expect.poll(() => page.getByAltText('故事封面').getAttribute('src')).toContain('/covers/upload-')
})

it('publishes a title that was only just written', async () => {
  const editor = await openEditor()
  const { page, tap } = editor
  await changeTitle(editor, '算盘响了一夜')
  // Its review lasts longer than the test.
  await editor.service.call('POST', '/dev/interviewer', { pace: 100 })
  await tap('发布')
  await page.getByRole('button', { name: '审核中不可改' }).waitFor()
  expect(await page.getByText('版本冲突').count()).toBe(0)
  await page.reload()
  await page.getByRole('button', { name: '书名 算盘响了一夜' }).waitFor()
})

it('shows a cover that was drawn while its story got a title, also on a bad connection', async () => {
  const editor = await openEditor({ realLife: 3 })
  await editor.service.call('POST', '/dev/interviewer', { pace: 1 })
  await editor.tap('AI 推荐')
  await seeInPassing(editor.page, '正在生成封面…', () => editor.tap('确认生成'))
  // Just one request for the status hangs. The app must not depend on its answer to learn that the
  // cover is ready.
  await editor.service.fail({ path: `${STORY}/cover-generation-status`, does: 'hang', times: 1 })
  await seeInPassing(editor.page, '正在生成封面…', () => leaveApp(editor))
  await changeTitle(editor, '算盘')
  await editor.page.getByRole('button', { name: 'AI 推荐' }).waitFor()
  // isVisible answers at once without waiting, so it is polled until the candidate is there.
  await expect.poll(() => editor.page.getByAltText('封面候选').isVisible()).toBe(true)
})
