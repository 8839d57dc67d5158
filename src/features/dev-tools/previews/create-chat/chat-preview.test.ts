/*
 * Runs the chat preview under fake timers and compares its conversation as lines of text. The
 * query decides how many turns it plays by itself, whether an answer stays pending and whether a
 * recording is posed. Each preview lives in an effect scope of its own, and the cleanup stops
 * these before it empties the storage and brings back the real timers.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { effectScope, shallowRef, type EffectScope } from 'vue'
import { look } from '@/features/create/chat/conversation/test-phone'
import { CHAT_PREVIEW_LINES } from './fixture-delivery'
import { countPreviewTurns } from './preview-turns'
import { useChatPreview } from './use-chat-preview'

const [GREETING, QUESTION, REMARK] = CHAT_PREVIEW_LINES
const scopes: EffectScope[] = []

function open(query: Record<string, string> = {}) {
  const scope = effectScope()
  scopes.push(scope)
  const preview = scope.run(() => useChatPreview(query))
  if (!preview) throw new Error('closed')
  return { ...preview, rows: () => look({ messages: shallowRef(preview.view.conversation.messages) }) }
}

beforeEach(() => void vi.useFakeTimers())
afterEach(() => {
  for (const scope of scopes.splice(0)) scope.stop()
  localStorage.clear()
  vi.useRealTimers()
})

it('talks three turns by itself, and greets again when somebody goes on', async () => {
  const { isReady, operations, rows } = open({ turn: '3' })
  // One second is not enough for three turns, so the preview must not call itself ready yet.
  await vi.advanceTimersByTimeAsync(1000)
  expect(isReady.value).toBe(false)
  await vi.advanceTimersByTimeAsync(4000)
  expect(isReady.value).toBe(true)
  // The spaces are trimmed before the line is shown, and the reply starts over with the greeting.
  operations.send('  外婆  ', 0)
  await vi.advanceTimersByTimeAsync(2000)
  expect(rows()).toEqual([
    '我：预览第 1 轮',
    `记者：${GREETING}`,
    '我：预览第 2 轮',
    `记者：${QUESTION}`,
    '我：预览第 3 轮',
    `记者：${REMARK}`,
    '我：外婆',
    `记者：${GREETING}`,
  ])
})

it('goes silent when it is left in the middle of a turn, and begins anew the next time', async () => {
  const left = open({ turn: '3' })
  await vi.advanceTimersByTimeAsync(500)
  left.end()
  // The rows are taken after end(), so any reply that still arrived in the ten seconds would show
  // as a difference.
  const before = left.rows()
  await vi.advanceTimersByTimeAsync(10_000)
  expect(left.rows()).toEqual(before)
  const next = open()
  await vi.advanceTimersByTimeAsync(2000)
  expect(next.rows()).toEqual(['我：预览第 1 轮', `记者：${GREETING}`])
  expect(Object.keys(localStorage).filter((key) => key.includes('preview-user:entry'))).toEqual([])
})

it('keeps thinking for as long as the address asks for it', async () => {
  const { view, operations, rows } = open({ recovery: 'failed' })
  await vi.advanceTimersByTimeAsync(2000)
  expect(rows().at(-1)).toBe('记者：…')
  operations.send('外婆', 0)
  await vi.advanceTimersByTimeAsync(2000)
  // The new line is answered with the question, and an answer that is still pending comes last
  // again.
  expect(rows().slice(-2)).toEqual([`记者：${QUESTION}`, '记者：…'])
  expect(view.recording?.inputMode).toBe('text')
})

it.each(['voiceEnd', 'voiceCancel', 'toggleInputMode'] as const)('ends the posed recording with %s', (how) => {
  const { view, operations } = open({ panel: 'recording' })
  expect(view.recording).toMatchObject({ isRecording: true, elapsedSeconds: 33 })
  operations.recording?.[how]()
  expect(view.recording).toMatchObject({ isRecording: false, elapsedSeconds: 0 })
})

// The wish is cut to a whole number and kept between 1 and 3: "2.9" gives 2, "7" gives 3, and a
// missing or unreadable one gives 1.
it.each([
  [undefined, 1],
  ['0', 1],
  ['x', 1],
  ['2.9', 2],
  ['7', 3],
])('takes "%s" for %i turns', (wish, turns) => {
  expect(countPreviewTurns(wish)).toBe(turns)
})
