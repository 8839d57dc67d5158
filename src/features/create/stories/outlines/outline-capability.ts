/*
 * Asks the server whether outlines can be generated and reduces its answer to ready or blocked,
 * along with the provider. A failed request gives the blocked form too, so callers needn't catch.
 */
import { getConsumerApiClient } from '@/api/consumer-auth'
import { isObjectRecord } from '@/lib/object-record'
import type { OutlineProvider } from './outline-generation'

export interface OutlineCapability {
  capability: 'ready' | 'blockedByEnvironment'
  provider: OutlineProvider
}

const describe = (id: string, live: boolean): OutlineCapability => ({
  capability: live ? 'ready' : 'blockedByEnvironment',
  provider: { id, live },
})

/** Whether outlines can be generated at all. A service that doesn't answer counts as one that can't. */
export async function checkOutlineGenerateCapability(visualSeed = false): Promise<OutlineCapability> {
  if (visualSeed) return describe('outline-gen-demo', true)
  try {
    const { data } = await getConsumerApiClient().request('/api/v1/capabilities/outline-generate')
    const { live, ready, providerId } = isObjectRecord(data) ? data : {}
    // Either flag is enough, but only a real `true` counts: 'true' or 1 leaves it blocked.
    return describe(typeof providerId === 'string' ? providerId : 'outline-gen', live === true || ready === true)
  } catch {
    return describe('outline-gen', false)
  }
}
