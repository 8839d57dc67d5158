import { getConsumerSession } from '@/api/consumer-auth'
import { assertConsumerScope, captureConsumerScope, registerConsumerCancellation } from '@/api/service-runtime'
import { getConsumerLoginIdentity } from '@/features/account/login-identity'

export type PromoLease = ReturnType<typeof capturePromoLease>

/** What somebody does with a production holds only while they are signed in, at the service where they have begun. */
export function capturePromoLease(ownerId: string) {
  const scope = captureConsumerScope()
  const session = getConsumerSession()
  const lease = session.captureSession()

  function isSameService(): boolean {
    try {
      assertConsumerScope(scope)
      return true
    } catch {
      return false
    }
  }

  const isSameOwner = (): boolean => lease.isCurrent() && getConsumerLoginIdentity()?.userId === ownerId

  return {
    scope,
    isSameService,
    isSameOwner,
    isLive: (): boolean => isSameService() && isSameOwner(),
    /** Where the phone keeps something for this person alone. */
    storageKey: (area: string, creationId: string): string =>
      [area, scope.lane, scope.origin, ownerId, creationId].map(encodeURIComponent).join(':'),
    /** Hears once of the end, and never after it was let go. Gives the way to let go. */
    onEnd(listener: () => void): () => void {
      const removers: (() => void)[] = []
      const release = (): void => removers.splice(0).forEach((remove) => remove())
      const end = (): void => {
        if (removers.length === 0) return
        release()
        listener()
      }
      removers.push(
        session.subscribe(({ type }) => {
          if (type === 'session_invalidated' || !isSameOwner()) end()
        }),
        registerConsumerCancellation(end),
      )
      return release
    },
  }
}
