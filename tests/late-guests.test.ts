/*
 * Checks that a page opened as a guest, whose account becomes known only later, ends up showing
 * the same as after a reload with the account known. The pages share one signed-in browser
 * context, whose refresh call waits for a promise that the test itself resolves. Addresses are
 * gathered for the public paths, opened in batches, read once the account is known, and then
 * compared with what the reloaded page shows.
 */
import { setTimeout as pause } from 'node:timers/promises'
import type { Page } from 'playwright-core'
import { expect, it } from 'vitest'
import { parseRouteAsLink } from '@/lib/routes/deep-link'
import { PUBLIC_PATHS } from '@/lib/routes/public-pages'
import type { OpenedApp } from './support/app'
import { watchCalls } from './support/open-calls'
import { readInvitationAddresses, readWorkAddresses } from './support/page-addresses'
import { beginEvening } from './support/premiere-room'
import { openOtherPhone, openSignedIn } from './support/signed-in'

const AT_ONCE = 6

/** Gives the page that a shared link opens. */
function pathOf(address: string): string {
  // The parsed route has no leading slash. It is put back here so that the result can be compared
  // with the keys of PUBLIC_PATHS.
  const link = parseRouteAsLink(address, Date.now())
  return link.ok ? `/${link.intent.routePath}` : ''
}

/** One address for each kind of page that people share. */
async function readSharedAddresses(app: OpenedApp): Promise<string[]> {
  const { premiereId } = await beginEvening(app, { dramaId: 'drama-stage-at-sixty', inSeconds: -3600 })
  const phone = await openOtherPhone(app, 'heqingshan')
  const addresses = [...(await readWorkAddresses(phone, premiereId)), ...(await readInvitationAddresses(phone))]
  // Rewrites a leading releaseId parameter, so that "/a?releaseId=7" becomes "/a?id=7".
  const links = [...addresses, '/pages/h5/app-download'].map((one) => one.replace('?releaseId=', '?id='))
  const shared = [...PUBLIC_PATHS].flatMap(([path, { opens, aliasOf }]) =>
    opens === 'at-once' && !aliasOf ? path : [],
  )
  return shared.map((path) => {
    // A public path without an address stops the test here instead of being passed over silently.
    const link = links.find((one) => pathOf(one) === path)
    if (!link) throw new Error(`No address leads to ${path}`)
    return link
  })
}

/** Runs in the page: all that its user can tell. */
function see(): string {
  // What is typed into a field isn't part of innerText, so the values are read separately.
  const fields = [...document.querySelectorAll<HTMLInputElement>('input, textarea')].map(({ value }) => value)
  return [document.title, location.hash, document.body.innerText.replaceAll(/\s+/g, ' '), ...fields].join('\n')
}

/** Once nothing is loading any more. */
async function settle(page: Page, isWaiting: () => boolean): Promise<string> {
  const isBusy = async () => isWaiting() || (await page.locator('[aria-busy=true]').count()) > 0
  let calmSinceMs = Date.now()
  // Half a second must pass without a busy moment. Each busy check starts the count anew, so a
  // short gap between two calls doesn't end the wait.
  while (Date.now() - calmSinceMs < 500) {
    await page.waitForTimeout(50)
    if (await isBusy()) calmSinceMs = Date.now()
  }
  return page.evaluate(see)
}

async function writeReview(page: Page): Promise<void> {
  await page.getByRole('tab', { name: '剧评' }).tap()
  await page.getByRole('button', { name: '写剧评' }).tap()
  await page.getByLabel('剧评内容').fill('伞下的那场戏，我看了三遍。')
}

/** How long a guest reads on before it is known who they are. */
const GUEST_MS = 1500

it('shows shared pages to a guest who becomes known as to somebody who was known before, whatever they type', async () => {
  const app = await openSignedIn('web', 'heqingshan')
  const addresses = await readSharedAddresses(app)
  // It would tell the other windows whose browser it is.
  await app.page.close()
  let letKnow = (): void => undefined
  // Already resolved, so a refresh made before the first batch passes at once.
  let known = Promise.resolve()
  await app.context.route('**/api/v1/auth/refresh', async (route) => {
    await known
    await route.continue()
  })

  async function openAsGuest(address: string) {
    const page = await app.context.newPage()
    // Watching begins before goto, so the calls of the first load are seen too.
    const isWaiting = watchCalls(page)
    // Asked for nobody but people with an account.
    const becameKnown = page.waitForRequest('**/api/v1/minor-mode')
    const isReviewed = pathOf(address) === '/pages/consume/drama-detail'
    await page.goto(`${app.origin}/#${address}`)
    await page.locator('[data-route]', { hasText: /\S/ }).last().waitFor()
    if (isReviewed) await writeReview(page)
    // The second half is handed back as a function. If it were awaited here, the batch would wait
    // for the account while letKnow waits for the batch.
    return async function openAgain() {
      await becameKnown
      const seen = await settle(page, isWaiting)
      await page.reload()
      if (isReviewed) await writeReview(page)
      return { seen, page }
    }
  }

  for (let first = 0; first < addresses.length; first += AT_ONCE) {
    // Must be replaced before the pages open, because the route handler reads it at each request.
    // After letKnow the same promise lets the reloads through at once.
    known = new Promise((resolve) => (letKnow = resolve))
    const guests = await Promise.all(addresses.slice(first, first + AT_ONCE).map(openAsGuest))
    await pause(GUEST_MS)
    letKnow()
    for (const { seen, page } of await Promise.all(guests.map((openAgain) => openAgain()))) {
      await expect.poll(() => page.evaluate(see)).toBe(seen)
      await page.close()
    }
  }
})
