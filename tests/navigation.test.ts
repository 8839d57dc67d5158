/*
 * Moves through the app by address, by the browser's history and by swipes from the edge, and
 * checks which page is on the screen afterwards. The tests wait until one step has shown its page
 * before they take the next, because a step taken too early would start from another place in the
 * history. Where shownPage is polled, it compares the visible page with the address, so a test
 * fails if either of them stays behind.
 */
import type { Page } from 'playwright-core'
import { expect, it } from 'vitest'
import { openApp } from './support/app'
import { createFinger } from './support/finger'

const HOME = '/pages/consume/home'
const PREMIERES = '/pages/launch/conference'
// Legal documents, which need no sign-in.
const COLLECTED = '/pages/me/settings-info-collect'
const PRIVACY = '/pages/me/privacy-policy'

/** The page that the user sees, with its query. The address has to name the same one. */
const shownPage = (page: Page) => () =>
  page.evaluate(() => {
    // Hidden pages stay in the document, so only visible ones count. While two are visible, the
    // joined text, such as "/pages/a and /pages/b", equals no address, and a poll waits until one
    // has gone. On a match the full address comes back with its query; otherwise a text that names
    // both sides, for the failure message.
    const roots = [...document.querySelectorAll<HTMLElement>('[data-route]')]
    const shown = roots.filter((one) => one.checkVisibility({ visibilityProperty: true }))
    const routes = shown.map((one) => `/${one.dataset.route}`).join(' and ')
    const address = location.hash.slice(1)
    return address.split('?')[0] === routes ? address : `${routes}, while the address is ${address}`
  })

/** Opens a page as a user does who edits the address. */
const typeAddress = (page: Page, url: string) => page.evaluate((hash) => void (location.hash = hash), url)

it('follows the browser back and forward, also after a reload', async () => {
  const { page } = await openApp({ path: COLLECTED })
  await expect.poll(shownPage(page)).toBe(COLLECTED)
  await typeAddress(page, `${PRIVACY}?part=2`)
  await expect.poll(shownPage(page)).toBe(`${PRIVACY}?part=2`)
  await page.goBack()
  await expect.poll(shownPage(page)).toBe(COLLECTED)
  await page.goForward()
  await expect.poll(shownPage(page)).toBe(`${PRIVACY}?part=2`)

  // The reload throws away what the app had in memory, so the steps back and forward after it rest
  // on what the browser has kept.
  await page.reload()
  await expect.poll(shownPage(page)).toBe(`${PRIVACY}?part=2`)
  await page.goBack()
  await expect.poll(shownPage(page)).toBe(COLLECTED)

  // The page's own button leads to the same page.
  await page.goForward()
  await expect.poll(shownPage(page)).toBe(`${PRIVACY}?part=2`)
  // After this reload the app has not itself opened the page before this one, yet the button has
  // to find it.
  await page.reload()
  await page.getByRole('button', { name: '返回' }).click()
  await expect.poll(shownPage(page)).toBe(COLLECTED)
})

it('leaves a page that was loaded anew when that page is done, whichever of its steps is open', async () => {
  const { page } = await openApp({ as: 'heqingshan', path: COLLECTED })
  // Takes the last match, because two buttons can have the same name: the first tap on 删除草稿 opens
  // the question, and the second has to hit the button inside it.
  const tap = (name: string) => page.getByRole('button', { name, exact: true }).last().tap()
  await expect.poll(shownPage(page)).toBe(COLLECTED)
  await typeAddress(page, '/pages/launch/conference-apply?dramaId=finished-well-water-asset')
  await page.getByRole('button', { name: '保存并继续' }).waitFor()
  // The reload falls between opening the page and its second step. Deleting the draft from that
  // step must lead past the first one too, to the page that was there before.
  await page.reload()
  await tap('保存并继续')
  await page.getByRole('textbox').first().fill('谢谢你们今晚来。')
  await tap('草稿操作')
  await tap('删除草稿')
  await page.getByText('删除首映礼草稿？').waitFor()
  await tap('删除草稿')
  await expect.poll(shownPage(page)).toBe(COLLECTED)
})

it('leaves the app from a tab page', async () => {
  const { page } = await openApp({ path: PREMIERES })
  await expect.poll(shownPage(page)).toBe(PREMIERES)
  await page.getByRole('button', { name: '首页' }).click()
  await expect.poll(shownPage(page)).toBe(HOME)
  await typeAddress(page, COLLECTED)
  await expect.poll(shownPage(page)).toBe(COLLECTED)
  await page.goBack()
  await expect.poll(shownPage(page)).toBe(HOME)
  // The tab page that was opened first does not come again: changing tabs has left no step to go
  // back to, so the next step back leaves the app for the blank page the browser began with.
  await page.goBack()
  await expect.poll(() => page.url()).toBe('about:blank')
})

it('puts the address back when it names no page', async () => {
  const { page } = await openApp({ path: COLLECTED })
  await expect.poll(shownPage(page)).toBe(COLLECTED)
  await typeAddress(page, '/pages/no/such-page')
  await expect.poll(shownPage(page)).toBe(COLLECTED)
})

it('finds its way back from more pages than the browser remembers', async () => {
  const { page } = await openApp({ path: COLLECTED })
  await expect.poll(shownPage(page)).toBe(COLLECTED)
  // Sixty steps are more than the fifty or so entries that Chromium keeps, so the oldest have been
  // dropped by the end.
  for (let part = 1; part <= 60; part += 1) {
    await typeAddress(page, `${PRIVACY}?part=${part}`)
    // Waits until the app has numbered the new entry: the start has 0, so part 1 gets 1 and part
    // 60 gets 60. Without this wait, quick changes of the hash could run into one another.
    await page.waitForFunction((count) => history.state?.number === count, part)
  }
  await typeAddress(page, PREMIERES)
  await expect.poll(shownPage(page)).toBe(PREMIERES)
  await typeAddress(page, COLLECTED)
  await expect.poll(shownPage(page)).toBe(COLLECTED)
  // One step back must reach the page opened just before, although the history is full and its
  // length no longer grows.
  await page.goBack()
  await expect.poll(shownPage(page)).toBe(PREMIERES)
})

it('opens a shared path in the browser without showing another page first', async () => {
  const { page, origin } = await openApp({ build: 'web' })
  // An init script runs before the scripts of the page, so the watch is in place from the first
  // frame and notes even a page that shows for just one frame. It has to be added before goto.
  await page.addInitScript(() => {
    const seen = new Set<string | undefined>()
    requestAnimationFrame(function look() {
      for (const one of document.querySelectorAll<HTMLElement>('[data-route]')) {
        if (one.checkVisibility({ visibilityProperty: true })) seen.add(one.dataset.route)
      }
      requestAnimationFrame(look)
    })
    Object.assign(window, { readSeenPages: () => [...seen] })
  })
  await page.goto(`${origin}/pages/h5/share-page?releaseId=r1`)
  // The plain path has become a hash route, and releaseId has turned into id.
  await expect.poll(shownPage(page)).toBe('/pages/h5/share-page?id=r1')
  expect(page.url()).toBe(`${origin}/#/pages/h5/share-page?id=r1`)
  expect(await page.evaluate('readSeenPages()')).toEqual(['pages/h5/share-page'])
})

it('closes the comments of an episode with a swipe from the edge, and then the player', async () => {
  const { page } = await openApp({ phone: 'ios', as: 'suye', path: PREMIERES })
  await page.getByRole('button', { name: '同意并继续' }).tap()
  await page.getByRole('button', { name: '首页' }).tap()
  await page
    .getByRole('button', { name: /^观看完整剧情/ })
    .first()
    .tap()
  await page.locator('.page-stack:not(.is-changing) [data-route="pages/consume/player"]').waitFor()
  await page.locator('.page:not([inert])').getByRole('button', { name: '评论' }).first().tap()
  const comments = page.getByRole('dialog')
  await comments.waitFor()
  const finger = await createFinger(page)
  // The first swipe may close only the comments: the address must still name the player. The same
  // swipe again then leaves the player.
  await finger.swipe({ from: 8, to: 200, y: 600 })
  await comments.waitFor({ state: 'detached' })
  expect(page.url()).toContain('/pages/consume/player')
  await finger.swipe({ from: 8, to: 200, y: 600 })
  await expect.poll(shownPage(page)).toBe(HOME)
})

it('hears a swipe that began on comments which were still loading', async () => {
  const { page } = await openApp({ phone: 'ios', path: '/pages/consume/player?releaseId=drama-umbrella' })
  // The placeholder is replaced at once, as a Promise runs its executor synchronously. Calling
  // answer later lets the held request for comments go on.
  let answer = (): void => undefined
  const isAnswered = new Promise<void>((resolve) => (answer = resolve))
  await page.route(/api[/]v1[/]comments[?]/, async (route) => {
    await isAnswered
    await route.continue()
  })
  // The page was loaded before the route was set, so it is loaded again to make its request for
  // comments wait.
  await page.reload()
  await page.locator('.page:not([inert])').getByRole('button', { name: '评论' }).first().tap()
  const comments = page.getByRole('dialog')
  const row = comments.locator('.skeleton-row').nth(1)
  // Waits until the sheet has risen.
  await row.tap({ trial: true })
  // The finger goes down at the height of a placeholder row, and the comments arrive while it
  // rests there. The row it touched may then be gone from the document, and the swipe must be
  // heard all the same.
  const { y } = (await row.boundingBox())!
  const finger = await createFinger(page)
  await finger.put(8, y)
  answer()
  await comments.locator('.comment').first().waitFor()
  await finger.slideSideways(y, 8, 200)
  await finger.lift()
  await comments.waitFor({ state: 'detached' })
  expect(page.url()).toContain('/pages/consume/player')
})

it('stands pages and their sheets in a column on a computer, also on one that is touched', async () => {
  const size = { width: 1280, height: 800 }
  const { page } = await openApp({ build: 'web', path: '/pages/h5/share-page?releaseId=drama-umbrella', size })
  await page.getByRole('button', { name: '分享' }).first().tap()
  await page.getByRole('dialog').waitFor()
  // Measures pages and sheets together: on a screen 1280 wide the widest of them has to be 600, so
  // a sheet that spans the window would fail the test.
  const widths = await page.locator('.page, [role=dialog]').evaluateAll((all) => all.map((one) => one.clientWidth))
  expect(Math.max(...widths)).toBe(600)
})
