/*
 * Drives the running app and its development pages in a browser and fails where somebody who
 * relies on a screen reader or a keyboard would get stuck. The first tests open a page or a sheet,
 * let axe-core search it through one shared helper and expect an empty list, so a failure prints
 * the barriers themselves. The later ones check what axe can't judge: where the focus goes when
 * sheets and pages come and go, how the arrow keys move, what is announced and what stands still.
 * Since focus often moves only after a transition, those tests mostly poll for it instead of
 * reading it once.
 */
import { createRequire } from 'node:module'
import type { AxeResults } from 'axe-core'
import type { Page } from 'playwright-core'
import { expect, it } from 'vitest'
import { developmentOrigin, openApp, openContext } from './support/app'
import { openChatScreen } from './support/chat-screen'
import { openFeed } from './support/watching'

/**
 * Only the path is needed here: the browser bundle is put into the tested page as a script and
 * never runs in Node.
 */
const AXE = createRequire(import.meta.url).resolve('axe-core/axe.min.js')

/**
 * The colours of a work's status are the product's own and always come with a word; the frame around the app is the posed phone's.
 * The names of friends are in their labels, but the check also reads the letter that stands for a missing portrait. What lies
 * under an open sheet can't be reached.
 */
const RUN = `axe.run({ exclude: ['.work-status', 'posed-phone', '[inert]'] }, { rules: { 'label-content-name-mismatch': { enabled: false } } })`

/** What people who can't see, hear or tap well would stumble over, with the element that causes it. */
async function findBarriers(page: Page): Promise<string[]> {
  // A freshly loaded document has no `axe`, so the script goes in before each run. RUN is a string
  // because it is evaluated in the page, where that global exists; the promise it gives is awaited
  // by `evaluate`.
  await page.addScriptTag({ path: AXE })
  const { violations } = (await page.evaluate(RUN)) as AxeResults
  // Lesser impacts are dropped. A rule broken by three elements gives three entries, each with the
  // first 160 characters of its element, enough to find it in the markup.
  return violations
    .filter(({ impact }) => impact === 'serious' || impact === 'critical')
    .flatMap(({ id, nodes }) => nodes.map(({ html }) => `${id}: ${html.slice(0, 160)}`))
}

/**
 * Without a section the whole kit opens, and the text of "sharing" stands for its being there.
 * Reduced motion is set before the page loads, so that the kit starts with it.
 */
async function openKit(section = ''): Promise<Page> {
  const page = await (await openContext()).newPage()
  await page.emulateMedia({ reducedMotion: 'reduce' })
  await page.goto(`${developmentOrigin()}/dev/kit/phone.html?section=${section}`)
  await page.getByText(section || 'sharing', { exact: true }).waitFor()
  return page
}

it('finds nothing serious on the kit page', async () => {
  expect(await findBarriers(await openKit())).toEqual([])
})

// Each sheet is named by the label of the button that opens it in its section.
it.each([
  { section: 'sharing', sheets: ['分享面板', '选择好友', '分享图准备中', '登录提示'] },
  { section: 'comments', sheets: ['首页评论', '横屏评论'] },
  { section: 'reporting', sheets: ['举报'] },
  { section: 'picking', sheets: ['选择故事照'] },
  { section: 'overlays', sheets: ['确认弹窗', '键盘输入'] },
])('finds nothing serious in the sheets of the kit: $section', async ({ section, sheets }) => {
  const page = await openKit(section)
  const barriers: string[] = []
  // The sheets share one page, so each is closed with Escape before the button of the next is
  // tapped. Barriers are gathered under the sheet's name and compared at the end; a bad first
  // sheet doesn't hide what is wrong with the second.
  for (const sheet of sheets) {
    await page.getByRole('button', { name: sheet, exact: true }).tap()
    barriers.push(...(await findBarriers(page)).map((barrier) => `${sheet}: ${barrier}`))
    await page.keyboard.press('Escape')
  }
  expect(barriers).toEqual([])
})

// Rows without `as` are opened with nobody named to be signed in.
it.each([
  { path: '/pages/auth/login' },
  { path: '/pages/h5/app-download' },
  { path: '/pages/me/privacy-policy' },
  { path: '/pages/create/outline?storyId=sample-new', as: 'heqingshan' },
  { path: '/pages/create/outline-generated?visualSeed=1', as: 'heqingshan' },
  { path: '/pages/create/my-stories', as: 'heqingshan' },
  { path: '/pages/create/work-progress', as: 'heqingshan' },
  { path: '/pages/me/my-novels', as: 'heqingshan' },
  { path: '/pages/me/drama-publish-detail?dramaId=drama-ferryman-asset', as: 'heqingshan' },
  { path: '/pages/me/drama-publish-editor?dramaId=finished-night-market-asset', as: 'heqingshan' },
  { path: '/pages/me/drama-asset-detail?novelId=novel-sample-published', as: 'heqingshan' },
  { path: '/pages/h5/h5-invite?interviewId=interview-umbrella', as: 'linwan' },
  { path: '/pages/create/interview-summary?interviewId=interview-umbrella', as: 'linwan' },
  { path: '/pages/create/interview?interviewId=interview-umbrella', as: 'linwan' },
  { path: '/pages/me/my-interviews?tab=ongoing', as: 'linwan' },
  { path: '/pages/cast/cast-accept?visualSeed=1' },
  { path: '/pages/launch/conference-theater?visualSeed=1' },
  { path: '/pages/launch/conference-live?visualSeed=1' },
  { path: '/pages/launch/conference-credits?visualSeed=1' },
  { path: '/pages/cast/role-invite?assetId=asset-promo-village&roleId=孙女', as: 'heqingshan' },
  {
    path: '/pages/cast/cast-review?assetId=asset-promo-village&invitationId=invite-village-voice',
    as: 'heqingshan',
  },
])('finds nothing serious on $path', async ({ path, as }) => {
  const { page } = await openApp({ path, as })
  // The attribute holds the route without its leading slash and query:
  // `/pages/me/my-interviews?tab=ongoing` is awaited as `pages/me/my-interviews`. The quiet
  // network after it keeps axe from checking a page that is still loading its content.
  await page.locator(`[data-route="${path.slice(1).split('?')[0]}"]`).waitFor()
  await page.waitForLoadState('networkidle')
  expect(await findBarriers(page)).toEqual([])
})

it('finds nothing serious on the screens of the promo wizard', async () => {
  const origin = developmentOrigin()
  const page = await (await openContext()).newPage()
  const barriers: string[] = []
  // These strings go into the address as they are, so `PromoAssetStage&state=persons` becomes two
  // parameters, `screen` and `state`.
  for (const state of [
    'PromoAssetStage&state=persons',
    'PromoAssetStage&state=confirming',
    'PromoLanguageScreen',
    'PromoAssetForm&state=portrait',
    'PromoFinalDelivery',
  ]) {
    await page.goto(`${origin}/dev/screens/phone.html?screen=${state}`)
    await page.getByRole('heading', { level: 1 }).waitFor()
    barriers.push(...(await findBarriers(page)).map((barrier) => `${state}: ${barrier}`))
  }
  expect(barriers).toEqual([])
})

it('brings the focus into a sheet that rises, and leaves the page under it where it is', async () => {
  const { page } = await openFeed()
  await page.getByRole('button', { name: '点赞' }).first().waitFor()
  // Scroll events of an element don't bubble, so the listener captures, which lets it notice any
  // scroller in the page. It has to be there before the tap, and it leaves a mark on the body that
  // stays even if the page moves back again.
  await page.evaluate(() => document.addEventListener('scroll', () => (document.body.dataset.hasMoved = ''), true))
  await page.getByRole('button', { name: '点赞' }).first().tap()
  // Once the focus has arrived in the sheet, whatever scrolling it caused should have left its
  // mark.
  await expect.poll(() => page.evaluate(() => document.activeElement?.textContent)).toBe('立即登录')
  expect(await page.locator('body[data-has-moved]').count()).toBe(0)
})

/**
 * Gives null when the focused element has no label, so a lost focus shows up as a plain mismatch.
 */
const focusedLabel = (page: Page) => page.evaluate(() => document.activeElement?.getAttribute('aria-label'))

it('makes one stop of all episodes, with the arrow keys inside', async () => {
  // Far away, the list comes after the button that opens it.
  const { page } = await openApp({ realLife: 1, path: '/pages/consume/player?releaseId=drama-umbrella' })
  await page.getByRole('button', { name: /^选集/ }).first().tap()
  // The expected numbers follow from rows of six: from 2, right leads to 3, down to 9, left to 8,
  // up to 2 and End to 24. Tab then leaves the list for the button that closes it, instead of
  // going on to another episode.
  await page.getByRole('button', { name: '播放第 2 集' }).focus()
  const reached: unknown[] = []
  for (const key of ['ArrowRight', 'ArrowDown', 'ArrowLeft', 'ArrowUp', 'End', 'Tab']) {
    await page.keyboard.press(key)
    reached.push(await focusedLabel(page))
  }
  const episodes = [3, 9, 8, 2, 24].map((episode) => `播放第 ${episode} 集`)
  expect(reached).toEqual([...episodes, '收起选集'])
})

it('lets a talk of any length be heard as it goes on, and passed with one key', async () => {
  const { page, stream } = await openChatScreen()
  // Together these have new lines read out in their order, without interrupting what is being
  // said.
  expect([await stream.getAttribute('role'), await stream.getAttribute('aria-live')]).toEqual(['log', 'polite'])
  await stream.focus()
  await page.keyboard.press('Tab')
  // The row that takes the focus must not begin above the visible top of the talk. If the talk has
  // no box, NaN makes the comparison fail.
  const row = await page.evaluate(() => document.activeElement?.getBoundingClientRect().top)
  expect(row).toBeGreaterThanOrEqual((await stream.boundingBox())?.y ?? Number.NaN)
  // The arrow key goes from the row to a button inside it, and the next Tab must leave the talk
  // altogether, however many rows are left.
  await page.keyboard.press('ArrowDown')
  expect(await focusedLabel(page)).toBe('朗读本条消息')
  await page.keyboard.press('Tab')
  expect(await stream.evaluate((log) => log.contains(document.activeElement))).toBe(false)
})

it('lets danmaku stand for whoever wants less motion', async () => {
  const { page } = await openApp({ path: '/pages/consume/player?releaseId=drama-umbrella' })
  // The preference changes after the app has started, so a value read once at the start wouldn't
  // be enough.
  await page.emulateMedia({ reducedMotion: 'reduce' })
  // Finding none gives undefined, which keeps the wait going until one is more than half opaque.
  // The result is a handle to that very element, so both measurements below are of the same one.
  const seen = await page.waitForFunction(() => {
    const isSeen = (one: Element): boolean => Number(getComputedStyle(one).opacity) > 0.5
    return [...document.querySelectorAll('.danmaku')].find(isSeen)
  })
  const placeOf = () => seen.evaluate((one) => one?.getBoundingClientRect().left)
  const place = await placeOf()
  await page.waitForTimeout(300)
  // Its left edge must also lie on the screen: standing still outside it would be no use to a
  // reader.
  expect(place).toBeGreaterThanOrEqual(0)
  expect(await placeOf()).toBe(place)
})

it('takes the focus along: to each next page, back to the button by which it was left, and to the next step', async () => {
  const { page } = await openApp({ as: 'heqingshan', path: '/pages/create/my-stories' })
  const isOn = (label: string) => expect.poll(() => focusedLabel(page)).toBe(label)
  await isOn('我的故事')
  // The key is pressed only when the change of pages is over, so that the focus isn't still being
  // moved.
  await page.waitForSelector('.page-stack:not(.is-changing)')
  await page.getByRole('button', { name: '阅读《老周的煤油灯》' }).first().press('Enter')
  await isOn('故事阅读')
  await page.goBack()
  await isOn('阅读《老周的煤油灯》')

  // Changing the hash leads to another page within the same document, as a link inside the app
  // does, without loading the app anew.
  await page.evaluate(() => (location.hash = '#/pages/cast/cast-accept?visualSeed=1'))
  await page.getByRole('button', { name: '接受邀请' }).press('Enter')
  await expect.poll(() => page.evaluate(() => document.activeElement?.textContent?.trim())).toBe('上传参演素材')
})

it('reads nothing below a sheet but what a notice says', async () => {
  const { page, service } = await openApp({ as: 'suye', path: '/pages/consume/player?releaseId=drama-umbrella' })
  // Role queries pass over what is hidden from assistive technology. That makes the count of zero
  // below a statement about what is read out, though the button is still in the page.
  const like = page.getByRole('button', { name: '点赞' })
  await page.getByRole('button', { name: '评论' }).first().tap()
  await page.getByRole('button', { name: '写评论' }).tap()
  await page.getByRole('textbox', { name: '写评论' }).fill('雨停了')
  // The refusal is arranged before sending, because the notice about it has to be readable while
  // both sheets are open.
  await service.fail({ path: '/api/v1/comments', method: 'POST', does: 'refuse', status: 503 })
  await page.getByRole('dialog', { name: '写评论' }).getByRole('button', { name: '发送' }).tap()
  await page.getByRole('status').getByText('评论发布未成功，请重试').waitFor()
  expect(await like.count()).toBe(0)
  // One Escape for the sheet in which the comment is written, one for the comments under it. Only
  // then can the buttons of the player be found again.
  await page.keyboard.press('Escape')
  await page.keyboard.press('Escape')
  await like.first().waitFor()
})

it('leads back into the sheet from which a link led away', async () => {
  const { page } = await openApp({ as: 'linwan', path: '/pages/consume/drama-detail?releaseId=drama-umbrella' })
  await page.getByRole('button', { name: '分享' }).tap()
  const sheet = page.getByRole('dialog', { name: '分享至' })
  await sheet.waitFor()
  await page.evaluate(() => (location.hash = '#/pages/me/settings'))
  await expect.poll(() => focusedLabel(page)).toBe('设置')
  await page.goBack()
  // Any element in the sheet will do, as long as the focus is inside and not on the page below.
  await expect.poll(() => sheet.evaluate((panel) => panel.contains(document.activeElement))).toBe(true)
})

it('is in the comments again once one was sent that a link had interrupted', async () => {
  const { page } = await openApp({ as: 'suye', path: '/pages/consume/player?releaseId=drama-umbrella' })
  await page.getByRole('button', { name: '评论' }).first().tap()
  await page.getByRole('button', { name: '写评论' }).tap()
  await page.getByRole('textbox', { name: '写评论' }).fill('雨停了')
  await page.evaluate(() => (location.hash = '#/pages/me/settings'))
  await expect.poll(() => focusedLabel(page)).toBe('设置')
  await page.goBack()
  await page.getByRole('dialog', { name: '写评论' }).getByRole('button', { name: '发送' }).tap()
  // Names match by part unless told otherwise, and "评论" is also a part of the name of the sheet
  // for writing.
  const comments = page.getByRole('dialog', { name: '评论', exact: true })
  await expect.poll(() => comments.evaluate((panel) => panel.contains(document.activeElement))).toBe(true)
})
