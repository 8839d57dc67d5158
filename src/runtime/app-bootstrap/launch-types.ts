import type { SessionRestoreState } from '@/api/consumer-auth'
import type { DeepLinkIntent } from '@/lib/routes/deep-link'

export interface LaunchSource {
  kind: 'cold' | 'hot'
  rawUrl: string | null
  /** Hot launches only. */
  receivedAt?: number
  /** Hot launches only: false as soon as a newer link has arrived. */
  isLatest?: () => boolean
}

export interface SessionRestoreOutcome {
  hasSession: boolean
  recoveryState: SessionRestoreState['state']
}

export interface LinkResolution {
  intent: LinkTarget | null
}

/** What is left of an intent once it may be opened. */
export type LinkTarget = Pick<DeepLinkIntent, 'routePath' | 'params'>

export interface FirstPageTarget {
  url: string
  reason: 'closure-recovery' | 'intent' | 'session-home' | 'default-home' | 'app-startup'
}

export type BootstrapResult =
  | { ok: true; reentered: true }
  | { ok: true; target: FirstPageTarget; sessionRecoveryState: SessionRestoreState['state'] }

/** One launch. Each step is a member, so that a link received later can run the same sequence with steps of its own. */
export interface BootstrapContext {
  resolveLaunchSource(): Promise<LaunchSource>
  restoreSession(): Promise<SessionRestoreOutcome>
  resolveLink(source: LaunchSource, outcome: SessionRestoreOutcome): Promise<LinkResolution>
  /** Unless it is certain that nobody is signed in. */
  sessionHome: string
  defaultHome: string
  appStartup: { url: string; shouldShow(home: string): Promise<boolean> }
  navigateFirst(target: FirstPageTarget, kind: LaunchSource['kind']): Promise<void>
}
