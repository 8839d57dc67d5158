/*
 * Takes a launch through its steps in order: source, session, link, choice of page, navigation.
 * Each waits for the one before, because the link is resolved with the session's outcome and the
 * page is chosen from all three results. The steps come from the context; only the order and the
 * choice are fixed here.
 */
import { encodeQuery } from '@/lib/query'
import type {
  BootstrapContext,
  BootstrapResult,
  FirstPageTarget,
  LaunchSource,
  LinkResolution,
  SessionRestoreOutcome,
} from './launch-types'

export interface LaunchRunner {
  run(): Promise<BootstrapResult>
}

/** Runs a launch once. Calls during the run share it; a run that failed may be tried again. */
export function createLaunchRunner(context: BootstrapContext): LaunchRunner {
  let isDone = false
  let running: Promise<BootstrapResult> | undefined

  async function launch(): Promise<BootstrapResult> {
    const source = await context.resolveLaunchSource()
    const outcome = await context.restoreSession()
    const resolution = await context.resolveLink(source, outcome)
    const target = await chooseFirstPage(context, source, outcome, resolution)
    await context.navigateFirst(target, source.kind)
    // Set last, so that a step that throws leaves the runner ready to start over.
    isDone = true
    return { ok: true, target, sessionRecoveryState: outcome.recoveryState }
  }

  return {
    run() {
      if (isDone) return Promise.resolve({ ok: true, reentered: true })
      // Cleared after a failure, too; otherwise each later call would get the old rejection.
      running ??= launch().finally(() => (running = undefined))
      return running
    },
  }
}

async function chooseFirstPage(
  context: BootstrapContext,
  source: LaunchSource,
  outcome: SessionRestoreOutcome,
  { intent }: LinkResolution,
): Promise<FirstPageTarget> {
  // Asked before the link, which would otherwise lead past the closure page.
  if (outcome.recoveryState === 'closure_pending') {
    return { url: '/pages/me/account-closure', reason: 'closure-recovery' }
  }
  if (intent) return { url: urlOf(intent), reason: 'intent' }
  // `retryable` still gets the session's home, since somebody may be signed in.
  const home = outcome.recoveryState === 'anonymous' ? context.defaultHome : context.sessionHome
  if (source.kind === 'cold' && (await context.appStartup.shouldShow(home))) {
    return { url: context.appStartup.url, reason: 'app-startup' }
  }
  return { url: home, reason: outcome.hasSession ? 'session-home' : 'default-home' }
}

function urlOf({ routePath, params }: NonNullable<LinkResolution['intent']>): string {
  const query = encodeQuery(params)
  return query ? `/${routePath}?${query}` : `/${routePath}`
}
