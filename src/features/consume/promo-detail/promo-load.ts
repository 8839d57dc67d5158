/*
 * Fetches a promo video's release and its preview side by side and judges the release alone. The
 * preview is handed on as it came, so the details can be shown even without it.
 */
import { fetchPromoPreview } from '../content/release-card'
import { fetchReleaseConsumption, type ReleaseConsumption } from '../content/release-consumption'

type Release = Awaited<ReturnType<typeof fetchReleaseConsumption>>

/** What came of asking for a promo video. */
export type PromoDetail =
  | { kind: 'ready'; release: ReleaseConsumption }
  /** Asking again would not help. */
  | { kind: 'gone' | 'foreign' }
  | { kind: 'failed' }

export async function fetchPromoVideo(releaseId: string) {
  const [release, preview] = await Promise.all([fetchReleaseConsumption(releaseId), fetchPromoPreview(releaseId)])
  return { detail: judge(releaseId, release), preview }
}

function judge(releaseId: string, release: Release): PromoDetail {
  if (!release.ok) {
    // A 404 gives 'gone'; a 500, or a failure without a status, gives 'failed', for which asking
    // again may help.
    const isGone = release.kind === 'invalid' || [401, 403, 404].includes(release.status ?? 0)
    return { kind: isGone ? 'gone' : 'failed' }
  }
  const { card } = release.data
  const isRight =
    card.releaseId === releaseId && card.contentKind === 'promo_video' && card.availability === 'available'
  return isRight ? { kind: 'ready', release: release.data } : { kind: 'foreign' }
}
