/*
 * Sends a viewer's acts to the premiere and reports how they went. "Moved" is sent directly, as a
 * command, while the other actions go through a controller whose code is loaded at the first use.
 * That controller is made once and kept in a shallow ref, so the computed values give their
 * defaults until it exists and follow it afterwards. Answers count only for the visit in which the
 * act began.
 */
import { computed, ref, shallowRef } from 'vue'
import { buildPublicShareUrl } from '@/lib/share-url'
import { monotonicNowMs } from '@/platform/clock'
import { fetchCode } from '@/platform/late-code'
import { sendPremiereLiveCommand } from '../../live/live-commands'
import type { LiveInteraction, PremiereLiveInteractionController } from '../../live/live-interaction'
import { captureVisit, tellVisitor, type RoomCore } from './room-core'

const loadInteraction = () => import('../../live/live-interaction')

/** What a viewer does beside watching: flowers, applause, "moved", and sharing. */
export function useAudienceActs(core: RoomCore) {
  const { controller, visit, isInteractive } = core
  const isMovedPending = ref(false)
  const isMovedConfirmed = ref(false)
  const shareUrl = ref('')
  const acts = shallowRef<PremiereLiveInteractionController>()

  async function sendMoved(): Promise<void> {
    const { screening } = controller.state.value
    if (!screening) return tellVisitor(core, '功能升级中')
    // A second tap stops here while the first is on its way, as the flag is set before anything is
    // awaited.
    if (isMovedPending.value || isMovedConfirmed.value || screening.hasMoved) return
    const isCurrent = captureVisit(core)
    isMovedPending.value = true
    const { premiereId } = controller
    // Everybody is moved once, so the id is always the same.
    const moved = { premiereId, kind: 'moved', clientEventId: 'premiere-moved:v1', payload: {} } as const
    const { ok } = await sendPremiereLiveCommand(moved)
    // The room was left meanwhile. The flag may by now belong to a new visit, so a late answer
    // neither touches it nor shows a word.
    if (!isCurrent()) return
    isMovedPending.value = false
    isMovedConfirmed.value = ok
    tellVisitor(core, ok ? '已被这个故事打动' : '感动发送失败，请稍后重试')
    if (ok) await controller.refreshPresentation()
  }

  async function loadController(): Promise<PremiereLiveInteractionController> {
    const { createPremiereLiveInteractionController } = await fetchCode(loadInteraction)
    // Assigned only if still empty: two actions that waited for the code at the same time end up
    // with the same controller.
    return (acts.value ??= createPremiereLiveInteractionController({
      getPremiereId: () => controller.premiereId,
      shareUrl,
      submitPremiereLiveCommand: sendPremiereLiveCommand,
      showToast: (text) => tellVisitor(core, text),
      now: monotonicNowMs,
      getLifecycleGeneration: () => visit.value,
      buildPublicShareUrl,
    }))
  }

  const showLoadFailure = (action: LiveInteraction): void =>
    tellVisitor(core, action === 'share' ? '分享功能加载失败，请稍后重试' : '互动功能加载失败，请稍后重试')

  async function run(action: LiveInteraction): Promise<void> {
    const isSameVisit = captureVisit(core)
    // Stricter than the visit alone: the action also lapses when the room stops being interactive.
    const isCurrent = () => isSameVisit() && isInteractive.value
    try {
      const { runPremiereLiveInteractionAction } = await fetchCode(loadInteraction)
      await runPremiereLiveInteractionAction({ action, loadController, isCurrent, showLoadFailure })
    } catch {
      // A failure after that is kept quiet.
      if (isCurrent()) showLoadFailure(action)
    }
  }

  return {
    isMovedPending,
    isMovedConfirmed,
    sendMoved,
    run,
    shareUrl,
    isShareOpen: computed(() => acts.value?.shareOpen.value ?? false),
    closeShare: () => acts.value?.closeShare(),
    flowerEffectRevision: computed(() => acts.value?.flowerEffectRevision.value ?? 0),
    // Leaves isMovedConfirmed alone, so the same person can't send it again after an absence. Only
    // reset() clears it.
    hide(): void {
      isMovedPending.value = false
      acts.value?.closeShare()
    },
    /** For another person. */
    reset(): void {
      isMovedPending.value = isMovedConfirmed.value = false
      acts.value?.closeShare()
      shareUrl.value = ''
    },
  }
}
