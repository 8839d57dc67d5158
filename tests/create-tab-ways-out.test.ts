/*
 * Checks how people leave the create tab and what they find on their return. Edge swipes and the
 * back gesture have to close the topmost thing first and the tab last, without losing text that
 * was typed but not sent. The later tests change something while the chat is away or unreachable,
 * a font size or the network, and expect the page to catch up without a reload.
 */
import { expect, it } from 'vitest'
import { openApp } from './support/app'
import { chatOn, CREATE_TAB, openCreateTab, openNewTalk } from './support/create-tab'
import { createFinger } from './support/finger'

it('keeps a report that was begun, and leaves the tab by a swipe from either edge', async () => {
  const { page, rows } = await openCreateTab('ios')
  const reportDialog = page.getByRole('dialog', { name: '内容举报' })
  const explanation = reportDialog.getByLabel('举报说明')
  const report = async (): Promise<void> => {
    await page.getByRole('button', { name: '打开采访列表' }).tap()
    await page.getByRole('button', { name: '语音与文字设置' }).tap()
    await page.getByRole('button', { name: '举报此对话' }).tap()
    await reportDialog.waitFor()
  }
  await expect.poll(() => rows(1)).toEqual([expect.stringContaining('红豆')])
  await report()
  // The report must be alone: a list or settings dialog left open beneath it would make the count
  // two.
  await expect.poll(() => page.getByRole('dialog').count()).toBe(1)
  await explanation.fill('它重复了三次')
  // Going back has to close the dialog while the tab stays, because the next step opens the report
  // again from the same page.
  await page.goBack()
  await reportDialog.waitFor({ state: 'detached' })
  await report()
  expect(await explanation.inputValue()).toBe('它重复了三次')
  await page.goBack()
  await reportDialog.waitFor({ state: 'detached' })

  const finger = await createFinger(page)
  const { width } = page.viewportSize() ?? { width: 0 }
  // The counterpart to the edge swipes: it starts 60 pixels in, and the tab must stay.
  await finger.swipe({ from: 60, to: 200 })
  expect(page.url()).toContain(CREATE_TAB)
  // One swipe from each side, both 112 pixels long. On a screen 390 wide the second runs from 382
  // to 270.
  for (const [from, to] of [
    [8, 120],
    [width - 8, width - 120],
  ] as const) {
    await finger.swipe({ from, to })
    await expect.poll(() => page.url()).toContain('/pages/consume/home')
    await page.locator('[data-tab-id="create"]:visible').tap()
    // Waits until the page change is over and the chat has a row, so the next swipe doesn't land
    // on a moving page.
    await page.locator('.page-stack:not(.is-changing) .chat-row:visible').last().waitFor()
  }
})

it('closes one thing with each swipe: the question about unsent words, the drawer that it lies over, and the tab', async () => {
  const { page, field, say, chooseKeyboard } = await openNewTalk({ road: 'buttons' }, 'ios')
  const named = (name: string) => page.getByRole('button', { name, exact: true })
  for (const text of ['外婆在灯笼巷修伞。', '她撑着红伞来接我。', '那把伞总是往我这边歪。']) await say(text)
  await named('确认故事方向').tap()
  await named('生成故事背景').tap()
  await named('确认故事背景').waitFor()
  await chooseKeyboard()
  // The unsent words are what makes 继续采访 raise the question instead of simply closing the drawer.
  await field.fill('伞是舅舅送的')
  await named('查看故事背景').tap()
  const drawer = page.getByRole('dialog', { name: '故事创作资产' })
  await drawer.getByRole('button', { name: '继续采访' }).tap()

  const question = page.getByRole('alert').filter({ hasText: '还有没发出去的内容' })
  const finger = await createFinger(page)
  // Playwright taps only what nothing covers.
  await question.getByRole('button', { name: '取消' }).tap({ trial: true })
  await finger.swipe({ from: 8, to: 200 })
  await question.waitFor({ state: 'hidden' })
  // Checked right after the question has gone: a swipe that reached both layers would have taken
  // the drawer along.
  expect(await drawer.isVisible()).toBe(true)
  await finger.swipe({ from: 8, to: 200 })
  await drawer.waitFor({ state: 'hidden' })
  // Two swipes have closed two layers; tab and draft are both untouched.
  expect([page.url(), await field.inputValue()]).toEqual([expect.stringContaining(CREATE_TAB), '伞是舅舅送的'])
  await finger.swipe({ from: 8, to: 200 })
  await expect.poll(() => page.url()).toContain('/pages/consume/home')
})

it('shows its words as large as they were chosen in another window', async () => {
  const { page } = await openCreateTab('android')
  const words = page.locator('.message-text:visible').last()
  const readSize = (): Promise<number> => words.evaluate((element) => parseFloat(getComputedStyle(element).fontSize))
  const before = await readSize()
  // Stored as JSON, hence the inner quotes. The window that writes gets no storage event itself,
  // so the new size has to be read when the tab is entered again.
  await page.evaluate(() => localStorage.setItem('lumo.create.chat-font-scale.v2', '"large"'))
  await page.goBack()
  await expect.poll(() => page.url()).toContain('/pages/consume/home')
  await page.locator('[data-tab-id="create"]:visible').tap()
  await expect.poll(readSize).toBeGreaterThan(before)
})

it('reads a chat by itself once the network is back', async () => {
  // Opened first for its service: the faults must stand before the create tab makes its first
  // request.
  const anyPage = await openApp({ as: 'linwan', path: '/pages/consume/home' })
  await anyPage.service.fail({ path: '/api/v1/creation/*', does: 'refuse', status: 503 })
  const app = await openApp({ as: 'linwan', path: CREATE_TAB, sameAs: anyPage })
  await app.page.getByRole('button', { name: '重新加载对话' }).waitFor()
  // Offline comes before the faults are cleared. That way nothing can load in between, and the
  // return of the network is the one thing left that can bring the chat.
  await app.context.setOffline(true)
  await app.service.clearFaults()
  await app.context.setOffline(false)
  await expect.poll(() => chatOn(app).rows(1)).toEqual([expect.stringContaining('红豆')])
})
