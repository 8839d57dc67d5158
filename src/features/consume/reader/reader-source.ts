import { encodeQuery } from '@/lib/query'

/** What a reader reads: a published story, or an unpublished one of their own. */
export type ReaderSource =
  /** The token comes from a shared link to a story that isn't public. */
  | { kind: 'release'; releaseId: string; token?: string }
  /** With a `promoId` it is the original story of that promo video. */
  | { kind: 'manuscript'; novelId: string; promoId?: string }

type ReaderQueryName = 'visualSeed' | 'novelId' | 'promoId' | 'id' | 'releaseId' | 't' | 'chapter'

export interface ReaderRequest {
  visualSeed: boolean
  source: ReaderSource | null
  chapterId: string
}

export function parseReaderSource(query: Partial<Record<ReaderQueryName, string>>): ReaderRequest {
  const text = (name: ReaderQueryName): string => query[name]?.trim() ?? ''
  return { visualSeed: query.visualSeed === '1', source: sourceOf(text), chapterId: text('chapter') }
}

function sourceOf(text: (name: ReaderQueryName) => string): ReaderSource | null {
  const novelId = text('novelId')
  const promoId = text('promoId')
  if (novelId) return { kind: 'manuscript', novelId, ...(promoId && { promoId }) }
  const releaseId = text('releaseId') || text('id')
  const token = text('t')
  return releaseId ? { kind: 'release', releaseId, ...(token && { token }) } : null
}

/** The id of the published story or of the manuscript. */
export const storyIdOf = (source: ReaderSource): string =>
  source.kind === 'release' ? source.releaseId : source.novelId

/** The route that opens the reader on a chapter. */
export function readerRouteUrl(source: ReaderSource, chapterId: string): string {
  const chapter = `chapter=${encodeURIComponent(chapterId)}`
  const [story, token] =
    source.kind === 'release'
      ? [encodeQuery({ releaseId: source.releaseId }), encodeQuery({ t: source.token })]
      : [encodeQuery({ novelId: source.novelId, promoId: source.promoId }), '']
  return `/pages/consume/novel-read-content?${[story, chapter, token].filter(Boolean).join('&')}`
}
