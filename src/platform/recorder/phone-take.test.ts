/*
 * Drives recordings against a fake recorder that, like the real one, keeps a single listener for
 * each kind of report. The tests call those listeners by hand and read the order of the calls,
 * which shows when a new recording is held back by the one before it.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import type { RecorderManagerModule } from '../shell'
import { startPhoneTake } from './phone-take'

/** HarmonyOS: one recorder, which tells only who has asked last. */
const phone = {
  report: (_report: { tempFilePath?: string; duration?: number }): void => undefined,
  fail: (_error: unknown): void => undefined,
  refuses: false,
  calls: [] as string[],
}

beforeEach(() => {
  vi.useFakeTimers()
  Object.assign(phone, { refuses: false, calls: [] })
  // Waiting takes are kept per recorder object, so a new one for each test has no earlier take to
  // wait for.
  const recorderManager: RecorderManagerModule = {
    onStop: (listener) => void (phone.report = listener),
    onError: (listener) => void (phone.fail = listener),
    start() {
      phone.calls.push('start')
      // Fails before start has returned, which is how a refusal rejects the opening itself.
      if (phone.refuses) phone.fail(new Error('taken'))
    },
    stop: () => void phone.calls.push('stop'),
  }
  const nativeFiles = { remove: async (path: string) => void phone.calls.push(`remove ${path}`) }
  vi.stubGlobal('tavloShell', { modules: { recorderManager, nativeFiles } })
})
afterEach(() => void vi.useRealTimers())

const settings = { format: 'm4a', sampleRate: 16_000, duration: 30_000 }

it('never takes the end of a recording that was given up for the end of the next one', async () => {
  const first = await startPhoneTake(settings)
  first.cancel()
  const opening = startPhoneTake(settings)
  // Still within the 8000 ms allowed for a report, so the second start must be absent.
  await vi.advanceTimersByTimeAsync(1000)
  expect(phone.calls).toEqual(['start', 'stop'])
  phone.report({ tempFilePath: '_doc/first.m4a', duration: 900 })
  const second = await opening
  phone.report({ tempFilePath: '_doc/second.m4a', duration: 5000 })
  expect(await second.file).toEqual({ tempFilePath: '_doc/second.m4a', duration: 5000 })
  expect(phone.calls).toEqual(['start', 'stop', 'remove _doc/first.m4a', 'start'])
})

it.each(['stopped', 'full'])(
  'gives up a %s recording that the phone says nothing of, and records again',
  async (end) => {
    const first = await startPhoneTake(settings)
    const outcome = first.file.catch((error: Error) => error.message)
    // Stopping allows 8000 ms from now. A full recording was allowed 30,000 + 8000 ms from its
    // start, so once its 30,000 have passed, the same 8000 remain.
    if (end === 'stopped') first.stop()
    else vi.advanceTimersByTime(settings.duration)
    const second = startPhoneTake(settings)
    await vi.advanceTimersByTimeAsync(8000)
    expect([await outcome, await second]).toEqual(['recorder_silent', expect.anything()])
  },
)

it('says so when the phone refuses, and when it ends a recording', async () => {
  phone.refuses = true
  await expect(startPhoneTake(settings)).rejects.toThrow('taken')
  phone.refuses = false
  const take = await startPhoneTake(settings)
  // The take is already open, so this failure reaches its file and not the opening.
  phone.fail(new Error('a call'))
  await expect(take.file).rejects.toThrow('a call')
})
