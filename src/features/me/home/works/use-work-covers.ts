import { onScopeDispose, shallowReactive, watch } from 'vue'
import { resolveCachedCoverSrc } from '@/platform/cover-file-cache'
import type { CoverInputs } from '@/features/create/works/cover-inputs'
import type { MinePaintAssets } from '../cards/paint-assets'
import { workKey, type Covered } from '../paint-keys'

/** What a card is given for its cover. */
export interface RowCover extends CoverInputs {
  onCoverError?(): void
}

/** Looks for the covers of the works that are near, each once. The others have none until somebody comes near them. */
export function useWorkCovers(near: () => readonly Covered[], paint: MinePaintAssets) {
  const requested = new Set<string>()
  /** Empty for a work that has no cover. */
  const sources = shallowReactive(new Map<string, string>())
  let isGone = false

  const hasFailed = (key: string): boolean => paint.fallbacks.value.includes(key)

  async function request(work: Covered): Promise<void> {
    const key = workKey(work)
    if (requested.has(key)) return
    requested.add(key)
    const { coverMediaId, coverUrl } = work
    if (!coverMediaId && !coverUrl) return void sources.set(key, '')
    const found = await resolveCachedCoverSrc(coverMediaId, coverUrl).catch(() => null)
    if (isGone || hasFailed(key)) return
    const src = found || coverUrl?.trim()
    if (src) sources.set(key, src)
    else paint.fail(key)
  }

  watch(near, (works) => works.forEach(request), { immediate: true })
  onScopeDispose(() => void (isGone = true))

  return function coverOf(work: Covered): RowCover {
    const key = workKey(work)
    const src = sources.get(key)
    return {
      coverSrc: src ?? '',
      coverPending: src === undefined,
      forceCoverFallback: hasFailed(key),
      onCoverError: () => paint.fail(key),
    }
  }
}
