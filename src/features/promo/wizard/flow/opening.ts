import { detailPromoCreationRoute } from '@/features/consume/detail/work-routes'
import { encodeQuery } from '@/lib/query'
import type { PromoPreparationSource } from '../../creations/preparation-client/preparation-record'

/** What the page was opened for. */
export interface PromoOpening {
  source: PromoPreparationSource
  creationId: string
  newCreationKey: string
  /** Opens the assets at the characters, or at the one whose look its creator was asked about. */
  wantsCharacters: boolean
  characterRequestRef: string
}

export function readOpening(query: Readonly<Record<string, string | undefined>>): PromoOpening {
  const valueOf = (key: string): string => query[key]?.trim() ?? ''
  return {
    source: {
      workId: valueOf('workId'),
      versionId: valueOf('novelVersionId'),
      origin: valueOf('source') === 'create' ? 'create' : 'mine',
    },
    creationId: valueOf('creationId'),
    newCreationKey: valueOf('newCreationKey'),
    wantsCharacters: valueOf('assetMode') === 'characters',
    characterRequestRef: valueOf('characterRequestRef'),
  }
}

/** Leads back to the same page after a sign-in. */
export function openingRoute({ source, wantsCharacters, ...opening }: PromoOpening): string {
  const { creationId, newCreationKey, characterRequestRef } = opening
  const assetMode = wantsCharacters && 'characters'
  const more = encodeQuery({ creationId, newCreationKey, assetMode, characterRequestRef })
  return [detailPromoCreationRoute(source), more].filter(Boolean).join('&')
}
