/*
 * Turns a drag along a track, or a key press, into a moment of the video and hands it to the
 * owner's callbacks. A drag runs from start through moves to end or cancel: start keeps the
 * pointer and the track's box, and follow converts positions into seconds. Each way out goes
 * through finish, which clears the drag and reports its last moment once. Keys call onStart and
 * onEnd back to back without any drag state.
 */
import { computed, onBeforeUnmount, shallowRef, watch, type Ref } from 'vue'

/** Smaller movements are not worth another picture. */
const LEAST_MOVE_SECONDS = 0.12
const KEY_STEP_SECONDS = 5

export interface SeekGestureOptions {
  track: Readonly<Ref<HTMLElement | null>>
  canSeek: () => boolean
  positionSeconds: () => number
  durationSeconds: () => number
  onStart: () => void
  onMove: (seconds: number) => void
  onEnd: (seconds: number) => void
}

/** Lets a finger, a mouse or a keyboard choose a moment of a video. The callbacks move the video. */
export function useSeekGesture(options: SeekGestureOptions) {
  const { canSeek, positionSeconds, durationSeconds } = options
  /** The chosen moment; null while nobody chooses. */
  const draggedSeconds = shallowRef<number | null>(null)
  let gesture: { readonly pointerId: number; readonly left: number; readonly width: number } | undefined
  // Lies a full second below the lowest position, so the first move of a drag is always reported.
  let reportedSeconds = -1

  const clamped = (seconds: number): number => Math.min(durationSeconds(), Math.max(0, seconds))

  function start(event: PointerEvent): void {
    const zone = event.currentTarget
    const box = options.track.value?.getBoundingClientRect()
    if (gesture || !canSeek() || event.button !== 0 || !box || !(zone instanceof HTMLElement)) return
    // Later events of this pointer then reach the zone even when the finger slides off it.
    zone.setPointerCapture(event.pointerId)
    gesture = { pointerId: event.pointerId, left: box.left, width: box.width }
    reportedSeconds = -1
    draggedSeconds.value = positionSeconds()
    options.onStart()
    // A track without width would mean dividing by zero, so the drag ends where playback stands.
    if (box.width > 0) follow(event)
    else finish()
  }

  function follow({ clientX, pointerId }: PointerEvent): boolean {
    if (gesture?.pointerId !== pointerId) return false
    // With left 20, width 200 and a duration of 120 s, clientX 70 gives 50 / 200 * 120 = 30 s.
    draggedSeconds.value = clamped(((clientX - gesture.left) / gesture.width) * durationSeconds())
    return true
  }

  function move(event: PointerEvent): void {
    const seconds = follow(event) ? draggedSeconds.value : null
    // Measured from the last reported moment, not the last event, so small steps of a slow drag
    // add up.
    if (seconds === null || Math.abs(seconds - reportedSeconds) < LEAST_MOVE_SECONDS) return
    reportedSeconds = seconds
    options.onMove(seconds)
  }

  function end(event: PointerEvent): void {
    if (follow(event)) finish()
  }

  /** The system takes the finger away. Another one on the line may leave as it likes. */
  function cancel({ pointerId }: PointerEvent): void {
    if (gesture?.pointerId === pointerId) finish()
  }

  function finish(): void {
    // Read before clearing; a second call finds null and reports nothing.
    const seconds = draggedSeconds.value
    gesture = undefined
    draggedSeconds.value = null
    if (seconds !== null) options.onEnd(seconds)
  }

  function press(event: KeyboardEvent): void {
    const seconds = targetOf(event.key)
    if (seconds === undefined || gesture || !canSeek()) return
    event.preventDefault()
    options.onStart()
    options.onEnd(clamped(seconds))
  }

  function targetOf(key: string): number | undefined {
    if (key === 'Home') return 0
    if (key === 'End') return durationSeconds()
    // May fall below zero: from 3 s it gives -2, which press clamps to 0.
    if (key === 'ArrowLeft' || key === 'ArrowDown') return positionSeconds() - KEY_STEP_SECONDS
    if (key === 'ArrowRight' || key === 'ArrowUp') return positionSeconds() + KEY_STEP_SECONDS
    return undefined
  }

  // An element that is gone hears no more of its finger.
  watch(options.track, (element) => element ?? finish())
  onBeforeUnmount(finish)

  return {
    isDragging: computed(() => draggedSeconds.value !== null),
    shownSeconds: computed(() => draggedSeconds.value ?? positionSeconds()),
    start,
    move,
    end,
    cancel,
    press,
  }
}
