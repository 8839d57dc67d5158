/*
 * Finds out whether the app's share providers include WeChat and keeps the answer in a read-only
 * ref. A probe races the check against a time limit. A definite answer is remembered, while
 * 'unknown' leaves the next probe free to ask again.
 */
import { readonly, ref } from 'vue'
import { createShareRuntime } from '@/platform/share'

const PROBE_LIMIT_MS = 1000

export async function checkWechatShareAvailability(): Promise<'available' | 'unavailable' | 'unknown'> {
  const runtime = createShareRuntime()
  if (runtime.platform !== 'app') return 'unavailable'
  try {
    return (await runtime.getShareProviders()).includes('weixin') ? 'available' : 'unavailable'
  } catch {
    return 'unknown'
  }
}

export function createWechatAvailability(check = checkWechatShareAvailability) {
  const isAvailable = ref(false)
  let isKnown = false
  let running: Promise<void> | undefined

  async function ask(): Promise<void> {
    let timer: ReturnType<typeof setTimeout> | undefined
    const limit = new Promise<'unknown'>((resolve) => (timer = setTimeout(() => resolve('unknown'), PROBE_LIMIT_MS)))
    // The limit doesn't stop check(). An answer that comes after it is dropped, and isAvailable
    // stays as it was.
    const answer = await Promise.race([check(), limit])
    clearTimeout(timer)
    if (answer === 'unknown') return
    isKnown = true
    isAvailable.value = answer === 'available'
  }

  function probe(): Promise<void> {
    if (isKnown) return Promise.resolve()
    // Callers that come meanwhile share this promise. It is cleared on failure too, so a rejected
    // check can't block later probes.
    running ??= ask().finally(() => (running = undefined))
    return running
  }

  return { isAvailable: readonly(isAvailable), probe }
}

const wechat = createWechatAvailability()

/** Whether share sheets offer WeChat. */
export const wechatShareAvailable = wechat.isAvailable

/** Asks until there is a definite answer, and then never again. A slow phone is asked anew the next time. */
export const probeWechatShareAvailability = wechat.probe
