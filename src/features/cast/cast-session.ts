import { onScopeDispose } from 'vue'
import { getConsumerSession } from '@/api/consumer-auth'
import { captureConsumerScope, registerConsumerCancellation } from '@/api/service-runtime'
import { getAccountState } from '@/features/account/account-state'
import { getConsumerLoginIdentity } from '@/features/account/login-identity'
import { subscribeSessionChanges } from '@/features/account/session-currency'

/** Who is signed in, and since when. Empty when nobody is. */
export function readCastSession(): string {
  const userId = getConsumerLoginIdentity()?.userId
  const isSignedIn = userId && getConsumerSession().getAccessToken()
  return isSignedIn ? `${userId}|${getAccountState().getSessionGeneration()}` : ''
}

/** Belongs to one account at a time, and calls `reset` when another one takes over. Call it in a setup. */
export function useCastSession(reset: () => void) {
  const service = captureConsumerScope()
  let session = readCastSession()
  let generation = 0
  let isAlive = true

  function restart(): void {
    generation += 1
    session = readCastSession()
    reset()
  }

  const removers = [
    subscribeSessionChanges(() => void (isAlive && readCastSession() !== session && restart())),
    registerConsumerCancellation(() => {
      if (isAlive) restart()
      isAlive = false
    }),
  ]
  onScopeDispose(() => {
    isAlive = false
    generation += 1
    for (const remove of removers) remove()
  })

  const isOpen = (): boolean =>
    isAlive && session !== '' && readCastSession() === session && captureConsumerScope() === service
  return {
    isOpen,
    userId: () => getConsumerLoginIdentity()?.userId ?? '',
    /** Whether an answer that comes later still belongs here. */
    capture(): () => boolean {
      const own = generation
      return () => own === generation && isOpen()
    },
  }
}
export type CastSession = ReturnType<typeof useCastSession>
