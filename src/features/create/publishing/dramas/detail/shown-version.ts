/*
 * Picks what a drama's detail page shows: the online version first, then the approved one, and
 * without either the drama's own fields.
 */
import type { DramaWorkDetail } from '../../../works/work-lists'

/** What the drama page tells of a drama: what others see of it, or would, and else its draft. */
export interface ShownVersion {
  title: string
  synopsis: string
  coverMediaId?: string
  coverUrl?: string
  coverSource?: string
  tags: string[]
  year: string | null
}

export function shownVersionOf(drama: DramaWorkDetail): ShownVersion {
  const version = drama.publication?.online ?? drama.publication?.currentApproved
  const { coverMediaId, coverUrl, coverSource, tags } = version ?? drama
  // A version with a blank title gets the placeholder, not the draft's title. Tags ' a' and 'a'
  // come out as one 'a', and blank ones are dropped.
  return {
    title: (version ?? drama).title?.trim() || '未命名视频',
    synopsis: (version?.intro ?? drama.description).trim(),
    coverMediaId: coverMediaId ?? undefined,
    coverUrl: coverUrl ?? undefined,
    coverSource: coverSource ?? undefined,
    tags: [...new Set(tags.map((tag) => tag.trim()))].filter(Boolean),
    year: yearOf(version?.publishedAt ?? drama.publishedAt),
  }
}

/**
 * Cut from the text, so '2026-01-01T00:30:00Z' gives '2026' in any time zone. An unreadable
 * instant gives null.
 */
function yearOf(instant: string | null | undefined): string | null {
  if (!instant || Number.isNaN(Date.parse(instant))) return null
  return /^\d{4}/.exec(instant)?.[0] ?? null
}
