import { firstPresent } from '@/features/consume/content/cursor-page'
import type { RawRecord } from '@/features/consume/content/field-checks'
import { isObjectRecord } from '@/lib/object-record'

/** The work that a row tells of, and the card that everybody may see if it brings one. */
export function readWorkOf(row: RawRecord): { raw: RawRecord; card: RawRecord | undefined } {
  const told = firstPresent(row.resource, row.content)
  const raw: RawRecord = isObjectRecord(told) ? told : {}
  return { raw, card: isObjectRecord(raw.publicContentCard) ? raw.publicContentCard : undefined }
}
