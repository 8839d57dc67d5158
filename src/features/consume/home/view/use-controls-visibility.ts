import { onScopeDispose, shallowRef, watch } from 'vue'
import { monotonicNowMs } from '@/platform/clock'

const HIDE_AFTER_MS = 5000
const DOUBLE_TAP_MS = 280

export interface ControlsVisibilityInputs {
  /** The controls exist, as in landscape. */
  active: () => boolean
  /** The viewer doesn't want the video to play. */
  paused: () => boolean
  /** Something keeps the controls as they are: a drawer, a seek gesture, loading, a message. */
  held: () => boolean
  /** What is being watched. */
  presentationKey: () => string
  togglePlayback: () => void
}

/** Controls that come and go with a tap, and leave by themselves. Two quick taps pause the video, or play it. */
export function useControlsVisibility({
  active,
  paused,
  held,
  presentationKey,
  togglePlayback,
}: ControlsVisibilityInputs) {
  const visible = shallowRef(true)
  let hideTimer: ReturnType<typeof setTimeout> | undefined
  let tapTimer: ReturnType<typeof setTimeout> | undefined
  let lockedUntilMs = 0

  function armHiding(): void {
    clearTimeout(hideTimer)
    if (active() && !held() && visible.value) hideTimer = setTimeout(() => (visible.value = false), HIDE_AFTER_MS)
  }

  /** Tells whether a first tap was waiting for a second one. */
  function forgetTap(): boolean {
    const wasWaiting = tapTimer !== undefined
    clearTimeout(tapTimer)
    tapTimer = undefined
    return wasWaiting
  }

  watch(
    [active, presentationKey],
    () => {
      forgetTap()
      lockedUntilMs = 0
      visible.value = !active() || paused() || held()
      armHiding()
    },
    { immediate: true },
  )

  watch(held, (isHeld) => {
    if (isHeld) forgetTap()
    else if (active()) visible.value = true
    armHiding()
  })

  onScopeDispose(() => {
    clearTimeout(hideTimer)
    forgetTap()
  })

  function toggleVisibility(): void {
    if (!active()) return
    forgetTap()
    visible.value = !visible.value
    armHiding()
  }

  return {
    visible,
    toggleVisibility,
    tapSurface(): void {
      if (!active() || monotonicNowMs() < lockedUntilMs) return
      armHiding()
      if (forgetTap()) togglePlayback()
      else tapTimer = setTimeout(toggleVisibility, DOUBLE_TAP_MS)
    },
    /** The viewer is busy with the controls. */
    keepVisibleForInteraction: armHiding,
    /** The same touch must not also count as a tap on the video. */
    playFromControl(): void {
      forgetTap()
      lockedUntilMs = monotonicNowMs() + DOUBLE_TAP_MS
      armHiding()
      togglePlayback()
    },
  }
}
