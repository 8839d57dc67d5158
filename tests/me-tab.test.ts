/*
 * Tests the user's own tab: its menu and the way back through it, the ground behind the clock, and
 * the cards of stories and premieres. The first test walks through the whole app, while the others
 * open single screens of the development server in a given state. Where timing matters, the page's
 * clock is stopped, so that a result doesn't depend on the speed of the machine.
 */
import { expect, it } from 'vitest'
import { developmentOrigin, openApp, openContext } from './support/app'

const TAB = '/pages/me/mine-home'

it('leads back to the open menu, then to the tab, and shows there what was liked meanwhile', async () => {
  const size = { width: 360, height: 640 }
  const { page } = await openApp({ as: 'chujian', path: TAB, size })
  // Exact, because "收藏" is also a part of "取消收藏".
  const named = (name: string) => page.getByRole('button', { name, exact: true })
  const menu = page.getByRole('dialog', { name: '更多服务' })
  await named('打开菜单').tap()
  await menu.getByRole('button', { name: '我的二维码' }).tap()
  await expect.poll(() => page.url()).toContain('my-qr-code')
  await page.goBack()
  await menu.waitFor()
  // The open menu has a step of its own in the history, so this second step back closes it and
  // stays on the tab.
  await page.goBack()
  await menu.waitFor({ state: 'detached' })
  expect(page.url()).toContain(TAB)

  await page.getByRole('tab', { name: '收藏' }).tap()
  await page.getByText('收藏打动你的作品').waitFor()
  await page.evaluate(() => (location.hash = '/pages/consume/novel-read-content?releaseId=story-bookshop'))
  await named('收藏').tap()
  await named('取消收藏').waitFor()
  // The list was already shown before the story was liked. Going back loads no new page, so the
  // story appears only if the tab doesn't keep its earlier list.
  await page.goBack()
  await page.getByRole('button', { name: /旧书店不打烊/ }).tap()
  await expect.poll(() => page.url()).toContain('novel-detail?releaseId=story-bookshop')
})

it('leaves the menu open after two quick taps, though its cross comes to that place, and closes it by key', async () => {
  const page = await (await openContext()).newPage()
  await page.goto(`${developmentOrigin()}/dev/screens/phone.html?screen=MineHomeScreen&state=full`)
  const named = (name: string) => page.getByRole('button', { name, exact: true })
  await named('打开菜单').waitFor()
  // No time passes between the two, however busy the machine is.
  await page.clock.install()
  // The clock can only be moved forward, so it stops a second ahead of the page's own time.
  await page.clock.pauseAt(await page.evaluate(() => Date.now() + 1000))
  await named('打开菜单').tap()
  await named('关闭更多服务').tap()
  expect(await page.locator('.drawer--closing').count()).toBe(0)
  // Time still stands where the ignored tap fell, so a key must close the menu even at the moment
  // when a tap doesn't.
  await named('关闭更多服务').press('Enter')
  expect(await page.locator('.drawer--closing').count()).toBe(1)
})

it('darkens the ground of the clock beside the menu, and shows the picture there again as the menu leaves', async () => {
  const page = await (await openContext({ width: 375, height: 667 })).newPage()
  await page.goto(`${developmentOrigin()}/dev/screens/phone.html?phone=ios&screen=MineHomeScreen&state=full`)
  const named = (name: string) => page.getByRole('button', { name, exact: true })
  // Left of the clock.
  const lookAtCorner = async (): Promise<Buffer> => {
    // Moving parts would change the pixels, so the running animations are awaited. The promise of
    // a cancelled one is rejected, which must not fail the test.
    await page.evaluate(() => Promise.all(document.getAnimations().map(({ finished }) => finished.catch(() => null))))
    return page.screenshot({ clip: { x: 0, y: 0, width: 16, height: 40 } })
  }
  await named('打开菜单').waitFor()
  // The screenshots are compared byte by byte, so the picture has to be loaded before the first is
  // taken.
  await page.waitForLoadState('networkidle')
  const picture = await lookAtCorner()
  await page.clock.install()
  await named('打开菜单').tap()
  expect((await lookAtCorner()).equals(picture)).toBe(false)
  // The menu has left, and isn't taken away yet.
  await page.clock.pauseAt(await page.evaluate(() => Date.now() + 1000))
  // Animations of styles don't follow the stopped clock, so the menu still moves out while its
  // element stays in the page.
  await named('关闭更多服务').tap()
  expect((await lookAtCorner()).equals(picture)).toBe(true)
  expect(await page.locator('.drawer--closing').count()).toBe(1)
})

it('shows whole lines on the cards of stories in large text, and opens one wherever no other button is', async () => {
  const page = await (await openContext({ width: 360, height: 640 })).newPage()
  await page.goto(`${developmentOrigin()}/dev/screens/phone.html?screen=MineCards&state=stories&scale=1.3`)
  const card = page.locator('.work-card')
  await card.first().waitFor()
  const cut = await card.evaluateAll((cards) =>
    cards.flatMap((one) => {
      const texts = one.querySelector('.work-card__texts')
      const room = texts?.getBoundingClientRect() ?? new DOMRect()
      return [...one.querySelectorAll('.work-card__title, .work-card__subtitle, .work-card__standing')]
        .filter((line) => {
          const { left, top, bottom } = line.getBoundingClientRect()
          // A line is cut if it starts inside the box and ends more than a pixel below it. With
          // the box ending at 200, a line from 185 to 203 is cut, one ending at 200.5 is not, and
          // one starting at 200 is out of sight as a whole.
          return left < room.right && top < room.bottom && bottom > room.bottom + 1
        })
        .map(({ textContent }) => textContent)
    }),
  )
  expect(cut).toEqual([])

  const besideItsButtons = () =>
    card.first().evaluate((one) => {
      const { bottom } = one.getBoundingClientRect()
      const { left } = one.querySelector('.work-card__texts')?.getBoundingClientRect() ?? new DOMRect()
      // Looks 4 pixels into the texts and 12 above the lower edge. With the texts at 120 and the
      // edge at 300 that is the point 124, 288. The label found tells which button a tap there
      // would reach.
      return document.elementFromPoint(left + 4, bottom - 12)?.closest('button')?.ariaLabel ?? ''
    })
  // The card may still move: pictures and styles come after it.
  await expect.poll(besideItsButtons).toMatch(/^查看.*详情$/)
})

it('says in whole words on the cards of premieres that their times are Beijing’s, on a phone abroad', async () => {
  const context = await openContext({ width: 360, height: 640 })
  // An offset of 480 means eight hours behind UTC, whereas Beijing has -480. It is set before the
  // page's scripts can ask for it.
  await context.addInitScript(() => void (Date.prototype.getTimezoneOffset = () => 480))
  const page = await context.newPage()
  await page.goto(`${developmentOrigin()}/dev/screens/phone.html?screen=MineCards&state=premieres`)
  const note = page.getByText('（北京时间）')
  await note.first().waitFor()
  // A text wider than its box has a scrollWidth above its clientWidth.
  const isCut = await note.evaluateAll((notes) => notes.map((one) => one.scrollWidth > one.clientWidth))
  expect(isCut).not.toContain(true)
})
