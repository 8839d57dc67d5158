/*
 * Checks how a browser keeps, renews and ends a sign-in, with several windows and with a service
 * that fails, lags or hangs. `openSignedIn` prepares a browser whose later documents note the
 * pages they show, and `readRoadTo` reads those notes, so that even a brief glimpse of the sign-in
 * page is caught. Faults are set after signing in and before the navigation that has to meet them.
 * Pages live in the hash of the address: changing it keeps the document, while a reload or a
 * detour over `about:blank` starts a new one.
 */
import type { Page } from 'playwright-core'
import { expect, it } from 'vitest'
import { openApp, type OpenedApp } from './support/app'
import { signIn } from './support/create-tab'
import { openOtherPhone } from './support/signed-in'

const TASKS = '/pages/me/points-tasks'
const ME = '/pages/me/mine-home'
const REFRESH = '/api/v1/auth/refresh'
const LINWAN = '13800010001'
const CHENMO = '13800010002'

/** A browser in which linwan has signed in. From now on each document notes every page that it shows, however shortly. */
async function openSignedIn(): Promise<OpenedApp> {
  const app = await openApp({ build: 'web', path: TASKS })
  await signIn(app, LINWAN)
  // An init script runs in documents that are loaded later, so the one already open has no
  // `shownPages` until it is reloaded. Every new document starts with an empty set.
  await app.context.addInitScript(`
    window.shownPages = new Set()
    new MutationObserver(() => {
      for (const page of document.querySelectorAll('[data-route]')) shownPages.add(page.dataset.route)
    }).observe(document, { subtree: true, childList: true })
  `)
  return app
}

/** All that was shown on the way to this page. */
async function readRoadTo(page: Page, path: string): Promise<string[]> {
  // The notes hold bare routes: `/pages/consume/search?keyword=雨` becomes `pages/consume/search`.
  const route = path.slice(1).replace(/\?.*/, '')
  await page.waitForFunction(`shownPages.has('${route}')`)
  // Waiting for quiet leaves time for a late detour to be noted before the set is read.
  await page.waitForLoadState('networkidle')
  // The browser escapes the hash, so 雨 stands there as `%E9%9B%A8`. `encodeURI` does the same and
  // leaves `?` and `=` alone.
  await page.waitForURL((url) => url.hash === `#${encodeURI(path)}`)
  return page.evaluate('[...shownPages]')
}

const SIGN_IN = 'pages/auth/login'

it('knows who is signed in after a reload and in another window, on the page that the address names', async () => {
  const app = await openSignedIn()
  await app.page.reload()
  expect(await readRoadTo(app.page, TASKS)).not.toContain(SIGN_IN)
  for (const path of ['/pages/me/account-security', '/pages/consume/search?keyword=雨']) {
    const { page } = await openApp({ build: 'web', path, sameAs: app })
    expect(await readRoadTo(page, path)).not.toContain(SIGN_IN)
    // Then without another window that could tell who it is.
    for (const other of app.context.pages()) if (other !== page) await other.close()
    // With the other windows closed, the session has to come from what the browser has stored or
    // from the service.
    await page.reload()
    expect(await readRoadTo(page, path)).not.toContain(SIGN_IN)
  }
})

it.each([
  ['lost', { does: 'refuse', status: 503, times: 1 }],
  ['late', { does: 'answer-late', delayMs: 2000, times: 1 }],
] as const)('asks nobody to sign in whose first answer is %s', async (_what, fault) => {
  const { page, service } = await openSignedIn()
  // One refusal or two seconds of delay meet the first renewal after the reload. Set any earlier,
  // they could have met the sign-in itself.
  await service.fail({ path: REFRESH, ...fault })
  await page.reload()
  expect(await readRoadTo(page, TASKS)).not.toContain(SIGN_IN)
})

// The refusal comes twice here. In the test of a longer fault below, the same two lead to the
// sign-in page; here the film has to start all the same.
it.each([
  ['late', { does: 'answer-late', delayMs: 2000, times: 1 }],
  ['lost', { does: 'refuse', status: 503, times: 2 }],
] as const)('plays a shared film for a child whose sign-in is %s', async (_what, fault) => {
  const app = await openSignedIn()
  const { page, service } = app
  const pin = { pin: '2580', confirmation: '2580' }
  await (await openOtherPhone(app, 'linwan')).make('minor-mode/enable', pin)
  // The browser learns of it, and remembers.
  await page.reload()
  // Leaving the tasks page for the home page shows that the browser has taken the mode over. Only
  // then may the fault be set.
  await expect.poll(() => page.url()).toContain('#/pages/consume/home')
  await service.fail({ path: REFRESH, ...fault })
  // Going to an address that differs only in its hash would keep the running document. The blank
  // page between forces a fresh start, which has to renew the session under the fault.
  await page.goto('about:blank')
  await page.goto(`${app.origin}/#/pages/consume/drama-detail?id=drama-umbrella`)
  await page.waitForURL(/#\/pages\/consume\/player\?releaseId=drama-umbrella/)
})

it('leads on from a sign-in that the browser has loaded again while somebody read the message', async () => {
  const { page, service } = await openApp({ build: 'web', path: TASKS })
  const phone = page.getByLabel('手机号', { exact: true })
  await phone.fill(LINWAN)
  await page.getByRole('button', { name: '获取验证码' }).tap()
  await page.getByRole('button', { name: '同意并获取验证码' }).tap()
  await page.getByText('秒后可重发').waitFor()
  await page.reload()
  // The countdown and the number below have to outlive the reload. The code is not asked for
  // again, so the one already sent must still serve.
  await page.getByText('秒后可重发').waitFor()
  expect(await phone.inputValue()).toBe(LINWAN)
  await page.getByLabel('验证码', { exact: true }).fill(await service.readSmsCode(LINWAN))
  await page.locator('button[type=submit]').tap()
  await expect.poll(() => page.url()).toContain(`#${TASKS}`)
})

it('leads on from the sign-in that a longer fault has led to', async () => {
  const { page, service } = await openSignedIn()
  await service.fail({ path: REFRESH, does: 'refuse', status: 503, times: 2 })
  await page.reload()
  // Two stops in this order: the sign-in page while both refusals last, then the tasks page,
  // without anybody typing.
  await expect.poll(() => page.url()).toContain('#/pages/auth/login')
  await expect.poll(() => page.url()).toContain(`#${TASKS}`)
})

async function signOut({ page }: OpenedApp): Promise<void> {
  await goTo(page, '/pages/me/settings')
  await page.getByRole('button', { name: '退出登录' }).tap()
  await page.getByRole('button', { name: '确认退出' }).tap()
  // The limit of eight seconds gives "at once" its meaning: where the service hangs, waiting for
  // its answer would run into it.
  await page.waitForURL(/#\/pages\/me\/mine-guest/, { timeout: 8000 })
}

/**
 * Changes the page within the running document. `void` keeps the assigned string from being sent
 * back.
 */
const goTo = (page: Page, path: string) => page.evaluate((hash) => void (location.hash = hash), path)

it('signs out at once and for good, though the service never answers', async () => {
  const app = await openSignedIn()
  const { page, service, origin } = app
  await service.fail({ path: '/api/v1/auth/session', does: 'hang' })
  await signOut(app)
  // A new document knows only what was stored, so a sign-out that had cleared nothing but memory
  // would show here. The field for the phone number stands for the sign-in form.
  await page.goto('about:blank')
  await page.goto(`${origin}/#${TASKS}`)
  await expect.poll(() => page.getByLabel('手机号', { exact: true }).count()).toBe(1)
})

it('lets somebody else sign in at once after a sign-out that the service never answers', async () => {
  const app = await openSignedIn()
  await app.service.fail({ path: '/api/v1/auth/session', does: 'hang' })
  await signOut(app)
  // The tasks page needs somebody signed in, so it brings up the form that `signIn` fills.
  await goTo(app.page, TASKS)
  await signIn(app, CHENMO)
  await goTo(app.page, ME)
  await expect.poll(() => app.page.getByText('陈默').count()).toBeGreaterThan(0)
})

it('signs out at once though the session is just being renewed, and the service never answers', async () => {
  const app = await openSignedIn()
  const { page, service } = app
  await goTo(page, '/pages/me/settings')
  await page.getByRole('button', { name: '退出登录' }).waitFor()
  await service.fail({ path: REFRESH, does: 'hang' })
  await service.call('POST', '/dev/access-tokens', { lifetimeSeconds: 900 })
  // The wait is set up before the page changes, or the request could pass unnoticed. Signing out
  // starts only once the renewal is under way and hanging, which makes the two overlap.
  const renewal = page.waitForRequest((request) => request.url().endsWith(REFRESH))
  await goTo(page, TASKS)
  await renewal
  await signOut(app)
  await goTo(page, TASKS)
  await expect.poll(() => page.getByLabel('手机号', { exact: true }).count()).toBe(1)
})

it('tells whoever leaves in a browser where they can think again', async () => {
  const { page, service } = await openSignedIn()
  await goTo(page, '/pages/me/settings-account-delete-confirm')
  await page.getByRole('button', { name: '获取验证码' }).tap()
  await page.getByText(/秒后重试/).waitFor()
  await page.getByLabel('短信验证码').fill(await service.readSmsCode(LINWAN))
  await page.getByRole('button', { name: '提交注销申请' }).tap()
  await page.getByText('如需取消注销，请在Tavlo App 中操作。').waitFor()
  // Counted after the message has appeared, so the absence of the button is not just a page that
  // is still loading.
  expect(await page.getByRole('button', { name: '取消注销' }).count()).toBe(0)
})

/** As when its window comes to the front. */
const lookAt = (page: Page) =>
  page.evaluate(() => {
    for (const isHidden of [true, false]) {
      // `configurable` lets the second round define the property again; without it that would
      // throw a TypeError.
      Object.defineProperty(document, 'hidden', { value: isHidden, configurable: true })
      document.dispatchEvent(new Event('visibilitychange'))
    }
  })

it('knows in every window of a browser who has signed in in one of them', async () => {
  const one = await openApp({ build: 'web', path: TASKS })
  // Both windows share the browser of the first. One shows the sign-in form and the other an open
  // page as a guest, as each has to learn of the sign-in in its own way.
  const [form, guest] = [
    await openApp({ build: 'web', path: TASKS, sameAs: one }),
    await openApp({ build: 'web', sameAs: one }),
  ]
  // Both windows have to be up before the sign-in, or they could learn of it simply by loading
  // late.
  await form.page.getByLabel('手机号', { exact: true }).waitFor()
  await guest.page.locator('[data-route]').first().waitFor()
  await signIn(one, LINWAN)
  await goTo(guest.page, ME)
  // The guest still counts as signed out here, so the change below is owed to the window being
  // looked at.
  await guest.page.getByText('未登录').first().waitFor()
  await lookAt(guest.page)
  await guest.page.getByText('林晚').first().waitFor()
  await lookAt(form.page)
  await expect.poll(() => form.page.url()).toContain(`#${TASKS}`)
})
