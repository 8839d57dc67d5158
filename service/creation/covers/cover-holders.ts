import { Refusal } from '../../replies'
import type { CreationCall } from '../creation-call'
import { requireDrama } from '../dramas/dramas'
import type { Cover } from '../stories/manuscript'
import { requireManuscript } from '../stories/manuscripts'

/** What has a cover: a story, or a video. */
export interface CoverHolder {
  title: string
  intro: string
  /** Grows with its details, of which the cover is one. */
  metadataRevision: number
  cover: Cover | null
  coverCandidate: Cover | null
}

/** One of those that belong to the signed-in person. */
export function findCoverHolder({ creation, account, params }: CreationCall): CoverHolder {
  const assetId = decodeURIComponent(params.assetId ?? '')
  if (params.shelf === 'novels') return requireManuscript(creation, account.userId, assetId)
  if (params.shelf === 'dramas') return requireDrama(creation, account.userId, assetId)
  throw new Refusal(404, 'asset_not_found', '作品不可用或已不存在')
}
