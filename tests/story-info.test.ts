/*
 * Checks the editor of a story's title and cover: a cover whose request or answer is lost, two
 * phones that edit at once, a picture from the album, and publishing. openEditor opens the page as
 * one person and adds the handles and the balance. loseCover builds on it, leaves the fate of a
 * cover unknown, and hands back an outcome that compares keys, points and picture with the state
 * before. Its callers must clear the faults before the cover can be found.
 */
import type { Page } from 'playwright-core'
import { expect, it } from 'vitest'
import { openApp, originOf, type OpenAppOptions } from './support/app'
import { seeInPassing } from './support/passing-words'

const EDITOR = '/pages/create/story-info-editor?assetId=novel-sample-adopted'
// A browser repeats by itself what fails on an old connection: these faults last until they are cleared.
const GENERATE = '/api/v1/novels/novel-sample-adopted/story-info/cover-candidates:generate'
const STATUS = '/api/v1/novels/novel-sample-adopted/cover-generation-status'

async function openEditor(options: OpenAppOptions = {}) {
  const app = await openApp({ as: 'heqingshan', path: EDITOR, ...options })
  const { page, service } = app
  if (options.phone === 'ios') await page.getByRole('button', { name: '同意并继续' }).tap()
  await service.call('POST', '/dev/interviewer', { pace: 0.1 })
  await page.getByLabel('故事名', { exact: true }).waitFor()
  // Asks the back end each time, so that outcome compares what was really charged and not what the
  // page shows.
  const points = async (): Promise<number> =>
    ((await service.call('GET', '/dev/points')) as { heqingshan: number }).heqingshan
  return { ...app, points, ...editorOn(page) }
}

const editorOn = (page: Page) => ({
  title: page.getByLabel('故事名', { exact: true }),
  cover: () => page.getByAltText('故事封面').getAttribute('src'),
  tap: (name: string) => page.getByRole('button', { name, exact: true }).tap(),
  says: (text: string) => page.getByText(text).first().waitFor(),
})

/** Has a cover drawn, and loses its answer. */
async function loseCover(does: 'drop-answer' | 'drop-request') {
  const editor = await openEditor()
  const { page, service, points, cover, tap } = editor
  const [coverBefore, pointsBefore] = [await cover(), await points()]
  // A set counts keys and not calls: two calls with the same key leave one entry, while a call
  // without a key adds undefined as another.
  const keys = new Set<string | undefined>()
  // Listens from before the first tap and goes on through reloads, so a repeated call is looked at
  // as well.
  page.on('request', (sent) => {
    if (sent.url().endsWith(GENERATE)) keys.add(sent.headers()['idempotency-key'])
  })
  await service.fail({ path: GENERATE, does })
  await service.fail({ path: STATUS, does: 'hang' })
  await tap('AI推荐')
  await tap('确认生成')
  // An enabled title shows that the page has stopped waiting, although it still can't know what
  // became of the cover.
  await expect.poll(() => editor.title.isEnabled()).toBe(true)
  const outcome = async () => ({
    keys: keys.size,
    paid: pointsBefore - (await points()),
    isNew: (await cover()) !== coverBefore,
  })
  return { ...editor, outcome }
}

it('saves a story while nobody knows what became of its cover, finds that cover later, and has paid for it once', async () => {
  const { page, service, title, tap, outcome } = await loseCover('drop-answer')
  await title.fill('车票的另一半')
  await seeInPassing(page, '故事信息已保存', () => tap('保存'))
  await service.clearFaults()
  await seeInPassing(page, '封面结果已更新', () => page.reload())
  expect(await outcome()).toEqual({ keys: 1, paid: 30, isNew: true })
  expect(await title.inputValue()).toBe('车票的另一半')
})

it('asks for a cover again under its own key when the server has never heard of it', async () => {
  const { page, service, tap, says, outcome } = await loseCover('drop-request')
  await service.clearFaults()
  await page.reload()
  await tap('AI推荐')
  await says('重试原请求')
  await seeInPassing(page, '封面结果已更新', () => tap('确认重试'))
  // One key for both calls means that the key outlived the reload. The first call never reached
  // the server, so only the second costs 30 points.
  expect(await outcome()).toEqual({ keys: 1, paid: 30, isNew: true })
})

it('tells the second of two phones that the story was changed on the first', async () => {
  const first = await openEditor()
  const { page } = await openApp({ meets: first, as: 'heqingshan', path: EDITOR })
  const second = editorOn(page)
  // Both phones have loaded the story before either saves, so the second save rests on a state
  // that the first has replaced.
  await second.title.fill('缝在棉袄里')
  await first.title.fill('车票的另一半')
  await seeInPassing(first.page, '故事信息已保存', () => first.tap('保存'))

  await seeInPassing(page, '资料已在其他位置更新', () => second.tap('保存'))
  await first.page.reload()
  await expect.poll(() => first.title.inputValue()).toBe('车票的另一半')
  expect(await second.title.inputValue()).toBe('缝在棉袄里')
})

it.each(['ios', 'android'] as const)('takes a picture although its picker hides the app (%s)', async (phone) => {
  const { page, title, cover, tap } = await openEditor({ phone })
  const before = await cover()
  await title.fill('车票的另一半')
  await tap('上传图片')
  const album = page.getByRole('button', { name: '从相册选择' })
  // The wait has to begin before the tap, or the event could pass unheard.
  const [chooser] = await Promise.all([page.waitForEvent('filechooser'), album.tap()])
  await expect.poll(() => page.evaluate(() => document.hidden)).toBe(true)
  await chooser.setFiles('public/static/mine-ui/default-cover.png')
  await seeInPassing(page, '候选封面已准备', () => tap('确认上传封面'))
  expect([await title.inputValue(), (await cover()) === before]).toEqual(['车票的另一半', false])
  await seeInPassing(page, '故事信息已保存', () => tap('保存'))
  // The pattern ends with the story's id, so calls to longer addresses, such as its cover status,
  // don't match.
  const [draft] = await Promise.all([page.waitForResponse(/novel-sample-adopted$/), page.reload()])
  expect(await draft.json()).toMatchObject({ data: { coverUrl: expect.stringContaining('/covers/upload-') } })
})

it('publishes a story that friends open by its link', async () => {
  const teller = await openEditor()
  await teller.title.fill('车票的另一半')
  await seeInPassing(teller.page, '审核中', () => teller.tap('提交审核并发布'))
  const path = '/pages/consume/novel-detail?releaseId=told-novel-sample-adopted'
  await expect.poll(async () => (await fetchRelease(teller)).ok, { timeout: 10_000 }).toBe(true)
  const { page } = await openApp({ sameAs: teller, as: 'linwan', path })
  await page.getByText('车票的另一半').first().waitFor()
  await page.getByRole('button', { name: /阅读/ }).first().tap()
  await page.getByText('半张车票').first().waitFor()

  const shared = '/pages/h5/share-page?id=told-novel-sample-adopted'
  // Without an origin of its own this window would take the teller's, which serves the phone
  // build.
  const guest = await openApp({ sameAs: teller, build: 'web', origin: originOf('web'), path: shared })
  await guest.page.getByText('车票的另一半').first().waitFor()
})

/**
 * Goes through the browser context because that adds the header naming the teller's back end; a
 * plain fetch would ask without it.
 */
const fetchRelease = ({ context, origin }: Awaited<ReturnType<typeof openEditor>>) =>
  context.request.get(`${origin}/api/v1/releases/told-novel-sample-adopted`).then((reply) => ({ ok: reply.ok() }))
