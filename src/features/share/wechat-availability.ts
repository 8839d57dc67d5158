import { readonly, ref } from 'vue'
import { createShareRuntime } from '@/platform/share'

const PROBE_LIMIT_MS = 1000

const isAvailable = ref(false)
let isKnown = false
let probe: Promise<void> | undefined

/** Whether share sheets offer WeChat. */
export const wechatShareAvailable = readonly(isAvailable)

export async function checkWechatShareAvailability(): Promise<'available' | 'unavailable' | 'unknown'> {
  const runtime = createShareRuntime()
  if (runtime.platform !== 'app') return 'unavailable'
  try {
    return (await runtime.getShareProviders()).includes('weixin') ? 'available' : 'unavailable'
  } catch {
    return 'unknown'
  }
}

/** Asks until there is a definite answer, and then never again. A slow phone is asked anew the next time. */
export function probeWechatShareAvailability(): Promise<void> {
  if (isKnown) return Promise.resolve()
  probe ??= run().finally(() => (probe = undefined))
  return probe
}

async function run(): Promise<void> {
  let timer: ReturnType<typeof setTimeout> | undefined
  const limit = new Promise<'unknown'>((resolve) => (timer = setTimeout(() => resolve('unknown'), PROBE_LIMIT_MS)))
  const answer = await Promise.race([checkWechatShareAvailability(), limit])
  clearTimeout(timer)
  if (answer === 'unknown') return
  isKnown = true
  isAvailable.value = answer === 'available'
}
