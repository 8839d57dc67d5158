/*
 * Runs the window that shows a story being written: where it is, whether it is flying, and whether
 * it shows progress or success. The page opens it with `show`; after that a watcher on the
 * passed-in state, or a timer, moves it on. All ways out except `hide` go through `leave`, which
 * changes the place and says in a toast what happened. Delayed steps share one timer, so a new
 * step cancels the one before it, while the flight has its own and can end after the window has
 * left.
 */
import { computed, onScopeDispose, shallowRef, watch } from 'vue'
import { hideNotice, showToast } from '@/platform/messages'
import type { GenerationState } from '../../../stories/generation/generation-notice-texts'

const FLIGHT_MS = 600
const SUCCESS_MS = 600
const OPEN_MS = 6000

const PUT_AWAY = '已收进右上角，故事将在后台继续生成'
const UNKNOWN = '生成结果尚未确认，正在按原任务回查'
const FAILED = '故事处理失败'
const DONE = '故事已生成，已收进我的故事'

/** Hidden, open, or put away into the folder, where the writing goes on. */
type Place = 'hidden' | 'open' | 'away'

/** The window that shows a story being written. It goes away by itself, and says at last how it ended. */
export function createGenerationFloat(state: () => GenerationState, restLabel: () => string) {
  const place = shallowRef<Place>('hidden')
  const phase = shallowRef<'progress' | 'success'>('progress')
  const isFlying = shallowRef(false)
  let closesItself = true
  let timer: ReturnType<typeof setTimeout> | undefined
  let flight: ReturnType<typeof setTimeout> | undefined

  function later(run: () => void, delayMs: number): void {
    clearTimeout(timer)
    timer = setTimeout(run, delayMs)
  }
  function fly(isOn: boolean): void {
    clearTimeout(flight)
    isFlying.value = isOn
    if (isOn) flight = setTimeout(() => (isFlying.value = false), FLIGHT_MS)
  }
  function leave(next: Place, text: string, { flies = false } = {}): void {
    clearTimeout(timer)
    place.value = next
    fly(flies)
    showToast({ text })
  }

  function close(): void {
    if (state() === 'unknown') leave('away', UNKNOWN)
    else if (state() === 'failed') leave('hidden', `${restLabel() || FAILED}，请查看下方提示`)
    else if (state() === 'done') complete()
    else leave('away', PUT_AWAY, { flies: true })
  }
  // The place is read before `leave` changes it, so a story that ends while the window is put away
  // is announced without a flight.
  const complete = (): void => leave('hidden', DONE, { flies: place.value === 'open' })

  function succeed(): void {
    phase.value = 'success'
    later(complete, SUCCESS_MS)
  }

  function show({ staysOpen = false } = {}): void {
    closesItself = !staysOpen
    clearTimeout(timer)
    // What it costs was said on the way here, and would lie on the window.
    hideNotice()
    phase.value = 'progress'
    place.value = 'open'
    // A story that is already done shows success for 600 ms and then leaves; a failed one leaves
    // at once. The state is read again when the 6000 ms are over, so a window whose story is
    // unknown by then isn't put away as if it were running.
    if (state() === 'done') succeed()
    else if (state() === 'failed') close()
    else if (closesItself) later(() => state() === 'running' && close(), OPEN_MS)
  }

  // Goes without a toast, and stops both timers, so that nothing fires after the page is gone.
  function hide(): void {
    clearTimeout(timer)
    fly(false)
    place.value = 'hidden'
    phase.value = 'progress'
  }

  // A hidden window stays silent whatever happens. One that was opened while the state was unknown
  // starts its time afresh once the story turns out to be running.
  watch(state, (now, before) => {
    if (place.value === 'hidden') return
    if (now === 'unknown' || now === 'failed') close()
    else if (now === 'running' && before === 'unknown' && place.value === 'open') show({ staysOpen: !closesItself })
    else if (now === 'done' && place.value === 'open') succeed()
    else if (now === 'done') complete()
  })
  onScopeDispose(hide)

  return {
    isHidden: computed(() => place.value === 'hidden'),
    isOpen: computed(() => place.value === 'open'),
    isFlying: computed(() => isFlying.value),
    phase: computed(() => phase.value),
    show,
    close,
    hide,
  }
}
