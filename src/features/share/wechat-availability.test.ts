/*
 * Checks with fake timers that an unanswered probe gives up at its limit, and that a definite
 * answer ends the asking.
 */
import { afterEach, expect, it, vi } from 'vitest'
import { createWechatAvailability } from './wechat-availability'

afterEach(() => {
  vi.useRealTimers()
  delete window.tavloShell
})

it('asks the phone until it says whether WeChat is there, and then never again', async () => {
  vi.useFakeTimers()
  // This promise never settles, so only the time limit can end the first probes.
  const providers = vi.fn(() => new Promise<string[]>(() => undefined))
  const system = { read: () => ({ family: 'app' }) }
  window.tavloShell = { ready: Promise.resolve(), modules: { system, share: { providers } } }
  const { isAvailable, probe } = createWechatAvailability()
  // The second call joins the question already running, hence one provider call below.
  const probes = Promise.all([probe(), probe()])
  await vi.advanceTimersByTimeAsync(1000)
  await probes
  expect([providers.mock.calls.length, isAvailable.value]).toEqual([1, false])

  providers.mockResolvedValue(['weixin'])
  await probe()
  await probe()
  expect([providers.mock.calls.length, isAvailable.value]).toEqual([2, true])
})
