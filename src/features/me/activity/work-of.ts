import { readAvailability, type CollectionResource } from '@/features/consume/content/collection-resource'
import { firstPresent } from '@/features/consume/content/cursor-page'
import type { RawRecord } from '@/features/consume/content/field-checks'
import { isObjectRecord } from '@/lib/object-record'

interface ToldWork {
  /** What everybody may see of it. */
  fields: RawRecord
  /** Nothing for a word that isn't known. */
  availability: CollectionResource['availability'] | undefined
}

/** The work that a row tells of. */
export function readWorkOf(row: RawRecord): ToldWork {
  const told = firstPresent(row.resource, row.content)
  const raw: RawRecord = isObjectRecord(told) ? told : {}
  const card = isObjectRecord(raw.publicContentCard) ? raw.publicContentCard : undefined
  return { fields: card ?? raw, availability: readAvailability(raw.availability, row.availability, card?.availability) }
}
