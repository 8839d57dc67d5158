/*
 * Ties a recording to whoever is watching now and can tell later whether that still holds. The
 * capture keeps the service scope, a session lease, the signed-in flag and the visitor's reset
 * count, and isCurrent compares them afresh on each call. A capture that throws gives null.
 */
import { getConsumerSession } from '@/api/consumer-auth'
import { captureConsumerScope } from '@/api/service-runtime'
import { hasAgreedToPrivacyPolicy } from '@/platform/privacy-agreement'
import { nativePlatformName } from '@/platform/system-info'
import { playbackVisitor, type AnalyticsActor } from './visitor-id'

/** Android phones ask for an agreement before anything is recorded. */
export const mayRecordPlayback = (): boolean => nativePlatformName() !== 'android' || hasAgreedToPrivacyPolicy()

/** Null when nothing may be recorded now. */
export function captureAnalyticsActor(): AnalyticsActor | null {
  try {
    if (!mayRecordPlayback()) return null
    const scope = captureConsumerScope()
    const session = getConsumerSession()
    const lease = session.captureSession()
    const authenticated = Boolean(session.getAccessToken())
    const resetCount = playbackVisitor.resetCount()
    // The reset count matters for guests only: a signed-in viewer stays the same through a visitor
    // reset, a guest doesn't.
    const isSameViewer = (): boolean =>
      Boolean(session.getAccessToken()) === authenticated &&
      (authenticated || playbackVisitor.resetCount() === resetCount)
    return { authenticated, isCurrent: () => lease.isCurrent() && isSameService(scope) && isSameViewer() }
  } catch {
    return null
  }
}

function isSameService(scope: ReturnType<typeof captureConsumerScope>): boolean {
  try {
    return captureConsumerScope() === scope
  } catch {
    return false
  }
}
