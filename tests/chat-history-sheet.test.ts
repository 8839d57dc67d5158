/*
 * Takes the list of chats through one long visit: a resting finger, a rename, a scroll, a search
 * and the way back out. The steps build on each other, and the count of selectChat events runs
 * through them: it is 0 after the menu opens and 1 after the tap in the search, so nothing in
 * between may choose a chat.
 */
import { expect, it } from 'vitest'
import { openChatScreen } from './support/chat-screen'

it('lists earlier chats, finds one on the last page, and goes back one layer at a time', async () => {
  const { page, finger } = await openChatScreen({ phone: 'ios', pose: { keyboard: 'touch' } })
  const heard = (name: string) =>
    page.evaluate((wanted) => window.chatProbe.events.filter((event) => event.name === wanted).length, name)
  const layer = (name: string) => page.getByRole('dialog', { name, exact: true })
  const opener = page.getByRole('button', { name: '打开采访列表' })
  await opener.focus()
  await opener.press('Enter')
  const row = layer('采访列表')
    .getByRole('button', { name: /^雨会停的/ })
    .first()
  await row.waitFor()
  // The row's position is read once and used for both touches below, so the sheet should have
  // stopped moving first.
  await page.waitForTimeout(300)

  // A finger that rests opens the menu, and the row is not chosen when it leaves.
  const { x, y } = (await row.boundingBox()) ?? { x: 0, y: 0 }
  await finger.put(x + 40, y + 20)
  await layer('采访操作').waitFor()
  await finger.lift()
  expect(await heard('selectChat')).toBe(0)
  await page.getByRole('button', { name: '编辑采访名称' }).tap()
  await layer('编辑采访名称').getByRole('textbox').fill('雨停了')
  await page.keyboard.press('Enter')
  const renamed = layer('采访列表').getByRole('button', { name: /^雨停了/ })
  await renamed.waitFor()
  const hasFocus = (name: string) => layer(name).evaluate((one) => one.contains(document.activeElement))
  await expect.poll(() => hasFocus('采访列表')).toBe(true)

  // Neither does the tap that follows a scroll get lost.
  await finger.put(x + 40, y + 20)
  // The finger goes from 20 below the row's top to 60 above it, 80 upwards in total.
  await finger.slide(x + 40, y + 20, y - 60)
  await finger.lift()
  // While a list still moves by itself, the browser takes a tap for its end.
  let place: number | undefined
  // At rest means that two readings in a row agree. The first is compared with undefined, so a
  // visible row needs at least two.
  const hasComeToRest = async (): Promise<boolean> => {
    const before = place
    place = (await renamed.boundingBox())?.y
    return place === before
  }
  await expect.poll(hasComeToRest, { interval: 100 }).toBe(true)
  await page.getByRole('button', { name: '搜索采访' }).tap()
  await page.getByRole('searchbox').fill('最早')
  await layer('搜索采访')
    .getByRole('button', { name: /^最早的一段/ })
    .tap()
  expect(await heard('selectChat')).toBe(1)
  await page.keyboard.press('Escape')
  await expect.poll(() => layer('搜索采访').count()).toBe(0)
  await page.getByRole('button', { name: '语音与文字设置' }).tap()
  await layer('语音与文字设置').waitFor()
  await page.keyboard.press('Escape')
  await expect.poll(() => layer('语音与文字设置').count()).toBe(0)
  // The settings were opened over the list, so one Escape may close them but must leave the list
  // standing.
  expect(await layer('采访列表').count()).toBe(1)
  await page.keyboard.press('Escape')
  await expect.poll(() => layer('采访列表').count()).toBe(0)
  expect(await opener.evaluate((one) => one === document.activeElement)).toBe(true)
})
