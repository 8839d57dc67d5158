/*
 * Merges the catalogue, the generated persons and their covers into one reactive list from which a
 * role can be cast. `entries` drops generations whose role isn't seen, sends the rest through
 * `describe` for label, source and readiness, and moves the newest drawn person to the front;
 * `shown` cuts that list to `size`. Both `size` and `newest` are returned as refs, so a caller
 * lengthens the row or names the newest person by writing to them, and `reset` restores just these
 * two.
 */
import { computed, ref } from 'vue'
import type { PromoWorkspace } from '../workbench/records/promo-workspace'
import { cleanAssetName } from '../workbench/tiles/asset-names'
import { buildPersonLibraryItems, type PersonLibraryItem } from './library-items'
import type { PersonCatalogue } from './person-catalogue'
import type { PersonCovers } from './person-covers'
import { isRoleSeen } from './person-periods'
import { preparationRefOf } from './person-reads'
import type { PersonUse } from './person-records'
import type { PersonUses } from './person-uses'
import type { RoleSelections } from './role-selections'

interface StripOptions {
  catalogue: PersonCatalogue
  covers: PersonCovers
  uses: PersonUses
  selections: RoleSelections
  workspace(): PromoWorkspace | null
  role(): { entityRef: string } | null
  /** The person of the role on the screen. */
  selectedPerson(): string
  /** The generation of somebody who waits to be sent with all other choices. */
  stagedGeneration(): string | undefined
  hasOlderGenerations(): boolean
}

export const STRIP_STEP = 4

/** What a character is called, where somebody was drawn for them. */
export const characterName = (use: PersonUse, workspace: PromoWorkspace | null): string | undefined => {
  // Somebody reused from elsewhere isn't named after this role, so `describe` leaves the label of
  // the item as it was built.
  if (use.reuses_person) return undefined
  // The name is part of the condition, so a requirement of the same role without a name is passed
  // over and a later one can still supply it.
  const named = workspace?.requirements.find((one) => one.entity_ref === use.role_id && one.character_name)
  return named?.character_name ? cleanAssetName(named.character_name, 'character') : undefined
}

export type PersonStrip = ReturnType<typeof createPersonStrip>

/** The row of persons from which a role is given. */
export function createPersonStrip(options: StripOptions) {
  const { catalogue, covers, uses, selections, workspace, role, selectedPerson, stagedGeneration } = options
  /** How many are shown. */
  const size = ref(STRIP_STEP)
  /** The person who was drawn last comes first. */
  const newest = ref('')

  const selectedGenerations = computed((): string[] => {
    const roleId = role()?.entityRef ?? ''
    const bound = selections.of(roleId)?.use
    // A generation counts as selected on any of three grounds: it is staged, it is confirmed for
    // this role, or it comes from the same preparation as the bound use. The check for undefined
    // keeps two missing refs from counting as a match.
    return [...uses.generations.value.values()]
      .filter(
        (use) =>
          use.operation_key === stagedGeneration() ||
          selections.isConfirmedFor(roleId, use.operation_key) ||
          (bound?.preparation_ref !== undefined && preparationRefOf(use) === bound.preparation_ref),
      )
      .map((use) => use.operation_key)
  })

  function describe(item: PersonLibraryItem): PersonLibraryItem {
    const generation = uses.generationOf(item.person_id)
    const label = generation && characterName(generation, workspace())
    const told = label ? { ...item, label } : item
    const isConfirmed = generation !== undefined && selections.isConfirmed(generation.operation_key)
    // A confirmed generation that the catalogue doesn't list yet is shown as a library person
    // already. Once the catalogue has it, this rule no longer applies.
    const isSaved = item.source === 'generation' && isConfirmed && !catalogue.find(item.person_id)
    const placed: PersonLibraryItem = isSaved
      ? { ...told, source: 'library', selected: item.person_id === selectedPerson() }
      : told
    // A failed cover still makes the item ready, otherwise it would wait for a picture that isn't
    // coming.
    if (covers.hasFailed(item)) return { ...placed, thumbnail: '', thumbnailFailed: true, ready: true }
    return placed.source === 'library' ? placed : { ...placed, ready: item.thumbnail !== '' }
  }

  const isSeen = ({ person_id: personId }: PersonLibraryItem): boolean => {
    const generation = uses.generationOf(personId)
    // Persons without a known generation belong to no role here, so they stay in the row.
    return !generation || isRoleSeen(workspace()?.requirements ?? [], generation.role_id)
  }

  const entries = computed((): PersonLibraryItem[] => {
    const items = buildPersonLibraryItems(
      catalogue.items.value,
      uses.generations.value,
      covers.thumbnails.value,
      covers.drawnThumbnails.value,
      selectedPerson(),
      selectedGenerations.value,
    )
      .filter(isSeen)
      .map(describe)
    // This runs after `describe`, so a newest person who has already turned into a library item
    // gives up the front place.
    const first = items.find((item) => item.person_id === newest.value && item.source === 'generation')
    return first ? [first, ...items.filter((item) => item !== first)] : items
  })
  const shown = computed(() => entries.value.slice(0, size.value))

  return {
    entries,
    shown,
    size,
    newest,
    hasMore: computed(
      () => entries.value.length > size.value || catalogue.cursor.value !== null || options.hasOlderGenerations(),
    ),
    /** Also among those for whom the row is still too short. */
    find: (personId: string): PersonLibraryItem | undefined =>
      entries.value.find((item) => item.person_id === personId),
    reset(): void {
      size.value = STRIP_STEP
      newest.value = ''
    },
  }
}
