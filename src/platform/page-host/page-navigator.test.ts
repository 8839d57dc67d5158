import { expect, it, vi } from 'vitest'
import type { OpenPages } from './open-pages'
import { createPageEvents } from './page-events'
import { createPageNavigator } from './page-navigator'
import type { NavigationCall, PageRecord } from './page-types'

const HOME = '/pages/consume/home'
const ME = '/pages/me/mine-home'
const SETTINGS = '/pages/me/settings'
const ABOUT = '/pages/me/settings-about'
const SLOW = '/pages/consume/search'

/** Pages without a browser. The code of `SLOW` arrives when it is told to. */
async function startPages({ without = '' } = {}) {
  const events = createPageEvents()
  const log: string[] = []
  const drawn = new Set<PageRecord>()
  // The promise below runs its executor at once, so the real function has taken this one's place
  // before `startPages` returns it.
  let arrive = (_isThere: boolean): void => undefined
  // Every load of `SLOW` shares this one promise, so a single `arrive` settles them all, later
  // ones included.
  const slowCode = new Promise<{ default: object }>((resolve, reject) => {
    arrive = (isThere) => (isThere ? resolve({ default: {} }) : reject(new Error('offline')))
  })
  const note = (name: string) => (page: PageRecord) => void log.push(`${name} ${page.route.split('/').at(-1)}`)
  events.addHooks({
    load: note('load'),
    show: note('show'),
    ready: note('ready'),
    hide: note('hide'),
    unload: note('unload'),
  })

  // Only the top page is drawn, and `load` is told once per record. A tab that was kept comes back
  // without a second `load`, and a page put below others hears it when it first comes to the top.
  async function draw({ stack }: OpenPages): Promise<void> {
    const page = stack.at(-1)!
    if (!drawn.has(page)) events.emit('load', page)
    drawn.add(page)
  }

  const navigator = createPageNavigator({
    events,
    draw,
    rootEntryNumber: () => 0,
    findPage: (route) => {
      if (!route || `/${route}` === without) return undefined
      return () => (`/${route}` === SLOW ? slowCode : Promise.resolve({ default: {} }))
    },
  })
  const go = (kind: 'navigate' | 'redirect' | 'relaunch' | 'switchTab', url: string) => navigator.run({ kind, url })
  // The origin matters beyond the handlers: going back as 'user' also gives up pages that are
  // still loading, as 'code' it waits for them.
  const back = (count = 1, origin: 'user' | 'code' = 'code') => navigator.run({ kind: 'back', count, origin })
  await go('relaunch', HOME)
  // Emptied in place, because the hooks go on writing to this same array.
  log.length = 0
  const paths = () => navigator.stack().map((page) => `/${page.fullPath}`)
  return { events, log, navigator, go, back, paths, arrive }
}

it('tells pages what happens to them, in order', async () => {
  const { go, back, log, paths } = await startPages()
  // Each step starts from the stack that the one before it left. Switching to a tab drops the
  // query, a relaunch keeps it. The second visit to home has no `load` or `ready`, since the tab
  // was kept; the relaunch at the end unloads the kept home too, though it wasn't in the stack.
  const steps: Array<[action: () => Promise<unknown>, events: string[], stack: string[]]> = [
    [
      () => go('navigate', SETTINGS),
      ['hide home', 'load settings', 'show settings', 'ready settings'],
      [HOME, SETTINGS],
    ],
    [
      () => go('redirect', ABOUT),
      ['unload settings', 'load settings-about', 'show settings-about', 'ready settings-about'],
      [HOME, ABOUT],
    ],
    [() => back(), ['unload settings-about', 'show home'], [HOME]],
    [
      () => go('switchTab', `${ME}?tab=works`),
      ['hide home', 'load mine-home', 'show mine-home', 'ready mine-home'],
      [ME],
    ],
    [
      () => go('navigate', SETTINGS),
      ['hide mine-home', 'load settings', 'show settings', 'ready settings'],
      [ME, SETTINGS],
    ],
    [() => go('switchTab', HOME), ['unload settings', 'show home'], [HOME]],
    [
      () => go('navigate', SETTINGS),
      ['hide home', 'load settings', 'show settings', 'ready settings'],
      [HOME, SETTINGS],
    ],
    [
      () => go('relaunch', `${ME}?tab=works`),
      ['unload settings', 'unload home', 'unload mine-home', 'load mine-home', 'show mine-home', 'ready mine-home'],
      [`${ME}?tab=works`],
    ],
  ]
  for (const [action, events, stack] of steps) {
    expect(await action()).toEqual({ ok: true })
    expect({ events: log.splice(0), stack: paths() }).toEqual({ events, stack })
  }
})

// These are refused before any code is loaded, hence the empty log. A relaunch may open any kind
// of page, so only a route without a page can make it fail.
it.each([
  ['opening a tab page on top', 'navigate', ME],
  ['putting a tab page in place of another page', 'redirect', ME],
  ['switching to a page that is no tab', 'switchTab', SETTINGS],
  ['a route that the app does not have', 'relaunch', ABOUT],
] as const)('refuses %s', async (_, kind, url) => {
  const { go, paths, log } = await startPages({ without: ABOUT })
  expect(await go(kind, url)).toEqual({ ok: false, reason: 'failed' })
  expect({ stack: paths(), log }).toEqual({ stack: [HOME], log: [] })
})

it('fails to go back when nothing is below, and never closes the last page', async () => {
  const { go, back, paths } = await startPages()
  expect(await back()).toEqual({ ok: false, reason: 'failed' })
  await go('navigate', SETTINGS)
  await go('navigate', ABOUT)
  // Asking for more steps than there are pages is no failure: of three pages the lowest stays.
  expect(await back(9)).toEqual({ ok: true })
  expect(paths()).toEqual([HOME])
})

it('changes the pages in the order of the calls, however long their code takes', async () => {
  const { go, back, paths, arrive } = await startPages()
  // All four are called while `SLOW` loads and holds the queue. Then settings opens on top of it,
  // `back` closes settings, and about takes that place.
  const calls = [go('navigate', SLOW), go('navigate', SETTINGS), back(), go('navigate', ABOUT)]
  arrive(true)
  await Promise.all(calls)
  expect(paths()).toEqual([HOME, SLOW, ABOUT])
})

it('puts a page in the place of the one that leads on, also below others, where it begins when it is seen', async () => {
  const { go, back, log, navigator, paths, arrive } = await startPages()
  await go('navigate', SETTINGS)
  // The place to fill is fixed now, while settings is on top. The code is kept apart from that of
  // pages being opened, so the user's way back below doesn't give it up.
  const leading = go('redirect', SLOW)
  // Nobody waits for it, and their way back doesn't give it up.
  await go('navigate', ABOUT)
  await go('navigate', SETTINGS)
  // A replacement counts as loading only while the page it replaces is on top.
  expect(navigator.isLoading()).toBe(false)
  await back(1, 'user')
  log.length = 0
  arrive(true)
  expect(await leading).toEqual({ ok: true })
  // The top page stays the same, so the new page below is neither loaded nor shown yet.
  expect({ events: log.splice(0), stack: paths() }).toEqual({ events: ['unload settings'], stack: [HOME, SLOW, ABOUT] })
  await back()
  await go('navigate', ABOUT)
  await back()
  const ownEvents = log.filter((event) => event.endsWith(' search'))
  expect(ownEvents).toEqual(['load search', 'show search', 'ready search', 'hide search', 'show search'])
})

// In the first case the page to replace is gone from the stack when the code arrives. In the
// second a later redirect has taken over as its successor, so the earlier one no longer counts.
it.each<[string, (pages: Awaited<ReturnType<typeof startPages>>) => Promise<unknown>, string[]]>([
  ['has been closed', ({ back }) => back(1, 'user'), [HOME]],
  ['leads somewhere else by now', ({ go }) => go('redirect', ABOUT), [HOME, ABOUT]],
])('opens nothing for a page that %s', async (_, goOn, stack) => {
  const pages = await startPages()
  await pages.go('navigate', SETTINGS)
  const leading = pages.go('redirect', SLOW)
  await goOn(pages)
  pages.arrive(true)
  expect(await leading).toEqual({ ok: false, reason: 'cancelled' })
  expect(pages.paths()).toEqual(stack)
})

it('opens one page for a double tap', async () => {
  const { go, paths } = await startPages()
  // Both calls are made before the first settles, so the second gets the first one's outcome. Once
  // that has settled, the same address opens another page, as the third call shows.
  expect(await Promise.all([go('navigate', SETTINGS), go('navigate', SETTINGS)])).toEqual([{ ok: true }, { ok: true }])
  expect(paths()).toEqual([HOME, SETTINGS])
  await go('navigate', SETTINGS)
  expect(paths()).toEqual([HOME, SETTINGS, SETTINGS])
})

it.each<[string, NavigationCall, string[]]>([
  ['a relaunch', { kind: 'relaunch', url: ABOUT }, [ABOUT]],
  ['a tab switch', { kind: 'switchTab', url: ME }, [ME]],
  ['the user going back', { kind: 'back', count: 1, origin: 'user' }, [HOME]],
])('gives up a loading page for %s', async (_, call, stack) => {
  const { go, navigator, paths, arrive } = await startPages()
  await go('navigate', SETTINGS)
  const loading = go('navigate', SLOW)
  // `arrive` hasn't been called yet: this can finish only because giving up the loading page frees
  // the queue.
  expect(await navigator.run(call)).toEqual({ ok: true })
  expect(await loading).toEqual({ ok: false, reason: 'cancelled' })
  arrive(true)
  // One more navigation after the late arrival shows that the abandoned page doesn't slip in.
  await go('navigate', SETTINGS)
  expect(paths()).toEqual([...stack, SETTINGS])
})

it('leaves everything as it was when the code of a page does not arrive', async () => {
  vi.useFakeTimers()
  const { go, log, paths, arrive } = await startPages()
  const stalled = go('navigate', SLOW)
  // Runs the time limit out, since the code neither arrives nor fails. The redirect further down
  // covers the other way, code that is rejected.
  await vi.runAllTimersAsync()
  expect(await stalled).toEqual({ ok: false, reason: 'failed' })
  arrive(false)
  expect(await go('redirect', SLOW)).toEqual({ ok: false, reason: 'failed' })
  expect({ stack: paths(), log }).toEqual({ stack: [HOME], log: [] })
  vi.useRealTimers()
})

it('asks every interceptor in turn, on every call, and tells a refusal from a failure', async () => {
  const { go, back, navigator, paths } = await startPages()
  const seen: string[] = []
  const refused: NavigationCall[] = []
  // This one is asked first, so `seen` holds the address of `SLOW` before the second interceptor
  // changes it. A refusal ends the asking.
  const removeGate = navigator.addInterceptor((call) => {
    seen.push(call.kind === 'back' ? `back ${call.origin}` : call.url)
    if (call.kind !== 'navigate' || call.url !== ABOUT) return 'pass'
    refused.push(call)
    return 'refuse'
  })
  navigator.addInterceptor((call) =>
    call.kind !== 'back' && call.url === SLOW ? { url: `${SETTINGS}?from=search` } : 'pass',
  )

  expect(await go('navigate', ABOUT)).toEqual({ ok: false, reason: 'intercepted' })
  await go('navigate', SLOW)
  expect(paths()).toEqual([HOME, `${SETTINGS}?from=search`])
  await back(1, 'user')
  expect(seen).toEqual([ABOUT, SLOW, 'back user'])
  removeGate()
  // The refused call can be made again as it was, once nobody refuses it.
  expect(await navigator.run(refused[0]!)).toEqual({ ok: true })
  expect(paths()).toEqual([HOME, ABOUT])
})

it('asks an overlay before its page whether to stay, and tells both who wants to go back', async () => {
  const { events, go, back, navigator, paths } = await startPages()
  await go('navigate', SETTINGS)
  const page = navigator.stack().at(-1)!
  const asked: string[] = []
  events.onBack(page, (origin) => {
    asked.push(`page ${origin}`)
    return origin === 'user'
  })
  // Added last, so asked first. It removes itself and stays, so the page isn't asked until the
  // second `back`; the third comes from code, which the page lets through.
  const closeOverlay = events.onBack(page, () => {
    asked.push('overlay')
    closeOverlay()
    return true
  })
  expect(await back(1, 'user')).toEqual({ ok: false, reason: 'intercepted' })
  expect(await back(1, 'user')).toEqual({ ok: false, reason: 'intercepted' })
  expect(await back()).toEqual({ ok: true })
  expect(asked).toEqual(['overlay', 'page user', 'page code'])
  expect(paths()).toEqual([HOME])
})

it('goes on when a listener fails', async () => {
  const report = vi.spyOn(console, 'error').mockImplementation(() => undefined)
  const { events, go, log, navigator } = await startPages()
  events.on(navigator.stack()[0]!, 'hide', () => {
    throw new Error('broken')
  })
  expect(await go('navigate', SETTINGS)).toEqual({ ok: true })
  // `ready` is the last event of a navigation, so the whole sequence went on after the fault in
  // `hide`.
  expect(log).toContain('ready settings')
  expect(report).toHaveBeenCalledOnce()
})

it('decodes the query once', async () => {
  const { go, navigator } = await startPages()
  // `%2520` becomes `%20` and must stop there: decoding again would make it a space. `fullPath`
  // keeps the query as it was written.
  await go('navigate', `${SETTINGS}?name=a%2520b%2Bc&empty=`)
  expect(navigator.stack().at(-1)).toMatchObject({
    route: 'pages/me/settings',
    fullPath: 'pages/me/settings?name=a%2520b%2Bc&empty=',
    options: { name: 'a%20b+c', empty: '' },
  })
})
