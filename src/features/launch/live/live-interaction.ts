/*
 * Sends flowers and applause as commands and opens the share panel once a link could be built.
 * Both acts take the same path, which drops the answer if the room's generation has changed
 * meanwhile. `runPremiereLiveInteractionAction` stands in front of it: it loads the controller,
 * checks that the room still cares, and then runs the chosen action.
 */
import { ref, type Ref } from 'vue'
import { PREMIERE_LIVE_SHARE_ROUTE } from '@/features/share/share-link'
import type { buildPublicShareUrl } from '@/lib/share-url'
import { whileSame } from '@/lib/while-same'
import { createActSender, type LiveAct, type LiveCommand, type LiveCommandResult } from './live-commands'

const APPLAUSE_MIN_INTERVAL_MS = 2000

export type LiveInteraction = 'flower' | 'applause' | 'share'

export interface LiveInteractionOptions {
  getPremiereId(): string
  shareUrl: Ref<string>
  submitPremiereLiveCommand(command: LiveCommand): Promise<LiveCommandResult>
  showToast(text: string): void
  /** In milliseconds; only differences count. */
  now(): number
  /** Changes whenever the room is left, or belongs to somebody else. */
  getLifecycleGeneration(): number
  buildPublicShareUrl: typeof buildPublicShareUrl
}

export type PremiereLiveInteractionController = ReturnType<typeof createPremiereLiveInteractionController>

/** Flowers, applause and the link to the public live share. */
export function createPremiereLiveInteractionController(options: LiveInteractionOptions) {
  const { getPremiereId, shareUrl, getLifecycleGeneration } = options
  const send = createActSender(options.submitPremiereLiveCommand)
  const shareOpen = ref(false)
  // Grows by one with each flower that was taken, so a watcher also notices the second of two
  // equal flowers.
  const flowerEffectRevision = ref(0)
  const applauseEffectRevision = ref(0)
  // Lets the first applause through even when the clock starts at 0.
  let applaudedAtMs = -Infinity

  async function act(kind: 'flower' | 'applause', payload: LiveAct['payload']): Promise<boolean> {
    // Has to be set up before the command is sent; afterwards it would compare the new generation
    // with itself.
    const isCurrent = whileSame(getLifecycleGeneration)
    const { ok } = await send({ premiereId: getPremiereId(), kind, payload })
    // False here means that the room has moved on, even if the server took the act. Neither toast
    // nor effect follows.
    if (!isCurrent()) return false
    if (!ok) options.showToast(`${kind === 'flower' ? '献花' : '鼓掌'}失败，请稍后重试`)
    return ok
  }

  return {
    shareOpen,
    flowerEffectRevision,
    applauseEffectRevision,
    async flower(): Promise<boolean> {
      const isSent = await act('flower', { flowerType: 'fresh' })
      if (isSent) flowerEffectRevision.value += 1
      return isSent
    },
    async applause(): Promise<boolean> {
      const nowMs = options.now()
      if (nowMs - applaudedAtMs < APPLAUSE_MIN_INTERVAL_MS) return false
      // Noted before sending, so a second tap during a slow request is held back and a failed one
      // counts too. After a tap at 0, the next goes out at 2000.
      applaudedAtMs = nowMs
      const isSent = await act('applause', {})
      if (isSent) applauseEffectRevision.value += 1
      return isSent
    },
    openViewerShare(): void {
      const query = { premiereId: getPremiereId() }
      // If no link can be built the address becomes empty, and the panel stays closed.
      shareUrl.value = options.buildPublicShareUrl(PREMIERE_LIVE_SHARE_ROUTE, query) ?? ''
      shareOpen.value = shareUrl.value !== ''
    },
    closeShare: () => void (shareOpen.value = false),
  }
}

interface LiveInteractionRequest {
  action: LiveInteraction
  loadController(): Promise<
    Pick<PremiereLiveInteractionController, 'flower' | 'applause' | 'openViewerShare' | 'shareOpen'>
  >
  /** Whether the room still wants the result. */
  isCurrent(): boolean
  showLoadFailure(action: LiveInteraction): void
}

/** The controller is loaded with the first flower; by then the room may have moved on. */
export async function runPremiereLiveInteractionAction(request: LiveInteractionRequest): Promise<boolean> {
  const { action, isCurrent } = request
  // A failed load becomes null, so this function answers false instead of rejecting.
  const controller = await request.loadController().catch(() => null)
  if (!controller && isCurrent()) request.showLoadFailure(action)
  // Checked again for a controller that did load, so nothing is sent from a room that was left
  // meanwhile.
  if (!controller || !isCurrent()) return false
  if (action !== 'share') return controller[action]()
  controller.openViewerShare()
  // Sharing counts as done only if the panel opened, that is, if there was a link.
  return controller.shareOpen.value
}
