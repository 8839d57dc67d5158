import { check, firstPresent, firstText } from './cursor-page'
import { isMissing, type RawRecord } from './field-checks'

/** A work in one of the viewer's own lists. One that is gone keeps its place and shows nothing. */
export interface CollectionResource {
  releaseId: string
  availability: 'available' | 'private' | 'deleted' | 'unavailable'
  contentKind: 'novel' | 'drama' | null
  title: string | null
  subtitle: string | null
  coverUrl: string | null
  coverMediaId: string | null
}

const AVAILABILITIES = ['available', 'private', 'deleted', 'unavailable'] as const
const KINDS = ['novel', 'drama'] as const

/** The first one that is told counts. Nothing for a word that isn't known. */
export function readAvailability(...values: unknown[]): CollectionResource['availability'] | undefined {
  const told = firstPresent(...values)
  return AVAILABILITIES.find((known) => known === told)
}

export const unavailableCollectionItem = (
  releaseId: string,
  availability: CollectionResource['availability'],
): CollectionResource => ({
  releaseId,
  availability,
  contentKind: null,
  title: null,
  subtitle: null,
  coverUrl: null,
  coverMediaId: null,
})

interface ResourceRules extends Pick<CollectionResource, 'releaseId' | 'availability'> {
  /** What the codes of its failures begin with. */
  name: string
  coverCode?: string
}

/** `fields` are those that everybody may see. */
export function readCollectionResource(
  fields: RawRecord,
  { releaseId, availability, name, coverCode = `${name}_invalid_cover` }: ResourceRules,
): CollectionResource {
  if (availability !== 'available') return unavailableCollectionItem(releaseId, availability)
  const { title, subtitle, coverUrl, coverMediaId } = fields
  const contentKind = KINDS.find((known) => known === fields.contentKind)
  check(contentKind !== undefined, `${name}_missing_content_kind`)
  check(typeof title === 'string' && typeof subtitle === 'string', `${name}_missing_public_fields`)
  check(coverUrl === null || typeof coverUrl === 'string', coverCode)
  check(isMissing(coverMediaId) || typeof coverMediaId === 'string', coverCode)
  return {
    releaseId,
    availability,
    contentKind,
    title,
    subtitle,
    coverUrl,
    coverMediaId: firstText(coverMediaId) || null,
  }
}
