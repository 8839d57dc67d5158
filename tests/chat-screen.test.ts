/*
 * Checks what stays still and what moves on the chat screen while older messages come in above, a
 * reply grows below or the keyboard opens. The window.chatProbe hooks hold back older messages and
 * write replies piece by piece, and finger supplies the touches. watchReadRow has to start before
 * a disturbance; calling what it returns afterwards tells how far the line has strayed, and up to
 * 1 is accepted.
 */
import { expect, it } from 'vitest'
import { openChatScreen, watchReadRow } from './support/chat-screen'
import { seeInPassing } from './support/passing-words'

const SMALL = { width: 360, height: 640 }

it('puts older messages above those that are read, and shows none twice', async () => {
  const { page, stream, finger } = await openChatScreen()
  // The function that lets the messages through stays in the page, so only a handle to it comes
  // back. Holding them makes sure that they arrive while the finger is still down.
  const letOlderCome = await page.evaluateHandle(() => window.chatProbe.holdOlder())
  await stream.evaluate((area) => void (area.scrollTop = 300))
  await finger.put(200, 300)
  // The finger moves 380 down while the list is scrolled by 300, enough to reach its top.
  await finger.slide(200, 300, 680)
  await page.getByText('正在加载更早消息…').waitFor()
  const strayed = await watchReadRow(stream)
  await seeInPassing(page, '已加载 50 条更早消息', () => letOlderCome.evaluate((letCome) => letCome()))
  await finger.lift()
  await page.waitForTimeout(300)
  expect(await strayed()).toBeLessThanOrEqual(1)
  const ids = await stream.locator('.create-chat-row').evaluateAll((rows) => rows.map(({ id }) => id))
  expect([ids.length, new Set(ids).size]).toEqual([180, 180])
})

it('says what has come in above a talk that fits on the screen', async () => {
  const { page, stream } = await openChatScreen({ pose: { rows: '3' } })
  const askForOlder = page.getByRole('button', { name: '查看更早消息' })
  await seeInPassing(page, '已加载 50 条更早消息', () => askForOlder.tap())
  expect(await stream.locator('.create-chat-row').count()).toBe(53)
})

it('leaves the line that is read in its place while a reply is written, and goes to the end with the next message', async () => {
  const { page, stream, finger, field, distanceToEnd } = await openChatScreen({ pose: { room: 'thinking' } })
  const write = () =>
    page.evaluate(async () => {
      // One piece for each animation frame, so the list grows in 40 small steps, as with a real
      // reply, and not in one jump.
      for (let piece = 0; piece < 40; piece += 1) {
        window.chatProbe.write('雨会停的。')
        await new Promise(requestAnimationFrame)
      }
    })
  await write()
  await expect.poll(distanceToEnd).toBeLessThanOrEqual(2)
  await finger.put(200, 300)
  await finger.slide(200, 300, 600)
  await finger.lift()
  // It coasts for a while.
  let before = Number.NaN
  // The left side is read before the assignment on the right, so this compares the last reading
  // with the new one. NaN equals nothing, which forces at least two readings 200 ms apart.
  await expect.poll(async () => before === (before = await distanceToEnd()), { interval: 200 }).toBe(true)
  const strayed = await watchReadRow(stream)
  await write()
  expect(await strayed()).toBeLessThanOrEqual(1)
  // Shows that the growing reply did not pull the reader along; sending a message below is what
  // goes to the end.
  expect(await distanceToEnd()).toBeGreaterThan(100)
  await field.fill('她攥着，没有吃。')
  await field.press('Enter')
  await expect.poll(distanceToEnd).toBeLessThanOrEqual(2)
  await expect.poll(() => stream.textContent()).toContain('她攥着，没有吃。')
})

it.each(['ios', 'android'] as const)('shows the newest row and the field above the keyboard (%s)', async (phone) => {
  const { page, stream, field, distanceToEnd } = await openChatScreen({
    phone,
    size: SMALL,
    pose: { keyboard: 'touch' },
  })
  const newest = stream.locator('.create-chat-row').last()
  const bottomOf = async (one: typeof newest) => {
    const box = await one.boundingBox()
    return (box?.y ?? 0) + (box?.height ?? 0)
  }
  await field.tap()
  // On a screen 640 high the field's bottom edge must rise above 340 with the keyboard open, and
  // return below 540 once it is closed.
  await expect.poll(() => bottomOf(field)).toBeLessThan(SMALL.height - 300)
  await expect.poll(async () => (await bottomOf(newest)) < ((await field.boundingBox())?.y ?? 0)).toBe(true)
  await expect.poll(distanceToEnd).toBeLessThanOrEqual(2)
  await page.evaluate(() => document.activeElement instanceof HTMLElement && document.activeElement.blur())
  await expect.poll(() => bottomOf(field)).toBeGreaterThan(SMALL.height - 100)
  await expect.poll(distanceToEnd).toBeLessThanOrEqual(2)
})

it('keeps the line that is read when the keyboard comes and goes', async () => {
  const { page, stream, finger, field } = await openChatScreen({
    phone: 'ios',
    size: SMALL,
    pose: { keyboard: 'touch' },
  })
  await finger.put(200, 200)
  await finger.slide(200, 200, 500)
  await finger.lift()
  // Lets the list finish coasting. Otherwise its own movement would count as straying.
  await page.waitForTimeout(700)
  const strayed = await watchReadRow(stream)
  await field.tap()
  await page.waitForTimeout(500)
  await page.evaluate(() => document.activeElement instanceof HTMLElement && document.activeElement.blur())
  await page.waitForTimeout(500)
  expect(await strayed()).toBeLessThanOrEqual(1)
})
