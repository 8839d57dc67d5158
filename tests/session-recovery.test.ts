/*
 * Checks what somebody sees when the app starts anew and their session can't be renewed at once.
 * Most tests sign in through openBeforeRestart, then make the service or the network fail, and
 * only then start again, so that the fault meets the start and not the sign-in. The recorded
 * statuses of the refresh replies tell how often renewal was tried and how it ended, while the
 * page tells whether the person was recognised.
 */
import { expect, it } from 'vitest'
import { openApp } from './support/app'
import { leaveApp } from './support/promo-wizard'

const ABOUT = '/pages/me/settings-about'
/**
 * The target is encoded because it is a parameter within another address: /pages/me/settings-about
 * becomes %2Fpages%2Fme%2Fsettings-about.
 */
const LOGIN = `/pages/auth/login?gate=1&redirect=${encodeURIComponent(ABOUT)}`

/** Somebody who is signed in, just before the app is started anew. */
async function openBeforeRestart() {
  const app = await openApp({ as: 'linwan', path: '/pages/consume/search' })
  await app.page.waitForLoadState('networkidle')
  // Until the app has started, an address leads nowhere.
  await app.page.waitForFunction(() => history.state !== null)
  // The new address no longer says who is to be signed in, so the app has to find that out from
  // what the browser has kept.
  const restart = () => app.page.goto(app.page.url().replace('as=linwan', 'again=1'))
  const refreshes: number[] = []
  // Refused renewals are recorded with their status as well. A request that hangs or is dropped
  // gets no response and leaves no entry.
  app.page.on('response', (reply) => reply.url().endsWith('/auth/refresh') && refreshes.push(reply.status()))
  return { ...app, restart, refreshes }
}

it.each(['/api/v1/auth/refresh', '/api/v1/account-closure'])(
  'knows somebody again whose start met one refusal of %s',
  async (path) => {
    const { service, restart, refreshes } = await openBeforeRestart()
    // Refuses one request only, so a single further try is enough to succeed.
    await service.fail({ path, does: 'refuse', status: 503, times: 1 })
    await restart()
    await expect.poll(() => refreshes.at(-1), { timeout: 10_000 }).toBe(200)
  },
)

it('tries once more before anybody is asked to sign in, and leads on when that helps', async () => {
  const { page, service, restart, refreshes } = await openBeforeRestart()
  await service.fail({ path: '/api/v1/auth/refresh', does: 'refuse', status: 503 })
  await restart()
  // The start makes two attempts, both refused. Since the faults are cleared after that, a later
  // 200 can come only from a further attempt, the one made on the way to the sign-in page.
  await expect.poll(() => refreshes.length, { timeout: 10_000 }).toBe(2)
  await page.waitForTimeout(1600)
  await service.clearFaults()
  // Changing the hash moves within the running app; loading the address would be another start,
  // with attempts of its own.
  await page.evaluate((hash) => (location.hash = hash), LOGIN)
  await expect.poll(() => page.url()).toContain(`#${ABOUT}`)
  expect(refreshes.at(-1)).toBe(200)
})

it('asks for a sign-in when nothing helps', async () => {
  const { page, service, restart, refreshes } = await openBeforeRestart()
  await service.fail({ path: '/api/v1/auth/refresh', does: 'refuse', status: 503 })
  await restart()
  await expect.poll(() => refreshes.length, { timeout: 10_000 }).toBe(2)
  await page.waitForTimeout(1600)
  // The fault is still in force here, so the further attempt fails too and the sign-in form has to
  // appear.
  await page.evaluate((hash) => (location.hash = hash), LOGIN)
  await page.getByLabel('手机号', { exact: true }).waitFor()
})

it('lets a guest read on while the session of the phone cannot be renewed', async () => {
  const { page, service, restart, refreshes } = await openBeforeRestart()
  await service.fail({ path: '/api/v1/auth/refresh', does: 'refuse', status: 503 })
  await restart()
  await expect.poll(() => refreshes.length, { timeout: 10_000 }).toBeGreaterThan(0)
  await page.getByText('输入关键词').waitFor()
  await service.fail({ path: '/api/v1/profiles/*', does: 'answer-late', delayMs: 1000 })
  await page.evaluate(() => (location.hash = '/pages/consume/user-profile?userId=6f1d2c3e-8a41-4b7c-9d20-5e1f0a7b3c05'))
  const name = page.getByText('苏野', { exact: true }).first()
  /** Coming back to the app is a reason to try again. */
  const tryAgain = async (): Promise<void> => {
    // Counted before the app is left, so that an attempt made earlier can't pass for the new one.
    const tries = refreshes.length
    await leaveApp({ page })
    await expect.poll(() => refreshes.length).toBeGreaterThan(tries)
  }
  // The profile takes a second to arrive, so after 300 milliseconds the renewal is tried while it
  // is still loading. The name must appear all the same.
  await page.waitForTimeout(300)
  await tryAgain()
  await name.waitFor()
  // Its pictures and films may still be coming.
  await page.waitForLoadState('networkidle')
  await page.waitForTimeout(1000)
  await page.evaluate(() => {
    const shown = document.querySelector('[data-route="pages/consume/user-profile"]')
    // Notes whether elements are added or removed anywhere in the profile. Once the page has come
    // to rest, another failed renewal must leave it untouched, so the flag has to stay undefined.
    new MutationObserver(() => Object.assign(window, { hasMoved: true })).observe(shown!, {
      subtree: true,
      childList: true,
    })
  })
  await tryAgain()
  await page.waitForTimeout(1500)
  expect(await page.evaluate('window.hasMoved')).toBeUndefined()
})

it('says why the feed is closed while minor mode is unknown, and opens it when the network is back', async () => {
  const { page, context, service } = await openApp({ as: 'linwan', path: '/pages/consume/search' })
  await service.fail({ path: '/api/v1/minor-mode', does: 'refuse', status: 503 })
  await page.reload()
  const reason = page.getByRole('alert').filter({ hasText: '暂时无法确认未成年人模式的状态' })
  await reason.waitFor()
  await service.clearFaults()
  // Going offline and back makes the browser announce a returning network, which is what the app
  // is to react to. The service answers again by then.
  await context.setOffline(true)
  await context.setOffline(false)
  await reason.waitFor({ state: 'detached' })
  await expect.poll(() => page.getByRole('button', { name: '点赞' }).count()).toBeGreaterThan(0)
})

it.each([503, 429])(
  'knows whose phone it is, and opens the feed with one tap, after a start that met a server busy for a moment (%i)',
  async (status) => {
    const { page, context, origin, refreshes } = await openBeforeRestart()
    // The welcome page would come first.
    await page.evaluate(() => localStorage.setItem('lumo.app.startup.lastShownAt', `"${Date.now()}"`))
    // Remembers which addresses were refused, so that each fails the first time and is passed on
    // from then on.
    const refused = new Set<string>()
    await context.route('**/api/v1/{account-closure,minor-mode}', (route) => {
      const path = new URL(route.request().url()).pathname
      if (refused.has(path)) return route.fallback()
      refused.add(path)
      // The server asks for a minute of patience, but the feed must open within ten seconds of the
      // tap, so a tap may not wait that minute out.
      return route.fulfill({ status, headers: { 'Retry-After': '60' }, json: {} })
    })
    await page.goto(`${origin}/?again=1#/pages/consume/home`)
    await expect.poll(() => refreshes.at(-1), { timeout: 10_000 }).toBe(200)
    await page.getByRole('button', { name: '重新读取' }).first().tap()
    await page.getByRole('button', { name: '点赞' }).first().waitFor({ timeout: 10_000 })
  },
)

it('knows whose phone was started without a network, and signs them in when it is back', async () => {
  const { page, service, context, restart } = await openBeforeRestart()
  // Visiting this page while signed in lets the app learn the name that it must still show when no
  // request gets through.
  await page.evaluate(() => (location.hash = '/pages/me/mine-home'))
  await page.getByText('林晚').first().waitFor()
  await page.waitForLoadState('networkidle')
  await service.fail({ path: '/api/*', does: 'drop-request' })
  await restart()
  await expect.poll(() => page.getByRole('heading', { name: '林晚' }).count()).toBe(1)
  // The service is mended while the browser is offline, so requests can succeed only after the
  // network has returned.
  await context.setOffline(true)
  await service.clearFaults()
  await context.setOffline(false)
  await page.getByText('Tavlo号：218604913').waitFor()
})

it('plays to somebody whose session is renewed late, and knows them then', async () => {
  const { page, service, origin, refreshes } = await openBeforeRestart()
  await page.evaluate(() => (location.hash = '/pages/me/mine-home'))
  await page.getByText('林晚').first().waitFor()
  // The welcome page would come first.
  await page.evaluate(() => localStorage.setItem('lumo.app.startup.lastShownAt', `"${Date.now()}"`))
  // Emptied in place, because the listener keeps adding to this same array.
  refreshes.length = 0
  await service.fail({ path: '/api/v1/auth/refresh', does: 'answer-late', delayMs: 12_000 })
  await page.goto(`${origin}/?again=1`)
  await page.getByRole('button', { name: '点赞' }).first().waitFor()
  // No renewal has been answered yet, which proves that the feed didn't wait the twelve seconds
  // for it.
  expect(refreshes).toEqual([])
  await page.getByRole('button', { name: '我的', exact: true }).tap()
  await page.getByText('Tavlo号：218604913').waitFor()
})

it.each([{ does: 'hang' }, { does: 'refuse', status: 503 }] as const)(
  'knows whose phone it is while their session waits for a server that does $does, and lets them sign in anew',
  async (fault) => {
    const { page, service, restart } = await openBeforeRestart()
    await page.evaluate(() => (location.hash = '/pages/me/mine-home'))
    await page.getByText('林晚').first().waitFor()
    await page.waitForLoadState('networkidle')
    // An init script runs in each new document before the page's own scripts, so it also catches a
    // guest's text that appears for just a moment during the start. The flag stays undefined if
    // that never happens.
    await page.context().addInitScript(`
      new MutationObserver(() => document.body?.innerText.includes('未登录') && (window.isTakenForGuest = true))
        .observe(document, { subtree: true, childList: true })
    `)
    await service.fail({ path: '/api/v1/auth/refresh', ...fault })
    await restart()
    await page.getByText('暂时无法恢复登录').waitFor()
    expect(await page.getByRole('heading', { name: '林晚' }).count()).toBe(1)
    expect(await page.evaluate('window.isTakenForGuest')).toBeUndefined()
    // Somebody who is recognised but can't be renewed isn't stuck: the sign-in form must open
    // although the fault is still there.
    await page.getByRole('button', { name: '登录 / 注册' }).tap()
    await page.getByLabel('手机号', { exact: true }).waitFor()
  },
)
