import type { CoverSource } from '@/lib/cover-credit'

/** A version of a drama that is, or may be, online. */
export interface PublishedVersion {
  title: string | null
  intro: string | null
  coverUrl: string | null
  coverMediaId: string | null
  coverSource: CoverSource | null
  tags: readonly string[]
}

export interface DramaPublication {
  firstPublishedAt: string | null
  online: PublishedVersion | null
  currentApproved: PublishedVersion | null
  delistKind: 'none' | 'author' | 'platform' | 'legacy_unknown'
}

export interface WorkWithPublication {
  kind: 'novel' | 'drama'
  publication?: DramaPublication | null
}

export function hasBeenPublished({ publication }: Pick<WorkWithPublication, 'publication'>): boolean {
  if (!publication) return false
  const { firstPublishedAt, online, currentApproved, delistKind } = publication
  return Boolean(firstPublishedAt || online || (delistKind !== 'none' && currentApproved))
}

/**
 * A drama is listed as the public sees it, not as its draft stands. `mapPublicationStatus` gives the status fields that
 * belong to the publication.
 */
export function applyDramaPublication<Work extends WorkWithPublication, Status extends object>(
  work: Work,
  mapPublicationStatus: (publication: NonNullable<Work['publication']>) => Status,
) {
  const { publication } = work
  if (work.kind !== 'drama' || !publication) return work
  const version = publication.online ?? publication.currentApproved
  return { ...work, ...mapPublicationStatus(publication), ...(version && detailsOf(version)) }
}

function detailsOf({ title, intro, coverUrl, coverMediaId, coverSource, tags }: PublishedVersion) {
  return {
    title: title || '未命名视频',
    summary: intro ?? '',
    coverUrl,
    coverMediaId,
    coverSource: coverSource ?? '',
    tags,
  }
}
