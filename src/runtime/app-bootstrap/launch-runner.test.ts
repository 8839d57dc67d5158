/*
 * Runs the launch runner against a posed context whose steps answer at once with fixed values, and
 * records each page that would be opened. The table pins which first page wins for a given link,
 * session state and welcome page. The two tests after it pin that calls share one run and that a
 * failed run can be repeated.
 */
import { expect, it } from 'vitest'
import { createLaunchRunner } from './launch-runner'
import type { BootstrapContext, FirstPageTarget, LaunchSource, LinkTarget, SessionRestoreOutcome } from './launch-types'

interface Launch {
  kind?: LaunchSource['kind']
  state?: SessionRestoreOutcome['recoveryState']
  intent?: LinkTarget
  isWelcomeDue?: boolean
}

/**
 * The two homes differ, so the address alone tells which one was taken. `hasSession` follows from
 * the state: `retryable` has none, yet goes to the settings page with the reason `default-home`.
 */
function pose({ kind = 'cold', state = 'anonymous', intent, isWelcomeDue = false }: Launch) {
  const opened: FirstPageTarget[] = []
  const context: BootstrapContext = {
    resolveLaunchSource: async () => ({ kind, rawUrl: null }),
    restoreSession: async () => ({ hasSession: state === 'authenticated', recoveryState: state }),
    resolveLink: async () => ({ intent: intent ?? null }),
    sessionHome: '/pages/me/settings',
    defaultHome: '/pages/consume/home',
    appStartup: { url: '/pages/auth/app-startup', shouldShow: async () => isWelcomeDue },
    navigateFirst: async (target) => void opened.push(target),
  }
  return { opened, context }
}

/**
 * The space in the id has to come out as `%20`, which shows that the query is encoded.
 */
const drama: LinkTarget = { routePath: 'pages/consume/drama-detail', params: { id: '9 a' } }
const home: LinkTarget = { routePath: 'pages/consume/home', params: {} }

// Rows set rival facts together to pin their order: the closure row also has a link and a due
// welcome page, and must beat both.
it.each<[string, Launch, string, FirstPageTarget['reason']]>([
  [
    'a pending closure wins over any link',
    { state: 'closure_pending', intent: drama, isWelcomeDue: true },
    '/pages/me/account-closure',
    'closure-recovery',
  ],
  [
    'a link opens its page with its query',
    { intent: drama, isWelcomeDue: true },
    '/pages/consume/drama-detail?id=9%20a',
    'intent',
  ],
  ['a link without a query', { intent: home }, '/pages/consume/home', 'intent'],
  ["the day's first start shows the welcome page", { isWelcomeDue: true }, '/pages/auth/app-startup', 'app-startup'],
  [
    'so it does for somebody signed in',
    { state: 'authenticated', isWelcomeDue: true },
    '/pages/auth/app-startup',
    'app-startup',
  ],
  ['a link received later never shows it', { kind: 'hot', isWelcomeDue: true }, '/pages/consume/home', 'default-home'],
  ['signed in', { state: 'authenticated' }, '/pages/me/settings', 'session-home'],
  ['a page of somebody who may still be signed in', { state: 'retryable' }, '/pages/me/settings', 'default-home'],
  ['a guest', {}, '/pages/consume/home', 'default-home'],
])('%s', async (_name, launch, url, reason) => {
  const { opened, context } = pose(launch)
  await createLaunchRunner(context).run()
  expect(opened).toEqual([{ url, reason }])
})

it('opens one first page, however often it is asked to run', async () => {
  const { opened, context } = pose({})
  const runner = createLaunchRunner(context)
  // The second call comes while the first still runs and shares it. The third comes after the end
  // and is told that it re-entered.
  await Promise.all([runner.run(), runner.run()])
  expect(await runner.run()).toEqual({ ok: true, reentered: true })
  expect(opened).toHaveLength(1)
})

it('starts over after a failed run', async () => {
  const { opened, context } = pose({})
  let isBroken = true
  const runner = createLaunchRunner({
    ...context,
    // The flag is read at each call, so one and the same runner fails first and succeeds later.
    restoreSession: () => (isBroken ? Promise.reject(new Error('broken')) : context.restoreSession()),
  })
  await expect(runner.run()).rejects.toThrow('broken')
  isBroken = false
  await runner.run()
  expect(opened).toHaveLength(1)
})
