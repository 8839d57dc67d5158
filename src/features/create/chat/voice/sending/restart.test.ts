/*
 * Kills the app at different points of a sending, opens it again on the same phone, and checks
 * that the message ends up in the chat exactly once, with no toast and no entry left in the
 * outbox.
 */
import { afterEach, expect, it, vi } from 'vitest'
import { eventually, openVoicePhone, recordTone } from '../../../../../../tests/support/voice-phone'
import { restartVoicePage } from '../../../../../../tests/support/voice-page'
import type { VoiceSendContext } from './voice-send-types'

afterEach(() => {
  vi.restoreAllMocks()
  vi.resetModules()
})

/**
 * Never settles, which stands for a step that was still running when the app died.
 */
const forever = (): Promise<never> => new Promise(() => undefined)

it.each<[string, { hangs?: Partial<VoiceSendContext>; fault?: object; laterMs?: number }]>([
  ['was recorded', { hangs: { persistRecording: forever } }],
  ['was kept', { fault: { path: '/api/v1/creation/chats/*', does: 'hang' } }],
  ['was on its way', { fault: { path: '/api/v1/creation/voice-stream-commands', does: 'hang' }, laterMs: 130_000 }],
  ['had arrived unheard of', { fault: { path: '/api/v1/creation/voice-stream-commands', does: 'drop-answer' } }],
  ['had been answered', {}],
])(
  'has a message once in the chat when the app was killed after it %s',
  async (_name, { hangs, fault, laterMs = 0 }) => {
    const phone = await openVoicePhone()
    phone.files.set('/tmp/take.wav', recordTone(5))
    const first = await restartVoicePage(phone)
    if (fault) await phone.call('POST', '/dev/faults', fault)
    const spoken = first.speak(hangs)
    // Hanging cases never finish speaking, so 100 ms is the most that is waited before the kill.
    await Promise.race([spoken, new Promise((resolve) => setTimeout(resolve, 100))])
    await phone.call('DELETE', '/dev/faults')
    first.kill()

    // The real clock is bound before the spy takes its place; calling Date.now inside the mock
    // would call the mock itself.
    const readNow = Date.now.bind(Date)
    vi.spyOn(Date, 'now').mockImplementation(() => readNow() + laterMs)
    const second = await restartVoicePage(phone)
    await second.arrive()
    // Each round looks again and taps retry if the bubble offers it, until the entry is gone.
    await eventually(async () => {
      await second.lookAgain()
      if (second.page.turns[0]?.bubble.canRetry) await second.tapRetry()
      expect(second.entry()).toBeUndefined()
    })
    expect(await second.spokenMessages()).toHaveLength(1)
    expect(second.page.toasts).toEqual([])
  },
)
