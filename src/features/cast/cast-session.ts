import { onScopeDispose } from 'vue'
import { captureConsumerScope, registerConsumerCancellation } from '@/api/service-runtime'
import { getConsumerLoginIdentity } from '@/features/account/login-identity'
import { readSessionOwner, subscribeSessionChanges } from '@/features/account/session-currency'

/** Belongs to one account at a time, and calls `reset` when another one takes over. Call it in a setup. */
export function useCastSession(reset: () => void) {
  const service = captureConsumerScope()
  let session = readSessionOwner()
  let generation = 0
  let isAlive = true

  function restart(): void {
    generation += 1
    session = readSessionOwner()
    reset()
  }

  const removers = [
    subscribeSessionChanges(() => void (isAlive && readSessionOwner() !== session && restart())),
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
    isAlive && session !== '' && readSessionOwner() === session && captureConsumerScope() === service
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
