import { computed, shallowRef, watch } from 'vue'
import { monotonicNowMs } from '@/platform/clock'

const DRAG_BEGINS_PX = 5
const PX_PER_ENTRY = 100
const TAP_GUARD_MS = 300

const modulo = (value: number, length: number): number => ((value % length) + length) % length

/** How far an entry is from the pointer, on the shorter way round: from -2.5 to 2.5 on a wheel of five. */
const wheelOffset = (index: number, position: number, length: number): number =>
  modulo(index - position + length / 2, length) - length / 2

interface WheelParts {
  length: number
  /** The entry that is chosen. */
  chosen(): number
  isLocked(): boolean
  /** Something moves that wasn't tapped on. */
  moved(): void
  settled(index: number): void
}

interface Grip {
  pointerId: number
  y: number
  position: number
}

/** A wheel without an end, which is turned by a finger, a mouse or keys. */
export function useLanguageWheel({ length, chosen, isLocked, moved, settled }: WheelParts) {
  /** A whole number once it rests. */
  const position = shallowRef(chosen())
  const isDragging = shallowRef(false)
  /** These came round the back with the last turn, and must not be seen flying over the front. */
  const wrapped = shallowRef<readonly number[]>([])
  let grip: Grip | undefined
  let ignoresTapsUntil = 0

  const offsets = computed(() => Array.from({ length }, (_, index) => wheelOffset(index, position.value, length)))
  watch(offsets, (next, previous) => {
    wrapped.value = [...next.keys()].filter(
      (index) => Math.abs((next[index] ?? 0) - (previous[index] ?? 0)) > length / 2,
    )
  })
  watch(chosen, (index) => {
    if (!isDragging.value) position.value = index
  })

  function settle(at: number): void {
    moved()
    const index = modulo(Math.floor(at + 0.5), length)
    settled(index)
    position.value = index
  }

  return {
    position,
    isDragging,
    wrapped,
    offsets,
    /** The entry under the pointer. */
    selected: computed(() => modulo(Math.floor(position.value + 0.5), length)),

    grasp(event: PointerEvent): void {
      if (grip || isLocked() || event.button > 0) return
      grip = { pointerId: event.pointerId, y: event.clientY, position: position.value }
    },

    drag(event: PointerEvent): void {
      if (grip?.pointerId !== event.pointerId) return
      const distance = event.clientY - grip.y
      if (!isDragging.value) {
        if (Math.abs(distance) <= DRAG_BEGINS_PX) return
        moved()
        isDragging.value = true
        // Only now: a tap must reach the entry under it.
        if (event.currentTarget instanceof HTMLElement) event.currentTarget.setPointerCapture(event.pointerId)
      }
      position.value = grip.position - distance / PX_PER_ENTRY
    },

    release(event: PointerEvent): void {
      if (grip?.pointerId !== event.pointerId) return
      grip = undefined
      if (!isDragging.value) return
      isDragging.value = false
      ignoresTapsUntil = monotonicNowMs() + TAP_GUARD_MS
      // The language may have been settled while the wheel was in somebody's hand.
      if (isLocked()) position.value = chosen()
      else settle(position.value)
    },

    step(by: -1 | 1): void {
      if (!isLocked()) settle(chosen() + by)
    },

    /** False when the tap belongs to a turn that has just ended. */
    tap(index: number): boolean {
      if (isLocked() || monotonicNowMs() < ignoresTapsUntil) return false
      position.value = index
      return true
    },
  }
}
