import { withQuery } from '@/lib/query'
import type { ReaderSource } from '../reader-source'

/** Where a reader goes who came by a link, with no page below. Null: nowhere but home. */
export function readerExitUrl(source: ReaderSource | null, isSample: boolean): string | null {
  if (source?.kind === 'release') {
    const { releaseId, token } = source
    return withQuery('/pages/consume/novel-detail', { releaseId, t: token, visualSeed: isSample ? '1' : '' })
  }
  if (source?.promoId) return withQuery('/pages/trailer/promo-share-center', { assetId: source.promoId })
  return source ? withQuery('/pages/create/novel-editor', { novelId: source.novelId }) : null
}
