/*
 * Plays taps, long presses and scrolling on a voice bubble and checks which operations it calls.
 * show mounts the bubble with spies and returns press, which sends a whole touch from touchstart
 * to click, with fake timers standing for the time the finger stays down.
 */
import { mount } from '@vue/test-utils'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import CreateChatVoiceBubble from './CreateChatVoiceBubble.vue'

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

function show(transcript = '外婆在巷口等我。') {
  const operations = {
    toggleVoicePlay: vi.fn(),
    toggleVoiceTranscript: vi.fn(),
    retryVoice: vi.fn(),
    recoverVoice: vi.fn(),
    discardVoice: vi.fn(),
  }
  const bubble = { voiceMessageId: 'v1', durationMs: 65_000, state: 'ready', transcript } as const
  const view = mount(CreateChatVoiceBubble, {
    props: { bubble, isInteractive: true, isReadOnly: false, isFeedbackMoved: false, operations },
  })
  const body = view.get('button')
  const at = (clientY: number) => ({ touches: [{ clientX: 0, clientY }] })
  return {
    operations,
    // Looked up anew with each call, since the menu comes and goes.
    menu: () => view.find('[role="dialog"] button'),
    async press(afterMs: number, moveTo = 0): Promise<void> {
      await body.trigger('touchstart', at(0))
      await body.trigger('touchmove', at(moveTo))
      await vi.advanceTimersByTimeAsync(afterMs)
      await body.trigger('touchend', { touches: [] })
      // The click follows long presses and scrolling too, so the bubble itself has to ignore it
      // then.
      await body.trigger('click')
    },
  }
}

it('plays with a tap, and opens its words after a long press', async () => {
  const { press, menu, operations } = show()
  await press(100)
  expect(operations.toggleVoicePlay).toHaveBeenCalledExactlyOnceWith('v1')
  // After 520 ms a finger that has moved by 8 px still opens the menu; with 9 px, in the next
  // test, it counts as scrolling.
  await press(520, 8)
  await menu().trigger('click')
  expect(operations.toggleVoiceTranscript).toHaveBeenCalledExactlyOnceWith('v1')
  // Still the one call from the tap: the click after the long press has played nothing.
  expect(operations.toggleVoicePlay).toHaveBeenCalledOnce()
  expect(menu().exists()).toBe(false)
})

it('does nothing for a finger that scrolls, and has no menu without words', async () => {
  const { press, menu, operations } = show()
  await press(600, 9)
  expect([menu().exists(), operations.toggleVoicePlay.mock.calls.length]).toEqual([false, 0])
  const silent = show('')
  await silent.press(600)
  expect(silent.menu().exists()).toBe(false)
})
