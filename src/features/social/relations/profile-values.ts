/*
 * Checks values of unknown type before they are used as records, instants or ids, and remembers
 * who is looking, so that an answer can be dropped when the viewer has changed since.
 */
import { getConsumerSession } from '@/api/consumer-auth'
import { captureConsumerScope } from '@/api/service-runtime'
import { getConsumerLoginIdentity } from '@/features/account/login-identity'
import { isObjectRecord } from '@/lib/object-record'

export const DEFAULT_WORK_COVER = '/static/mine-ui/default-cover.png'

/** True as long as the same person looks at the same service. Nothing when nobody is signed in. */
export function captureProfileViewer(): (() => boolean) | null {
  const userId = getConsumerLoginIdentity()?.userId
  if (!userId) return null
  const lease = getConsumerSession().captureSession()
  const scope = captureConsumerScope()
  // All three must still hold: the session, the service scope and the signed-in user.
  return () => lease.isCurrent() && captureConsumerScope() === scope && getConsumerLoginIdentity()?.userId === userId
}

export const asProfileRecord = (value: unknown): Record<string, unknown> | null =>
  isObjectRecord(value) ? value : null

export function isIsoInstantWithZone(value: unknown): value is string {
  // `Date.parse` alone would take '2020-01-01T00:00:00' as local time, so the text must also end
  // in 'Z' or an offset such as '+08:00'.
  return typeof value === 'string' && /(?:Z|[+-]\d\d:\d\d)$/.test(value) && !Number.isNaN(Date.parse(value))
}

export function isShortExactId(value: unknown): value is string {
  return typeof value === 'string' && value !== '' && value.length <= 160 && value === value.trim()
}
