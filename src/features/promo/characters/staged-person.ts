/*
 * Turns the person preview on the screen into a staged confirmation, and tells whether a server
 * view shows that same person. Preview periods are first brought into the shape of view periods,
 * so that both can be fingerprinted and compared alike. Staging then collects the binding
 * revisions, the fingerprint and one source, which is a view, a generation or a composition. If a
 * needed part is gone, it throws instead of returning a partial record.
 */
import { sameCanonical } from '@/lib/canonical'
import type { PromoWorkspace } from '../workbench/records/promo-workspace'
import { isSeparatelyFulfilled } from '../workbench/requirement-rules'
import { digestJson, mediaFingerprintKeys } from '../workbench/run-states'
import { PromoWorkbenchError } from '../workbench/workbench-error'
import type {
  PersonPreview,
  PersonPreviewPeriod,
  PersonSnapshotSource,
  StagedPersonConfirmation,
} from './person-library-types'
import type { PeriodChoice } from './person-operations'
import { sortedMediaIdentities } from './person-media'
import { findPeriodByLabel, looksOfRole, previewPeriodId } from './person-periods'
import type { PersonPeriod, PersonRecord, PersonUse, PersonUseView, PersonViewPeriod } from './person-records'
import { preparationRefOf } from './person-reads'
import { requirementsOfRole } from './role-binding'

/** An age of a person as a view would show it. */
type SeenPeriod = Omit<PersonViewPeriod, 'shot_reference'>

/**
 * Periods that aren't required are left out. The preview's own source goes before the saved period
 * with the same id, and without either the library is null and the media are empty.
 */
export const seenPeriods = (periods: readonly PersonPreviewPeriod[], person?: PersonRecord): SeenPeriod[] =>
  periods
    .filter((period) => period.required)
    .map(({ id, label, definition, source }) => {
      const saved = person?.periods.find((period) => period.period_id === id)
      return {
        period_id: id,
        label,
        definition,
        requirement_ids: [],
        source_library: source?.library ?? saved?.library_version ?? null,
        source_result: source?.result ?? null,
        media: source?.media ?? saved?.media ?? [],
      }
    })

/** Equal for two persons exactly when their creator would see the same. */
export function personImageFingerprint(periods: readonly SeenPeriod[]): string {
  // The copy keeps sort from reordering the caller's list, and sorting makes the digest
  // independent of the order of the periods. The requirement ids aren't part of a row, so a view
  // and a preview that differ only there give the same digest.
  const rows = [...periods]
    .sort((one, other) => one.period_id.localeCompare(other.period_id))
    .map(({ period_id, label, definition, source_library: library, source_result: result, media }) => [
      period_id,
      label,
      definition,
      library?.ref ?? '',
      library?.sha256 ?? '',
      result?.operation_key ?? '',
      result?.candidate_set_ref ?? '',
      result?.candidate_key ?? '',
      mediaFingerprintKeys(media),
    ])
  return digestJson(rows)
}

export const previewFingerprint = ({ view, periods, person }: PersonPreview): string =>
  personImageFingerprint(view?.periods ?? seenPeriods(periods, person))

/**
 * A generated result goes before a library version. Undefined means that the period has no known
 * origin, which both callers treat as a failure of the whole.
 */
const choiceOf = ({ source_result: result, source_library: library }: SeenPeriod): PeriodChoice | undefined =>
  result ? { source_result: result } : library ? { source_library: library } : undefined

/** Where each age comes from, when the person is exactly what that generation made for this role. */
export function choicesOf(
  { roleId, personId, preparation, periods, person }: PersonPreview,
  generation: PersonUse | undefined,
): Record<string, PeriodChoice> | undefined {
  // Role, person and preparation must all agree, so choices are never derived from a generation
  // that was made for another role.
  const isOwn =
    generation?.role_id === roleId &&
    generation.person_id === personId &&
    preparationRefOf(generation) === preparation?.preparation_ref
  if (!isOwn) return undefined
  const choices = seenPeriods(periods, person).map((period) => [period.period_id, choiceOf(period)] as const)
  // All or nothing: if two of three periods have a source, the answer is undefined and not a
  // partial record. That also makes the cast below hold.
  if (choices.length === 0 || choices.some(([, choice]) => !choice)) return undefined
  return Object.fromEntries(choices) as Record<string, PeriodChoice>
}

type Source = Pick<StagedPersonConfirmation, 'view' | 'generation' | 'composition'>

function sourceOf(shown: PersonPreview, generation: PersonUse | undefined): Source {
  const { view, sourceGeneration, preparation, person } = shown
  // A view without a digest can't be referred to, so the search goes on to the generation and then
  // to the saved composition.
  if (view?.view_digest) return { view: { view_ref: view.view_ref, view_digest: view.view_digest } }
  if (sourceGeneration && preparation) {
    const choices = choicesOf(shown, generation)
    const preparationRef = preparation.preparation_ref
    // Undefined choices add no key at all, so the source then names just the generation and its
    // preparation.
    return { generation: { operationKey: sourceGeneration, preparationRef, ...(choices && { choices }) } }
  }
  // With no view digest, no prepared generation and no saved person there is nothing left to point
  // to.
  if (!person) throw new PromoWorkbenchError('人物形象已变化，请重新打开人物预览')
  return { composition: { revision: person.composition_revision, base: person.base_library } }
}

/** All that the server needs to freeze what was seen. */
function snapshotSourceOf(shown: PersonPreview, { generation }: Source): PersonSnapshotSource {
  const { personId, name, person, periods } = shown
  const common = {
    person_id: personId,
    display_name: name,
    periods: seenPeriods(periods, person).map((period) => {
      const source = choiceOf(period)
      if (!source) throw new PromoWorkbenchError('请重新查看人物图片')
      // The media are cut down to three fields, and a role that isn't given becomes an empty
      // string, so the field is present in each entry.
      const media = period.media.map(({ sha256, byte_count, role = '' }) => ({ sha256, byte_count, role }))
      return { period_id: period.period_id, label: period.label, definition: period.definition, source, media }
    }),
  }
  // The generation decides the kind. The fields of the composition are added for the library kind
  // alone.
  if (generation) return { kind: 'prepared', preparation_ref: generation.preparationRef, ...common }
  return {
    kind: 'library',
    ...common,
    ...(person?.composition_ref && { composition_ref: person.composition_ref }),
    composition_revision: person?.composition_revision ?? 0,
    base_library: person?.base_library ?? null,
  }
}

/** What a look wears or carries, which is confirmed with it. */
function garmentIds({ requirements }: PromoWorkspace, roleId: string): string[] {
  // The dependencies of several looks may name the same prop, but the filter runs over the
  // requirements, so a shared prop isn't listed twice.
  const dependencies = looksOfRole(requirements, roleId).flatMap((look) => look.dependencies)
  return requirements
    .filter((one) => one.kind === 'prop' && isSeparatelyFulfilled(one) && dependencies.includes(one.requirement_id))
    .map((one) => one.requirement_id)
}

/** Writes down who plays a role, as it was seen. Throws in words for the creator when that can't be said any more. */
export function stagePerson(
  shown: PersonPreview,
  workspace: PromoWorkspace | null,
  operationKey: string,
  generation: PersonUse | undefined,
): StagedPersonConfirmation {
  const revisionsOf = (ids: readonly string[]): Record<string, number> => {
    const revisions = ids.map((requirementId) => {
      const item = workspace?.coverage.items.find((one) => one.requirement_id === requirementId)
      // One requirement without a coverage item stops the staging, as its revision couldn't be
      // given.
      if (!item) throw new PromoWorkbenchError('角色需求已变化，请重新打开人物预览')
      return [requirementId, item.binding_revision] as const
    })
    return Object.fromEntries(revisions)
  }
  // A missing workspace gives an empty list here, so it ends in the same message as a role without
  // requirements.
  const ids = requirementsOfRole(workspace?.requirements ?? [], shown.roleId).map((one) => one.requirement_id)
  if (!workspace || ids.length === 0) throw new PromoWorkbenchError('角色需求已变化，请重新打开人物预览')
  const source = sourceOf(shown, generation)
  // The capability must be exactly true. Garment revisions are then added for any source, but the
  // snapshot only where no view is referred to.
  const isSnapshot = workspace.capabilities.asset_confirmation_snapshot === true
  return {
    kind: 'person',
    operationKey,
    roleId: shown.roleId,
    personId: shown.personId,
    name: shown.name,
    bindingRevisions: revisionsOf(ids),
    imageFingerprint: previewFingerprint(shown),
    ...source,
    ...(isSnapshot && { garmentRevisions: revisionsOf(garmentIds(workspace, shown.roleId)) }),
    ...(isSnapshot && !source.view && { snapshotSource: snapshotSourceOf(shown, source) }),
  }
}

/** Whether a view shows what the creator has looked at. The same picture may be stored twice. */
export function showsSamePerson(view: PersonUseView, { person, periods }: PersonPreview): boolean {
  // A saved person is compared by composition and by periods found through their label. Saved
  // periods that the view doesn't show don't count against it.
  if (person) {
    return (
      view.person_id === person.person_id &&
      view.composition_revision === person.composition_revision &&
      sameCanonical(view.base_library, person.base_library) &&
      view.periods.every((period) => isSavedPeriod(period, findPeriodByLabel(person.periods, period.label)))
    )
  }
  // The requirement ids are taken out because seenPeriods leaves them empty, and the media are
  // sorted so that their order doesn't matter.
  const contentOf = ({ media, requirement_ids: _ids, ...period }: SeenPeriod) => [period, sortedMediaIdentities(media)]
  const seen = seenPeriods(periods)
  const labelsOf = (list: readonly SeenPeriod[]): string[] => list.map(({ label }) => label).sort()
  // Comparing the labels first catches a required period that the view lacks. The loop below runs
  // over the periods of the view and wouldn't notice it.
  return (
    sameCanonical(labelsOf(view.periods), labelsOf(seen)) &&
    view.periods.every((period) => {
      const own = seen.find((one) => one.period_id === period.period_id)
      return own !== undefined && sameCanonical(contentOf(own), contentOf(knownFields(period)))
    })
  )
}

/**
 * A period of a view may carry further fields, such as shot_reference, which would make an equal
 * period look different. Copying the known ones by name removes them before the comparison.
 */
const knownFields = (period: SeenPeriod): SeenPeriod => {
  const { period_id, label, definition, requirement_ids, source_library, source_result, media } = period
  return { period_id, label, definition, requirement_ids, source_library, source_result, media }
}

/**
 * The id must be the one that previewPeriodId gives for this label and saved period, so a match by
 * label alone isn't enough. The order of the media is ignored.
 */
const isSavedPeriod = (period: SeenPeriod, saved: PersonPeriod | undefined): boolean =>
  saved !== undefined &&
  period.period_id === previewPeriodId(period.label, saved) &&
  period.definition === saved.definition &&
  sameCanonical(period.source_library, saved.library_version) &&
  sameCanonical(sortedMediaIdentities(period.media), sortedMediaIdentities(saved.media))
