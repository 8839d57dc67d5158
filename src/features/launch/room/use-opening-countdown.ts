/*
 * Shows how long it is until the premiere starts, and tells how far into the clapper somebody is
 * who saw the last seconds. While the theater is shown, a tick every 100 ms compares the start
 * with the server's clock and notes the premiere once three seconds or less are left. That note
 * outlives the theater scene, because the clapper is due only when the opening ceremony is live.
 */
import { computed, onScopeDispose, ref, shallowRef, watch } from 'vue'
import { serverNowMs } from '@/platform/clock'
import type { PremiereLiveController } from '../live/live-controller-types'

const TICK_MS = 100
const LAST_SECONDS_MS = 3000
const CLAPPER_MS = 720
const MINUTE_MS = 60_000

export function openingCountdownText(leftMs: number): string {
  if (Number.isNaN(leftMs)) return '开场时间待确认'
  if (leftMs <= 0) return '首映礼已到开场时间'
  // Rounding up keeps the seconds from showing zero early: 58,001 ms gives 00:59. From 59,001 ms
  // on, the text says one minute instead.
  if (leftMs <= 59_000) return `距开场 00:${String(Math.ceil(leftMs / 1000)).padStart(2, '0')}`
  const minutes = Math.ceil(leftMs / MINUTE_MS)
  // Hours are rounded up too: 61 minutes read as 2 hours.
  return minutes < 60 ? `距开场 ${minutes} 分钟` : `距开场 ${Math.ceil(minutes / 60)} 小时`
}

/** Counts down in the theater. Who has seen its last seconds hears the clapper. */
export function useOpeningCountdown(controller: PremiereLiveController, isShown: () => boolean) {
  const { state, scene } = controller
  const leftMs = ref(Number.NaN)
  const text = computed(() => openingCountdownText(leftMs.value))
  /** The premiere whose last seconds were seen. */
  const witnessed = shallowRef('')
  let timer: ReturnType<typeof setInterval> | undefined

  function tick(): void {
    const { effectiveStartAt, stagePresentation, premiereId } = state.value
    // Without a start the result is NaN, which selects the unconfirmed text and fails both
    // comparisons below, so nothing is witnessed.
    leftMs.value = Date.parse(effectiveStartAt ?? '') - serverNowMs()
    if (stagePresentation && leftMs.value > 0 && leftMs.value <= LAST_SECONDS_MS) witnessed.value = premiereId
  }

  const clapperOffsetMs = computed(() => {
    const { currentItem, premiereId, serverState } = state.value
    if (witnessed.value !== premiereId || serverState !== 'live' || currentItem?.type !== 'opening_ceremony')
      return null
    // The clock isn't reactive: the offset is taken when the state or the witnessed premiere
    // changes, and doesn't run on by itself.
    const passedMs = serverNowMs() - Date.parse(currentItem.itemStartAt)
    return passedMs >= 0 && passedMs < CLAPPER_MS ? passedMs : null
  })

  watch(
    () => isShown() && scene.value === 'theater',
    (isCounting) => {
      clearInterval(timer)
      // Only hiding forgets. When the scene moves on, the counting stops but the note stays for
      // the clapper.
      if (!isShown()) witnessed.value = ''
      if (!isCounting) return
      tick()
      timer = setInterval(tick, TICK_MS)
    },
    { immediate: true },
  )
  onScopeDispose(() => clearInterval(timer))

  return { text, clapperOffsetMs, forget: () => void (witnessed.value = '') }
}
