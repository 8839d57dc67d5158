import { computed, shallowRef, watch } from 'vue'
import { showToast } from '@/platform/messages'
import { changeStoryOrders, readStoryOrders } from '../../../chat/writing/owner-notes'
import type { OneAtATime } from '../../story/one-at-a-time'
import { usePolling } from '../../story/use-polling'
import type { WritingScope } from '../writing-scope'
import { fetchGenerationBySource } from './generation-by-source'

const CHECK_PAUSE_MS = 3000
/** The server may know of an order a moment after it was given. */
const ENOUGH_LOOKS = 2

export const NOT_KNOWN = '还不知道故事有没有开始写，正在核对'
const NOT_BEGUN = '故事还没有开始写，可以再确认一次'
const HAS_FAILED = '本次生成已结束，请在故事对话中重新确认后再试'

export type OpenOrders = ReturnType<typeof createOpenOrders>

/**
 * Orders that nobody has heard back from. Each is written down before it leaves, and its story can't be ordered again before
 * the server has said what became of it.
 */
export function createOpenOrders(
  scope: WritingScope,
  { work, onBegun }: { work: OneAtATime; onBegun(storyId: string, taskId: string): void },
) {
  /** As the phone's notes, which can't be watched, and may be full. */
  const open = shallowRef<readonly string[]>([])
  let looksInVain = 0
  let isTold = false
  let hasFailed = false

  const isOpen = (storyId: string): boolean =>
    open.value.includes(storyId) || readStoryOrders(scope.ownerId()).includes(storyId)
  function change(storyId: string, isNoted: boolean): void {
    changeStoryOrders(scope.ownerId(), storyId, isNoted)
    const others = open.value.filter((one) => one !== storyId)
    open.value = isNoted ? [...others, storyId] : others
    looksInVain = 0
    isTold = false
  }

  async function look(): Promise<void> {
    const storyId = scope.storyId()
    const isCurrent = scope.capture(storyId)
    const found = await fetchGenerationBySource('story', storyId)
    if (!isCurrent() || !isOpen(storyId)) return
    hasFailed = found.kind === 'unknown'
    if (found.kind === 'running') {
      change(storyId, false)
      return onBegun(storyId, found.taskId)
    }
    if (found.kind !== 'unknown') looksInVain += 1
    if (looksInVain >= ENOUGH_LOOKS) {
      change(storyId, false)
      showToast({ text: found.kind === 'failed' ? HAS_FAILED : NOT_BEGUN, isFailure: true })
    } else if (!isTold) {
      isTold = true
      showToast({ text: NOT_KNOWN })
    }
  }

  const isUnheard = (storyId: string): boolean => !work.isBusy.value && isOpen(storyId)
  const isDue = computed(() => scope.isFollowing() && isUnheard(scope.storyId()))
  usePolling({ pauseMs: CHECK_PAUSE_MS, isNeeded: () => isDue.value, read: look, hasFailed: () => hasFailed })
  watch(isDue, (isNow) => void (isNow && look()), { immediate: true })

  return {
    /** True as long as nobody knows whether this story is being written. */
    isUnheard,
    /** Call it before an order leaves. */
    note: (storyId: string): void => change(storyId, true),
    /** The server has answered, and somebody was there to hear it. */
    settle: (storyId: string): void => change(storyId, false),
  }
}
