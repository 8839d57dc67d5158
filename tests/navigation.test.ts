import type { Page } from 'playwright-core'
import { expect, it } from 'vitest'
import { openApp } from './support/app'

const HOME = '/pages/consume/home'
const ME = '/pages/me/mine-home'
const ABOUT = '/pages/me/settings-about'
const PRIVACY = '/pages/me/privacy-policy'

/** The page that the user sees, as its own root and as the address name it. */
const shownPage = (page: Page) =>
  page.evaluate(() => {
    const shown = [...document.querySelectorAll<HTMLElement>('[data-route]')].filter((one) => one.checkVisibility())
    const routes = shown.map((one) => `/${one.dataset.route}`)
    return { routes, address: location.hash.slice(1) }
  })

const expectPage = (page: Page, url: string) =>
  expect.poll(() => shownPage(page)).toEqual({ routes: [url.split('?')[0]], address: url })

/** Opens a page as a user does who edits the address. */
const typeAddress = (page: Page, url: string) => page.evaluate((hash) => void (location.hash = hash), url)

it('follows the browser back and forward, also after a reload', async () => {
  const { page } = await openApp({ path: ABOUT })
  await expectPage(page, ABOUT)
  await typeAddress(page, `${PRIVACY}?part=2`)
  await expectPage(page, `${PRIVACY}?part=2`)
  await page.goBack()
  await expectPage(page, ABOUT)
  await page.goForward()
  await expectPage(page, `${PRIVACY}?part=2`)

  await page.reload()
  await expectPage(page, `${PRIVACY}?part=2`)
  await page.goBack()
  await expectPage(page, ABOUT)
})

it('keeps a tab as it was left, and leaves the app from it', async () => {
  const { page } = await openApp({ path: ME })
  await expectPage(page, ME)
  await page.getByRole('button', { name: '首页' }).click()
  await expectPage(page, HOME)
  await typeAddress(page, ABOUT)
  await expectPage(page, ABOUT)
  await page.goBack()
  await expectPage(page, HOME)
  await page.goBack()
  await expect.poll(() => page.url()).toBe('about:blank')
})

it('puts the address back when it names no page', async () => {
  const { page } = await openApp({ path: ABOUT })
  await expectPage(page, ABOUT)
  await typeAddress(page, '/pages/no/such-page')
  await expectPage(page, ABOUT)
})

it('finds its way back from more pages than the browser remembers', async () => {
  const { page } = await openApp({ path: ABOUT })
  await expectPage(page, ABOUT)
  for (let part = 1; part <= 60; part += 1) {
    await typeAddress(page, `${PRIVACY}?part=${part}`)
    await page.waitForFunction((count) => history.state?.number === count, part)
  }
  await typeAddress(page, ME)
  await expectPage(page, ME)
  await typeAddress(page, ABOUT)
  await expectPage(page, ABOUT)
  await page.goBack()
  await expectPage(page, ME)
})

it('opens a shared path in the browser', async () => {
  const { page, origin } = await openApp({ build: 'web' })
  await page.goto(`${origin}/pages/h5/share-landing?releaseId=r1`)
  await expect.poll(async () => (await shownPage(page)).routes).toEqual(['/pages/h5/share-landing'])
  await expect.poll(() => page.url()).toBe(`${origin}/#/pages/h5/share-landing?releaseId=r1`)
})
