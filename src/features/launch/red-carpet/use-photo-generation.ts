/*
 * Ties the controller of the photo generation to the page that shows it. The controller publishes
 * each state into a ref and to onState; in return it is told whether the page is visible, which
 * ticket is in use and who is signed in. When the person or the ticket changes, the old work is
 * invalidated and the page starts over. When the scope ends, the controller is disposed.
 */
import { onMounted, onScopeDispose, shallowRef, watch } from 'vue'
import { getConsumerSession } from '@/api/consumer-auth'
import { captureConsumerScope } from '@/api/service-runtime'
import { getAccountState } from '@/features/account/account-state'
import { getConsumerLoginIdentity } from '@/features/account/login-identity'
import { useVisitor } from '@/features/account/use-visitor'
import { createUuid } from '@/platform/random'
import { createRedCarpetGenerationController } from './generation'
import { createGenerationState, type RedCarpetGenerationState } from './generation-state'
import { redCarpetClient } from './red-carpet-client'
import { createRedCarpetPhotoPicker } from './photo-picker'
import type { RedCarpetGenerationContext } from './red-carpet-records'

interface PhotoGenerationOptions {
  context(): RedCarpetGenerationContext | undefined
  isActive(): boolean
  /** Photos that are being made already are shown here. */
  adoptsCurrentJob: boolean
  onState(state: RedCarpetGenerationState): void
  /** Somebody else is here, or with another ticket: nothing of what was there belongs to them. */
  onStartOver(): void
}

/** Changes with the person, their session and the service. Empty when nobody is signed in. */
function createOwnerKey(): () => string {
  let lease = getConsumerSession().captureSession()
  let session = 0
  return () => {
    // A lease that has lapsed is replaced and the count goes up, so the key changes with a new
    // session even when the same person signs in again.
    if (!lease.isCurrent()) {
      lease = getConsumerSession().captureSession()
      session += 1
    }
    const userId = getConsumerLoginIdentity()?.userId
    if (!userId) return ''
    const { origin, lane, generation } = captureConsumerScope()
    return JSON.stringify([userId, getAccountState().getSessionGeneration(), session, origin, lane, generation])
  }
}

/** The photo job of the person on the carpet, as long as they are there. */
export function usePhotoGeneration({
  context,
  isActive,
  adoptsCurrentJob,
  onState,
  onStartOver,
}: PhotoGenerationOptions) {
  const generation = shallowRef(createGenerationState())
  const owner = createOwnerKey()
  const controller = createRedCarpetGenerationController({
    api: redCarpetClient,
    picker: createRedCarpetPhotoPicker(),
    owner,
    context,
    key: createUuid,
    adoptCurrentJob: adoptsCurrentJob,
    publish(state) {
      generation.value = state
      onState(state)
    },
  })
  // Compared with the present key to notice a change of owner.
  let heldOwner = owner()

  function startOver(): void {
    // Invalidated before the page resets.
    controller.invalidate()
    onStartOver()
    if (isActive() && owner()) void controller.loadCapability()
  }

  function followOwner(): void {
    // Both visitor hooks lead here, and the comparison keeps one change from starting over twice.
    if (owner() === heldOwner) return
    heldOwner = owner()
    startOver()
  }
  useVisitor({ read: followOwner, forget: followOwner })
  watch(
    () => [context()?.premiereId, context()?.ticketId].join(' '),
    async () => {
      // The controller finishes leaving before anything is reset. The watched value is a joined
      // string, so a new context object with the same ids doesn't come this far.
      await controller.leave()
      startOver()
    },
  )
  watch(isActive, controller.setVisible, { flush: 'sync' })
  onMounted(() => {
    // The watcher reports changes only, so the first visibility has to be told here.
    controller.setVisible(isActive())
    void controller.loadCapability()
  })
  onScopeDispose(controller.dispose)

  return { generation, controller, owner }
}
