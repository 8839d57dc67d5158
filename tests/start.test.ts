/*
 * Checks how the app starts and where it ends up: at the welcome page, at home, at the page of a
 * link, at the sign-in or at a notice. Most tests open an app in a chosen state, make the service
 * or the network fail, stall or answer late, and then watch the address, the title or the splash.
 * Passing an earlier app as sameAs stands for the next start on the same phone, with what it kept,
 * so the order of the openings matters. Fixed waits are used where the point is that nothing more
 * happens.
 */
import { expect, it } from 'vitest'
import { WELCOMED_TODAY } from '../bench/first-page'
import { PAGE_ROUTES } from '../src/lib/routes/page-routes'
import { openApp, openContext, originOf, type OpenAppOptions, type OpenedApp } from './support/app'

const HOME = '#/pages/consume/home'
const WELCOME = '#/pages/auth/app-startup'
/**
 * The %2B has to survive as it is: decoded and written back carelessly it would be a plain plus,
 * which a query reads as a space.
 */
const DRAMA = '/pages/consume/drama-detail?id=7&t=a%2Bb'

/** The welcome page comes once a day; a tap and its button lead home. */
async function passWelcome({ page }: OpenedApp): Promise<void> {
  await page.emulateMedia({ reducedMotion: 'reduce' })
  await page.getByRole('button', { name: /点击进入欢迎页/ }).tap()
  await page.getByRole('button', { name: '开启人生故事之旅' }).tap()
  await expect.poll(() => page.url()).toContain(HOME)
}

it.each(['android', 'ios', 'harmony'] as const)(
  'starts on %s behind the welcome page, and the next time at home',
  async (phone) => {
    const app = await openApp({ phone })
    await expect.poll(() => app.page.url()).toContain(WELCOME)
    await passWelcome(app)
    await expect.poll(() => app.page.getByRole('navigation', { name: '产品主导航' }).count()).toBe(1)
    // The second start shares what the first one kept, and so knows that today's welcome has been
    // passed.
    const next = await openApp({ phone, sameAs: app })
    await expect.poll(() => next.page.url()).toContain(HOME)
  },
)

it('opens the page that a link names, again after a reload, and that of the next link', async () => {
  const { page } = await openApp({ path: DRAMA })
  await expect.poll(() => page.title()).toBe('视频详情')
  await page.reload()
  await expect.poll(() => page.title()).toBe('视频详情')
  // Compares the raw address, so an id or an encoding changed by the reload would show.
  expect(page.url()).toContain(`#${DRAMA}`)
  await page.evaluate("posedPhone.openLink('lumo://pages/consume/drama-detail?id=8')")
  await expect.poll(() => page.url()).toContain('#/pages/consume/drama-detail?id=8')
})

it('opens the first page for somebody signed in before minor mode is known', async () => {
  const app = await openApp({ as: 'linwan', path: DRAMA })
  await expect.poll(() => app.page.title()).toBe('视频详情')
  // Started without a link, the same phone does get the welcome page, which the link had passed
  // over.
  const daily = await openApp({ as: 'linwan', sameAs: app })
  await expect.poll(() => daily.page.url()).toContain(WELCOME)
})

it('leads to a page that minor mode allows', async () => {
  const app = await openApp({ path: DRAMA })
  const open = async (options: OpenAppOptions) => (await openApp({ ...options, sameAs: app })).page
  // Refused a single time, so the status is unknown for the next start and known again for those
  // after it.
  await app.service.fail({ path: '/api/v1/minor-mode', does: 'refuse', status: 503, times: 1 })
  const unknown = await open({ as: 'linwan', path: '/pages/me/withdraw' })
  // While nobody can say whether minor mode is on, the start leads home and not to the withdrawal.
  await expect.poll(() => unknown.url()).toContain(HOME)

  await app.service.call('POST', '/dev/minor-mode', { enabled: true })
  const child = await open({ as: 'linwan', path: DRAMA })
  // With minor mode on, the link to the drama leads to the player instead, and its id=7 goes along
  // as releaseId=7.
  await expect.poll(() => child.url()).toContain('#/pages/consume/player?releaseId=7')
  await app.service.call('DELETE', '/dev/sessions')
  const signedOut = await open({})
  await expect.poll(() => signedOut.url()).toContain('#/pages/auth/login')
})

it('keeps a session over a restart, and ends signed out without a loop when the service refuses it', async () => {
  const { page, service } = await openApp({ as: 'linwan', path: '/pages/me/mine-home' })
  const refreshes: string[] = []
  page.on('request', (request) => request.url().endsWith('/auth/refresh') && refreshes.push(request.url()))
  await page.waitForLoadState('networkidle')
  // The new address no longer names the user, so the restart has to rely on the session that was
  // kept.
  const restart = page.url().replace('as=linwan', 'again=1')
  await page.goto(restart)
  await expect.poll(() => refreshes.length).toBe(1)
  await page.waitForLoadState('networkidle')

  await service.call('DELETE', '/dev/sessions')
  // The listener goes on noting into the same array, so it is emptied before the second round.
  refreshes.length = 0
  await page.reload()
  // A loop would send more requests within this time; one refused attempt is what may be seen.
  await page.waitForTimeout(1500)
  expect(refreshes).toHaveLength(1)
  await expect.poll(() => page.title()).toBe('我的')
})

it('renews an access token once for all who find it expired', async () => {
  const { page, service } = await openApp({ as: 'linwan', path: '/pages/me/mine-home' })
  // The last call of the start, which comes after the first picture.
  await page.waitForFunction(() =>
    performance.getEntriesByType('resource').some(({ name }) => name.endsWith('/legal-consent')),
  )
  await page.waitForLoadState('networkidle')
  const replies: string[] = []
  // Noted as status and path, such as "401 /api/v1/minor-mode", so that replies for the same path
  // can be matched below.
  page.on('response', (reply) => replies.push(`${reply.status()} ${new URL(reply.url()).pathname}`))
  await service.call('POST', '/dev/access-tokens', { lifetimeSeconds: 900 })
  // Else it may have renewed the token before another call is sent.
  await service.fail({ path: '/api/v1/minor-mode', does: 'answer-late', delayMs: 1500, times: 1 })
  // Acts out the app going to the background and coming back, which makes it call the service
  // again. The property has to be configurable, or setting it a second time would throw.
  await page.evaluate(() => {
    for (const isHidden of [true, false]) {
      Object.defineProperty(document, 'hidden', { value: isHidden, configurable: true })
      document.dispatchEvent(new Event('visibilitychange'))
    }
  })
  const refused = () => replies.filter((reply) => reply.startsWith('401 ')).map((reply) => reply.slice(4))
  // At least two calls must be refused, since a single one could not show that the renewal is
  // shared.
  await expect.poll(() => refused().length).toBeGreaterThan(1)
  // Cutting off "401 " leaves the path, and each refused path has to turn up again with a 200: the
  // calls are repeated, not dropped.
  await expect.poll(() => refused().every((path) => replies.includes(`200 ${path}`))).toBe(true)
  expect(replies.filter((reply) => reply.endsWith('/auth/refresh'))).toHaveLength(1)
})

it('uncovers the app within five seconds, whatever hangs', async () => {
  const secrets = await openApp({ pose: { 'secure-store': 'hangs' }, path: '/pages/launch/conference' })
  // Opened first for its service, on which the fault has to be set before the start that is to
  // hang.
  const other = await openApp()
  await other.service.fail({ path: '/api/v1/minor-mode', does: 'hang' })
  const status = await openApp({ as: 'linwan', path: '/pages/me/withdraw', sameAs: other })
  // The splash has to be seen first, as waiting for its absence would succeed at once on a page
  // that hasn't drawn it yet.
  await status.page.locator('.splash').waitFor({ state: 'attached' })
  // Both waits run side by side, with one second of slack over the promised five.
  await Promise.all(
    [secrets, status].map(({ page }) => page.locator('.splash').waitFor({ state: 'detached', timeout: 6000 })),
  )
  await expect.poll(() => secrets.page.url()).toContain('#/pages/launch/conference')
  // The status of minor mode never arrived, so the start falls back to home.
  await expect.poll(() => status.page.url()).toContain(HOME)
})

it('opens the page of a link though the start took longer than the splash', async () => {
  const { page, service } = await openApp({ as: 'linwan', path: DRAMA })
  await expect.poll(() => page.title()).toBe('视频详情')
  // Reloads and expects two steps in order: the splash goes while the page of the link is still
  // missing, and then that page comes after all.
  const isOpenAfterReload = async () => {
    await page.reload()
    await page.locator('.splash').waitFor({ state: 'detached', timeout: 8000 })
    expect(await page.title()).not.toBe('视频详情')
    await expect.poll(() => page.title()).toBe('视频详情')
  }
  await service.fail({ path: '/api/v1/minor-mode', does: 'answer-late', delayMs: 7000 })
  await isOpenAfterReload()
  // Taken away so that the second round is slowed by the script alone.
  await service.clearFaults()
  // Matches a script such as home-abc.js but not home-late-abc.js, and holds it back for seven
  // seconds, which is longer than the splash stays.
  await page.route(/\/home-(?!late)[^/]*\.js/, async (route) => {
    await new Promise((resolve) => setTimeout(resolve, 7000))
    await route.continue()
  })
  await isOpenAfterReload()
})

it.each([
  ['', ''],
  [', also when another link had come before', "posedPhone.openLink('lumo://pages/consume/drama-detail?id=8')"],
])('leaves people where they went while the start took its time%s', async (_case, comes) => {
  const { page, service } = await openApp({ as: 'linwan', path: '/pages/me/mine-home' })
  // Late enough that the splash is gone before the start is done, which leaves a gap in which
  // people can move about.
  await service.fail({ path: '/api/v1/account-closure', does: 'answer-late', delayMs: 6500 })
  await page.reload()
  await page.locator('.splash').waitFor({ state: 'detached', timeout: 6000 })
  // In the first case this is an empty script that does nothing; in the second a link arrives
  // before the move by hand.
  await page.evaluate(comes)
  await page.evaluate(() => (location.hash = '/pages/launch/conference'))
  await page.waitForResponse(/auth\/refresh$/)
  // Gives the end of the start a moment to lead elsewhere, which it must not do.
  await page.waitForTimeout(500)
  expect(page.url()).toContain('#/pages/launch/conference')
})

it.each([
  ['an ordinary browser', ''],
  ["a shell that can't keep its session", 'window.tavloShell = { ready: Promise.resolve(), modules: {} }'],
])('says in %s that it needs the app', async (_name, shell) => {
  const page = await (await openContext()).newPage()
  // Set before the page is opened, so the posed phone never loads: its place is taken by nothing
  // at all, or by a shell without modules.
  await page.route('**/dev/posed-phone.js', (route) => route.fulfill({ contentType: 'text/javascript', body: shell }))
  await page.goto(originOf('phone'))
  // A tap would hit whatever lies over the notice.
  const tap = page.getByText('请在 Tavlo App 中打开').tap({ trial: true })
  // A trial tap does the checks but no tap, and rejects if another element lies on top.
  await expect(tap).resolves.toBeUndefined()
})

it('leaves the window empty that phones make for an ad', async () => {
  const app = await openApp()
  // Has to be added before the second start, since such scripts run in pages loaded from then on,
  // ahead of their own scripts.
  await app.context.addInitScript(() => {
    let shell: Window['tavloShell']
    Object.defineProperty(window, 'tavloShell', {
      get: () => shell,
      // Catches the shell as the posed phone sets it and swaps in the path of the ad window, while
      // the other modules stay as they were. The app then reads the changed shell through the
      // getter.
      set(posed: NonNullable<typeof shell>) {
        const own = { ...posed.modules.windows?.own, page: { path: 'pages/consume/home-ad-carrier' } }
        shell = { ...posed, modules: { ...posed.modules, windows: { ...posed.modules.windows, own } as never } }
      },
    })
  })
  const { page } = await openApp({ sameAs: app })
  // That nothing is drawn can't be waited for, so the app gets a second in which it could have
  // drawn something.
  await page.waitForTimeout(1000)
  expect(await page.locator('#app > *').count()).toBe(0)
})

/** Notes every page that stands in the document, however shortly. */
const NOTE_PAGES = `
  window.shownPages = new Set()
  new MutationObserver(() => {
    for (const page of document.querySelectorAll('[data-route]')) shownPages.add(page.dataset.route)
  }).observe(document, { subtree: true, childList: true })
`

it('has a page for every route', async () => {
  const { page } = await openApp({ path: '/pages/common/not-found' })
  await page.getByRole('heading', { name: '页面不存在' }).first().waitFor()
  // Some lead on within milliseconds: the consent page on a phone that needs no consent, the ways to register, and the
  // former addresses of other pages.
  const passing =
    /\/(home-ad-carrier|ai-consent|register|register-success|video-detail|share-landing|reader|novel-reader)$/
  const routes = PAGE_ROUTES.filter((route) => !passing.test(route))
  // Most of them lead guests on to the sign-in at once.
  await page.evaluate(NOTE_PAGES)
  // Collected rather than checked one by one, so a failure names every route without a page.
  const missing: string[] = []
  const isShown = async (route: string): Promise<boolean> => {
    await page.evaluate((path) => (location.hash = path), `/${route}?gate=1&redirect=%2Fpages%2Fme%2Fmine-home`)
    // The set is never emptied, so a page that stood there for a moment, or on an earlier step,
    // counts as well.
    const shown = page.waitForFunction(`shownPages.has('${route}')`, undefined, { timeout: 5000 })
    // Turns the timeout into false, so that a route can be tried again instead of ending the test.
    return shown.then(
      () => true,
      () => false,
    )
  }
  // The sign-in that the page before leads to may come in between.
  for (const route of routes) if (!(await isShown(route)) && !(await isShown(route))) missing.push(route)
  expect(missing).toEqual([])
})

it('answers whoever taps before the first video shows anything', async () => {
  const { page, origin, service } = await openApp({ path: '/pages/launch/conference' })
  // Marks the welcome as seen, so that the plain address below opens at home. It needs a page of
  // the app to run in, hence the first opening elsewhere.
  await page.evaluate(WELCOMED_TODAY)
  await service.fail({ path: '/media/videos/*', does: 'hang' })
  await page.goto(origin)
  await page.getByRole('button', { name: '弹幕设置' }).first().tap()
  await page.getByRole('textbox', { name: '弹幕输入' }).waitFor()
  // Loads the app anew, so that the second tap also falls into the time before a video shows.
  await page.goto(origin)
  await page.getByRole('button', { name: '首映' }).tap()
  await expect.poll(() => page.url()).toContain('#/pages/launch/conference')
})

it('gives up the danmaku composer, and not the app, when somebody goes back before it is there', async () => {
  const { page, origin } = await openApp({ path: '/pages/launch/conference' })
  await page.evaluate(WELCOMED_TODAY)
  let release = (): void => undefined
  // The promise runs its function at once, so release is the real one before any request can be
  // held.
  const isReleased = new Promise<void>((resolve) => (release = resolve))
  await page.route(/home-late/, async (route) => {
    await isReleased
    await route.continue()
  })
  await page.goto(origin)
  const button = page.getByRole('button', { name: '弹幕设置' }).first()
  // The first tap asks for a composer whose script is still held back; going back then gives up
  // that wish.
  await button.tap()
  await page.goBack()
  // A trial tap shows that the home page is still there and its button within reach, without
  // asking for the composer again.
  await button.tap({ trial: true })
  release()
  // With the script let through, a new tap has to bring the composer, so the abandoned wish has
  // left nothing stuck.
  await button.tap()
  const composer = page.getByRole('textbox', { name: '弹幕输入' })
  await composer.waitFor()
  await page.goBack()
  await composer.waitFor({ state: 'hidden' })
  // Going back closes the open composer too, and the page under it stays.
  expect(page.url()).toContain('#/pages/consume/home')
})
