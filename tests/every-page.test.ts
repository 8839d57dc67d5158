import type { Page, Request } from 'playwright-core'
import { expect, it } from 'vitest'
import { findSamplePerson } from '../service/people'
import { openApp, type OpenedApp } from './support/app'
import { ASKS_TO_SIGN_IN as START, signIn } from './support/create-tab'
import { beginEvening } from './support/premiere-room'
import { readOrderAddresses, readWorkAddresses, restOfPages, routeOf, type FindId } from './support/page-addresses'

type Build = 'phone' | 'web'

async function openSignedIn(build: Build, as: string): Promise<OpenedApp> {
  const app = await openApp({ build, path: START, ...(build === 'phone' && { as }) })
  if (build === 'web') await signIn(app, findSamplePerson(as)?.phone ?? '')
  await expect.poll(() => app.page.url()).toContain(`#${START}`)
  return app
}

/** Looks for ids at the back end, as the same person on another phone. */
async function openLists({ service, origin, world }: OpenedApp, as: string): Promise<FindId> {
  const { refreshToken } = (await service.call('GET', `/dev/sign-in?as=${as}`)) as { refreshToken: string }
  const order = { refreshToken, clientChannel: 'native' }
  const { accessToken } = (await service.call('POST', '/api/v1/auth/refresh', order)) as { accessToken: string }
  const headers = { 'x-service-world': world, authorization: `Bearer ${accessToken}` }
  return async (list, idName, has = {}) => {
    const reply = await fetch(`${origin}/api/v1/${list}`, { headers })
    const { data } = (await reply.json()) as { data: { items: Record<string, unknown>[] } }
    const id = data.items.find((item) => Object.entries(has).every(([name, value]) => item[name] === value))?.[idName]
    if (typeof id !== 'string') throw new Error(`No entry in ${list} has this ${idName}`)
    return id
  }
}

/** Runs in the page: what somebody would stumble over who has just opened it. */
function findFault(route: string): string | null {
  const page = [...document.querySelectorAll<HTMLElement>('[data-route]:not([inert])')].at(-1)
  const text = page?.innerText.replaceAll(/\s+/g, ' ').trim().slice(0, 200)
  const shown = page?.dataset.route
  if (!text) return 'is empty'
  if (shown === 'pages/common/not-found' && route !== shown) return 'does not exist'
  if (shown === 'pages/auth/login' && !route.startsWith('pages/auth/')) return 'asks for a sign-in'
  if (page?.querySelector('[aria-busy="true"]')) return `goes on loading: ${text}`
  const buttons = [...(page?.querySelectorAll('button') ?? [])].map((button) => button.innerText.trim())
  return buttons.some((label) => /^(重试|重新加载|重新读取)/.test(label)) ? `has failed: ${text}` : null
}

/** Tells whether answers are still awaited. Streams go on for ever. */
function watchCalls(page: Page): () => boolean {
  const open = new Set<Request>()
  const end = (request: Request) => void open.delete(request)
  page.on('request', (request) => /\/api\/(?!.*(stream|events))/.test(request.url()) && open.add(request))
  page.on('requestfinished', end)
  page.on('requestfailed', end)
  return () => open.size > 0
}

/** As if the address was typed. Some pages lead on to others, which may be open already. */
async function open(page: Page, address: string): Promise<void> {
  const top = page.locator('[data-route]:not([inert])').last()
  const before = await top.getAttribute('data-page')
  await page.evaluate((next) => void (location.hash = next), address)
  const hasOpened = async () =>
    (await top.getAttribute('data-route')) === routeOf(address) ||
    (await top.getAttribute('data-page')) !== before ||
    new URL(page.url()).hash !== `#${encodeURI(address)}`
  await expect.poll(hasOpened, { interval: 20 }).toBe(true)
}

/** Takes one address after another, until none is left, and gives those with a fault. */
async function walk({ page }: OpenedApp, addresses: string[]): Promise<string[]> {
  const faults: string[] = []
  const isWaiting = watchCalls(page)
  for (let address = addresses.shift(); address; address = addresses.shift()) {
    await open(page, address)
    const look = async () => (isWaiting() ? 'waits for an answer' : page.evaluate(findFault, routeOf(address)))
    const deadlineMs = Date.now() + 8000
    let fault = await look()
    while (fault && Date.now() < deadlineMs) {
      await page.waitForTimeout(30)
      fault = await look()
    }
    if (fault) faults.push(`${address} ${fault}`)
  }
  return faults
}

it.each<Build>(['phone', 'web'])('shows something on every page of the %s build', async (build) => {
  const [author, buyer, ...others] = await Promise.all([
    openSignedIn(build, 'heqingshan'),
    openSignedIn(build, 'linwan'),
    openSignedIn(build, 'suye'),
    openSignedIn(build, 'chenmo'),
  ])
  const { premiereId } = await beginEvening(author, { dramaId: 'drama-stage-at-sixty', inSeconds: -3600 })
  const orders = await readOrderAddresses(await openLists(buyer, 'linwan'))
  const works = await readWorkAddresses(await openLists(author, 'heqingshan'), premiereId)
  // The tools of developers have ways of their own to be opened.
  const rest = restOfPages([...orders, ...works]).filter((address) => !/_preview|debug|page-inspector/.test(address))
  const faults = await Promise.all([
    walk(author, works),
    walk(buyer, orders).then(async (own) => [...own, ...(await walk(buyer, rest))]),
    ...others.map((one) => walk(one, rest)),
  ])
  expect(faults.flat()).toEqual([])
})
