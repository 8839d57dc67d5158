/*
 * Turns a production's requirement rows into the items to be confirmed, then decides which of them
 * are shown and what holds up the characters. The binding joins a row to its requirement in the
 * workspace: row to binding by item_ref, binding to requirement by requirement_id. Objects pass
 * through one to one, while a character row yields an item only if its look has an age and stands
 * for its group. Looks dropped for lack of an age or a merge are what the waiting message reports,
 * so the two sets of conditions have to change together.
 */
import type { PromoCreationRecord } from '../../creations/creation-record'
import { promoRequirementRows, type PromoRequirementRow } from '../../creations/preparation'
import type { PromoRequirement, PromoWorkspace } from '../../workbench/records/promo-workspace'
import { isSeparatelyFulfilled, isVisuallyPlanned, requirementAgeStage } from '../../workbench/requirement-rules'
import type { PromoStageRequirement } from '../../workbench/tiles/stage-requirement'

const isCharacterKind = (kind: string): boolean => kind.startsWith('character_')
const isLook = (requirement: PromoRequirement): boolean =>
  requirement.kind === 'character_look' && isSeparatelyFulfilled(requirement)

/**
 * Covers looks of all ages of one person. Without a workspace the list is empty, which callers
 * treat as nothing known.
 */
const looksOf = (workspace: PromoWorkspace | null, entityRef: string): PromoRequirement[] =>
  workspace?.requirements.filter((one) => one.entity_ref === entityRef && isLook(one)) ?? []

/** Several looks of one age are confirmed together, under the one that the others name. */
function standsForItself({ confirmation_requirement_id: leader, requirement_id: id }: PromoRequirement, group: number) {
  // A look without a leader stands only when it is alone in its age group. Two such looks, a and
  // b, both have a group of 2, so neither makes an item until one is named as leader.
  return leader === undefined ? group === 1 : leader === id
}

/**
 * The order of the constraints decides, not the order of the keys passed in. Blank values are
 * skipped, so a later filled one can still be found.
 */
const constraintOf = ({ constraints }: PromoRequirement, ...keys: string[]): string =>
  constraints.find(({ key, value }) => keys.includes(key) && value.trim())?.value.trim() ?? ''

/**
 * The look's own field comes first, then the field on anything else about the same person, and
 * only then the constraints. The look may occur twice in the list, which doesn't change the first
 * match.
 */
function characterName(look: PromoRequirement, requirements: readonly PromoRequirement[]): string {
  const all = [look, ...requirements.filter((one) => one.entity_ref === look.entity_ref)]
  const names = [
    ...all.map((one) => one.character_name?.trim()),
    ...all.map((one) => constraintOf(one, 'character_name')),
  ]
  return names.find(Boolean) ?? ''
}

type Binding = NonNullable<PromoCreationRecord['requirements']>['bindings'][number]

/** Characters without a name are told apart by a number, which they keep. */
function countCharacters(bindings: readonly Binding[]): (entityRef: string) => number {
  // A Set keeps the order of first insertion, so bindings for lin, lin, ferryman give lin 1 and
  // ferryman 2. Counting bindings rather than visible items keeps a number stable when items are
  // hidden.
  const refs = new Set(bindings.filter(({ kind }) => isCharacterKind(kind)).map((binding) => binding.subject_ref))
  // A person missing from the bindings is appended to the shared Set, so asking again gives the
  // same number and the earlier ones don't shift.
  return (entityRef) => [...refs.add(entityRef)].indexOf(entityRef) + 1
}

/** All that the creator confirms, in the order of the story: looks of one age as one, everything else one by one. */
export function buildPromoStageRequirements(
  production: PromoCreationRecord,
  workspace: PromoWorkspace | null,
): PromoStageRequirement[] {
  const requirements = workspace?.requirements ?? []
  const bindings = production.requirements?.bindings ?? []
  const numberOf = countCharacters(bindings)
  const bindingOf = new Map(bindings.map((binding) => [binding.item_ref, binding]))
  const byId = new Map(requirements.map((requirement) => [requirement.requirement_id, requirement]))

  function commonOf(row: PromoRequirementRow, native: PromoRequirement | null) {
    const binding = bindingOf.get(row.itemRef)
    // The id falls back to the row's own reference when there is no binding, so an item can be
    // identified even before a requirement is bound to it.
    return {
      itemRef: row.itemRef,
      kind: row.kind,
      description: row.description,
      native,
      id: binding?.requirement_id ?? row.itemRef,
      entityRef: native?.entity_ref ?? binding?.subject_ref ?? row.itemRef,
      variant: (native && requirementAgeStage(native)) ?? '',
      separate: row.fulfillment !== 'embedded_in' && row.fulfillment !== 'excluded',
    }
  }

  function characterOf(row: PromoRequirementRow, look: PromoRequirement | null): PromoStageRequirement[] {
    const age = look && isLook(look) ? requirementAgeStage(look) : null
    // Without a workspace, or with an age still missing, a character row gives no item at all,
    // whereas object rows are kept.
    if (!look || !age) return []
    const group = looksOf(workspace, look.entity_ref).filter((one) => requirementAgeStage(one) === age)
    if (!standsForItself(look, group.length)) return []
    // Takes the leader itself and the looks that name it. One required look among them makes the
    // whole item required.
    const served = group.filter((one) =>
      [one.requirement_id, one.confirmation_requirement_id].includes(look.requirement_id),
    )
    return [
      {
        ...commonOf(row, look),
        name: characterName(look, requirements) || `人物 ${numberOf(look.entity_ref)}`,
        required: served.some((one) => one.required),
        sourceIds: served.map((one) => one.requirement_id),
      },
    ]
  }

  return promoRequirementRows(production).flatMap((row) => {
    const native = byId.get(bindingOf.get(row.itemRef)?.requirement_id ?? '') ?? null
    if (row.kind === 'character') return characterOf(row, native)
    const name = native ? constraintOf(native, 'display_name', 'name') : ''
    return [{ ...commonOf(row, native), name: name || row.name, required: row.required, sourceIds: [] }]
  })
}

/** Leaves out what the server chooses by itself, and what nobody will see. */
export function visibleStageRequirements(
  items: readonly PromoStageRequirement[],
  workspace: PromoWorkspace | null,
): PromoStageRequirement[] {
  // A missing workspace counts as not automatic, so objects stay visible until the capability is
  // known to be on.
  const isAutomatic = workspace?.capabilities.automatic_object_assets === true
  return items.filter(({ kind, entityRef, native }) => {
    if (isAutomatic && kind !== 'character') return false
    // A character is judged by all looks of that person: one planned look keeps the items of the
    // other ages visible too. An item with no related requirement also stays, since nothing says
    // it is unseen.
    const related = kind === 'character' ? looksOf(workspace, entityRef) : native ? [native] : []
    return related.length === 0 || related.some((one) => isVisuallyPlanned(one))
  })
}

/** Why the characters can't be shown yet, or not all of them. Empty when they can. */
export function charactersPreparingMessage(
  { requirements }: PromoCreationRecord,
  workspace: PromoWorkspace | null,
): string {
  if (!requirements?.bindings.some(({ kind }) => isCharacterKind(kind))) return ''
  if (!workspace) return '人物年龄信息尚未读取，可刷新检查'
  const looks = workspace.requirements.filter(isLook)
  const planned = new Set(looks.filter(isVisuallyPlanned).map((look) => look.entity_ref))
  // Once one look of a person is planned, that person's unplanned looks are awaited as well, so a
  // missing age on any of them holds up the message.
  const awaited = looks.filter((look) => planned.has(look.entity_ref))
  if (awaited.some((look) => !requirementAgeStage(look))) return '人物年龄信息待整理，当前进度已保留，可刷新检查'
  // Person and age are encoded as a pair, so the same age on two people gives different keys.
  const ages = awaited.map((look) => JSON.stringify([look.entity_ref, requirementAgeStage(look)]))
  // A key whose first and last positions differ occurs more than once: two looks of lin at one age
  // give positions 0 and 1. It counts as unmerged if at least one of those looks names no leader.
  const isUnmerged = awaited.some(
    (look, at) =>
      look.confirmation_requirement_id === undefined &&
      ages.indexOf(ages[at] ?? '') !== ages.lastIndexOf(ages[at] ?? ''),
  )
  return isUnmerged ? '同龄人物资料待归并，当前进度已保留，可刷新检查' : ''
}
