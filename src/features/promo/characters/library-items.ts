import type { PromoCreationMode } from '../workbench/records/fields'
import { libraryPersonCoversGeneration, type LatestGenerations } from './generated-persons'
import type { PersonRecord } from './person-records'

/** One person of the row from which a role is given. */
export interface PersonLibraryItem {
  person_id: string
  display_name: string
  /** The character that the person was drawn for. */
  label?: string
  /** Empty until there is one. */
  thumbnail: string
  thumbnailFailed?: boolean
  source: 'library' | 'generation'
  creationMode?: PromoCreationMode
  selected: boolean
  /** Can't be opened while this is false. */
  ready?: boolean
}

/** Somebody who is still being drawn. */
export interface GeneratingPerson {
  key: string
  name: string
}

type Thumbnails = Readonly<Record<string, string>>

/** Each person once: the latest drawn first, then the library. */
export function buildPersonLibraryItems(
  persons: readonly PersonRecord[],
  generations: LatestGenerations,
  libraryThumbnails: Thumbnails,
  generatedThumbnails: Thumbnails,
  selectedPersonId: string,
  selectedOperationKeys: readonly string[] = [],
): PersonLibraryItem[] {
  const items = new Map<string, PersonLibraryItem>()
  for (const [personId, use] of generations) {
    items.set(personId, {
      person_id: personId,
      display_name: use.display_name.trim() || '人物',
      thumbnail: generatedThumbnails[personId] ?? '',
      source: 'generation',
      creationMode: use.creation_mode,
      selected: personId === selectedPersonId && selectedOperationKeys.includes(use.operation_key),
    })
  }
  for (const person of persons) {
    const { person_id: personId, display_name } = person
    const generation = generations.get(personId)
    if (generation && !libraryPersonCoversGeneration(person, generation)) continue
    items.set(personId, {
      person_id: personId,
      display_name,
      thumbnail: libraryThumbnails[personId] || generatedThumbnails[personId] || '',
      source: 'library',
      creationMode: generation?.creation_mode,
      selected: personId === selectedPersonId,
    })
  }
  return [...items.values()]
}
