/*
 * Reads and writes a like or a favourite through one pair of functions, so the caller names the
 * kind and gets booleans instead of server words.
 */
import type { EngagementKind } from './engagement-cache'
import { setFavorite, setLike } from './engagement-calls'
import { fetchConsumptionLate } from './late-consumption'

/** Null when the server can't tell now. */
export async function readEngagement(releaseId: string, kind: EngagementKind): Promise<boolean | null> {
  const result = await fetchConsumptionLate(releaseId)
  if (!result.ok) return null
  // False is a real answer and stays false; just a missing field turns into null.
  return (kind === 'like' ? result.data.viewerLiked : result.data.viewerFavorited) ?? null
}

/** Without a state the outcome is open; with a message the change itself failed. */
export interface WrittenEngagement {
  state?: boolean
  message?: string
}

export async function writeEngagement(
  releaseId: string,
  kind: EngagementKind,
  enabled: boolean,
): Promise<WrittenEngagement> {
  if (kind === 'like') {
    const result = await setLike(releaseId, enabled)
    return result.ok ? { state: stateOf(result.state) } : { message: result.message }
  }
  const result = await setFavorite({ releaseId, enabled })
  if (!result.ok) return { message: result.message }
  // A receipt for another release proves nothing about this one, so the empty object leaves the
  // outcome open.
  return result.data.releaseId === releaseId ? { state: stateOf(result.data.state) } : {}
}

function stateOf(word: string): boolean | undefined {
  // Undefined for a word such as "pending" keeps an unclear answer from passing as "disabled".
  return word === 'enabled' ? true : word === 'disabled' ? false : undefined
}
