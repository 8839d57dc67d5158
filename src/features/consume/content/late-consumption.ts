import { fetchCode } from '@/platform/late-code'
import { contentFailureOf, type ContentResult } from './content-failure'
import type { ReleaseConsumption } from './release-consumption'

/** What a tap on the home page may ask of a work: the first video does without that code. */
export async function fetchConsumptionLate(releaseId: string): Promise<ContentResult<ReleaseConsumption>> {
  try {
    const { fetchReleaseConsumption } = await fetchCode(() => import('./release-consumption'))
    return await fetchReleaseConsumption(releaseId)
  } catch (error) {
    return contentFailureOf(error, 'network', '网络异常，请稍后重试')
  }
}
