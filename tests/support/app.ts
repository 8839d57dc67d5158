/**
 * Browser tests run the production build against the local back end:
 *
 *     import { expect, it } from 'vitest'
 *     import { openApp } from './support/app'
 *
 *     it('opens a drama from a link', async () => {
 *       const { page, service } = await openApp({ phone: 'ios', as: 'linwan', path: '/pages/me/settings' })
 *       await service.fail({ path: '/api/v1/auth/me', does: 'refuse', status: 503 })
 *       await page.getByRole('button', { name: '重试' }).click()
 *       await expect.poll(() => page.url()).toContain('#/pages/me/settings')
 *     })
 *
 * Run one file with `npx vitest run --config tests/vitest.config.ts tests/NAME.test.ts`. Each `openApp` is a phone of
 * its own with a back end of its own (accounts, sessions, faults), so tests never meet and run side by side. Give
 * `sameAs` to open a second window of the same browser. Everything closes by itself after the test, and an error that
 * nobody caught in the page fails it. `CHROMIUM` names another browser.
 */
import { randomUUID } from 'node:crypto'
import { setTimeout as pause } from 'node:timers/promises'
import { chromium, type Browser, type BrowserContext, type Page } from 'playwright-core'
import { inject, onTestFinished } from 'vitest'
import type { FaultOrder } from '../../service/fault-orders'

export interface OpenAppOptions {
  /** The phone build posed as this phone (Android when nothing is said), or the web build. */
  phone?: 'android' | 'ios' | 'harmony'
  build?: 'phone' | 'web'
  /** Another server than that of the production build. */
  origin?: string
  /** Another document than the app, such as "dev/kit/phone.html" of a development server. */
  file?: string
  /** More about the phone, as in the address: `{ keyboard: 'touch', 'secure-store': 'fails' }` (`dev/posed-phone/pose.ts`). */
  pose?: Record<string, string>
  /** Starts signed in as this sample person (`service/people.ts`), phone build only. */
  as?: string
  /** The page that the address names at the start, with its query. */
  path?: string
  size?: { width: number; height: number }
  /** How many minutes the phone's clock is ahead of the server's; behind it when negative. `CLOCK_AHEAD` says so for all. */
  clockAhead?: number
  /**
   * The back end answers as one far away does: late, now and then not at all. What happens follows from this number.
   * The test then tries again where the page asks for it.
   * With `REAL_LIFE=7` in the environment it does so in all tests. It goes for all windows of a browser.
   * With `LAGGING=1` all reads are answered as things stood 0.8 seconds ago, but for what was done before the app was opened.
   */
  realLife?: number
  /** The app looks four times as often for what the server is making: a long road has many such pauses. Not with `realLife`. */
  isHurried?: boolean
  /** Another window of the same browser, with the same storage and the same back end. */
  sameAs?: OpenedApp
  /** Another phone of somebody who meets that one at the same back end. */
  meets?: OpenedApp
}

export interface OpenedApp {
  page: Page
  context: BrowserContext
  origin: string
  service: ServiceSwitches
  /** Names the back end that this phone talks to. */
  world: string
  realLife: number
}

export interface ServiceSwitches {
  /** Makes calls, pictures included, fail, hang, answer late or lose their connection. */
  fail(fault: FaultOrder): Promise<void>
  clearFaults(): Promise<void>
  /** The newest code sent to a phone. */
  readSmsCode(phone: string): Promise<string>
  /** Any switch under `/dev/`; gives the reply's data. */
  call(method: string, path: string, body?: object): Promise<unknown>
}

let browser: Promise<Browser> | undefined

export async function openApp(options: OpenAppOptions = {}): Promise<OpenedApp> {
  const { build = 'phone', size, sameAs, meets = sameAs, origin = meets?.origin ?? originOf(build) } = options
  const realLife = meets?.realLife ?? options.realLife ?? Number(process.env.REAL_LIFE ?? 0)
  const context = sameAs?.context ?? (await openContext(size, options.clockAhead))
  const world = meets?.world ?? randomUUID()
  const service = meets?.service ?? connectService(world, origin)
  await context.setExtraHTTPHeaders({ 'x-service-world': world })
  if (options.isHurried && !realLife && !sameAs) await context.addInitScript(shortenPauses)
  if (realLife && !meets) await service.call('PUT', '/dev/faults', { mood: 'real-life', seed: realLife })
  const page = await context.newPage()
  if (process.env.LAGGING && !realLife) lagFromEachStart(page, service)
  failOnErrors(page)
  tellWhatWasShown(page)
  await page.goto(addressOf(origin, options))
  if (realLife) void tryAgain(page)
  return { page, context, origin, service, world, realLife }
}

export const originOf = (build: 'phone' | 'web'): string => inject('origins')[build]
/** Gives the app's own modules by name, and the pages in `dev/`. */
export const developmentOrigin = (): string => inject('developmentOrigin')

/** A browser that has never loaded anything. With `CLOCK_AHEAD=1440` in the environment its clock is a day ahead. */
export async function openContext(
  viewport = { width: 390, height: 844 },
  clockAheadMinutes = Number(process.env.CLOCK_AHEAD ?? 0),
): Promise<BrowserContext> {
  browser ??= chromium.connect(inject('browserAddress'))
  const context = await (await browser).newContext({ viewport, hasTouch: true, isMobile: true, locale: 'zh-CN' })
  // Phones write to their clipboard without asking; not every browser does.
  await context.grantPermissions(['clipboard-read', 'clipboard-write'])
  if (clockAheadMinutes) await context.addInitScript(setClock, clockAheadMinutes * 60_000)
  onTestFinished(() => context.close())
  return context
}

function connectService(world: string, origin: string): ServiceSwitches {
  const headers = { 'x-service-world': world }
  const call: ServiceSwitches['call'] = async (method, path, body) => {
    const options = body && { body: JSON.stringify(body), headers: { ...headers, 'content-type': 'application/json' } }
    const response = await fetch(origin + path, { method, headers, ...options })
    const reply = (await response.json()) as { data?: unknown }
    if (!response.ok) throw new Error(`${method} ${path}: ${JSON.stringify(reply)}`)
    return reply.data
  }
  return {
    call,
    fail: async (fault) => void (await call('POST', '/dev/faults', fault)),
    clearFaults: async () => void (await call('DELETE', '/dev/faults')),
    async readSmsCode(phone) {
      const codes = (await call('GET', '/dev/sms-codes')) as { phone: string; code: string }[]
      const sent = codes.find((one) => one.phone === phone)
      if (!sent) throw new Error(`No code was sent to ${phone}`)
      return sent.code
    },
  }
}

/** An app that is opened anew can't know what was done a moment ago, so all servers know it by then. */
function lagFromEachStart(page: Page, service: ServiceSwitches): void {
  const catchUp = () => service.call('PUT', '/dev/faults', { mood: 'lagging' })
  const [open, reload] = [page.goto.bind(page), page.reload.bind(page)]
  page.goto = async (...given) => (await catchUp(), open(...given))
  page.reload = async (...given) => (await catchUp(), reload(...given))
}

const TRY_AGAIN = /^(重试|重新加载|重新读取)/

async function tryAgain(page: Page): Promise<void> {
  const button = page.getByRole('button', { name: TRY_AGAIN, disabled: false }).last()
  while (!page.isClosed()) {
    await pause(1000)
    // A second finger on the screen would spoil what the test is tapping, and reading anew beside good news what it taps next.
    const press = (element: HTMLElement): void =>
      void (element.closest('[inert], .state-notice--info') ?? element.click())
    if (await button.isVisible().catch(() => false)) {
      await button.evaluate(press, undefined, { timeout: 500 }).catch(() => undefined)
    }
  }
}

/**
 * Runs in the page. Shorter pauses stay, since they are for reading, and longer ones are how long a call may
 * take.
 */
function shortenPauses(): void {
  for (const name of ['setTimeout', 'setInterval'] as const) {
    const begin = window[name] as (task: TimerHandler, pauseMs?: number, ...more: unknown[]) => number
    const beginSoon: typeof begin = (task, pauseMs = 0, ...more) =>
      begin(task, pauseMs >= 2500 && pauseMs <= 10_000 ? pauseMs / 4 : pauseMs, ...more)
    Object.assign(window, { [name]: beginSoon })
  }
}

/** Runs in the page: only what the app reads from its phone is off. */
function setClock(aheadMs: number): void {
  const RightDate = Date
  const { now } = RightDate
  // A test may set it once more.
  RightDate.now = () => now() + aheadMs
  const originMs = performance.timeOrigin + aheadMs
  Object.defineProperty(performance, 'timeOrigin', { get: () => originMs })
  window.Date = new Proxy(RightDate, {
    apply: () => new RightDate(RightDate.now()).toString(),
    construct: (_date, given, target) =>
      Reflect.construct(RightDate, given.length > 0 ? given : [RightDate.now()], target) as Date,
  })
}

function failOnErrors(page: Page): void {
  const errors: Error[] = []
  page.on('pageerror', (error) => errors.push(error))
  page.on('console', (message) => {
    // Errors in components reach the app's own handler, which writes them down under this name.
    if (message.type() === 'error' && / at main( |$)/.test(message.text())) errors.push(new Error(message.text()))
  })
  onTestFinished(() => {
    if (errors[0]) throw errors[0]
  })
}

/** With a failure comes what the page showed then: it may have failed on a machine that nobody can look at. */
function tellWhatWasShown(page: Page): void {
  onTestFinished(async ({ task }) => {
    const { errors = [] } = task.result ?? {}
    if (errors.length === 0 || page.isClosed()) return
    const readShown = page.evaluate(() => `${location.hash}\n${document.body.innerText.slice(0, 1500)}`)
    const shown = await Promise.race([readShown.catch(String), pause(5000, 'nothing that it could tell')])
    for (const error of errors) error.message += `\n\nThe page showed ${shown}`
  })
}

function addressOf(origin: string, options: OpenAppOptions): string {
  const { build, file = '', phone = 'android', pose, as, path } = options
  const query = new URLSearchParams(build === 'web' ? {} : { phone, ...pose, ...(as && { as }) })
  return `${origin}/${file}${query.size ? `?${query}` : ''}${path ? `#${path}` : ''}`
}
