/*
 * Works out, for each age of a prepared person, which picture serves it and in what state the age
 * is. `preparedPeriods` pools the saved periods with those that `drawnPeriods` finds among the
 * portraits of the generation, looks up each label in that pool, and lets `previewOf` turn the hit
 * into a preview. A label without a hit still gets an entry, marked missing, so the result has one
 * entry for each distinct label asked for.
 */
import { sameCanonical } from '@/lib/canonical'
import { generatedPortraits, type GeneratedPortrait } from './generated-persons'
import type { PersonPreviewPeriod } from './person-library-types'
import { mediaRole } from './person-media'
import { findPeriodByLabel, previewPeriodId } from './person-periods'
import type { InheritedResult, PersonPeriod, PersonPreparation, PersonUse } from './person-records'

interface DrawnPeriod {
  period_id: string
  label: string
  /** Missing when nobody can say any more how it was drawn. */
  portrait?: GeneratedPortrait
  inherited?: InheritedResult
}

/** One age of a prepared person, and where its pictures are: drawn, saved, or nowhere. */
export interface PreparedPeriod {
  preview: PersonPreviewPeriod
  portrait?: GeneratedPortrait
  saved?: PersonPeriod
}

/**
 * The same candidate key alone isn't enough: operation, requirement, candidate set and the picture
 * itself must agree, too. The media are compared by content, since the two records are separate
 * objects.
 */
function isInherited({ job, candidate }: GeneratedPortrait, { source_result, media, ...inherited }: InheritedResult) {
  return (
    job.operation_key === source_result.operation_key &&
    job.requirement_id === inherited.source_requirement_id &&
    candidate.candidate_set_ref === source_result.candidate_set_ref &&
    candidate.candidate_key === source_result.candidate_key &&
    sameCanonical(candidate.outputs.image, media)
  )
}

/** A picture of an earlier generation that the person took along. */
function portraitOf(personId: string, periodId: string, inherited: InheritedResult): GeneratedPortrait {
  const { source_result: result, source_requirement_id: requirementId, media, definition = '' } = inherited
  const { operation_key, candidate_set_ref, candidate_key } = result
  const candidate = { candidate_set_ref, candidate_key, outputs: { image: media } }
  const job = { operation_key, requirement_id: requirementId, period_id: periodId, description: definition }
  return { personId, job: { ...job, state: 'completed', candidates: [candidate] }, candidate }
}

function drawnPeriods(preparation: PersonPreparation, generation: PersonUse): DrawnPeriod[] {
  const portraits = generatedPortraits(generation)
  return (generation.periods ?? []).flatMap(({ period_id, label }): DrawnPeriod[] => {
    const inherited = preparation.inherited_results[period_id]
    // An inherited picture is recognised by the result it came from, not by its period id. Only a
    // period that inherited nothing is matched by id.
    const known = portraits.find((portrait) =>
      inherited ? isInherited(portrait, inherited) : portrait.job.period_id === period_id,
    )
    if (known) return [{ period_id, label, portrait: known, inherited }]
    // Neither drawn nor inherited: the period stays out of the pool, and its label ends up as
    // missing.
    if (!inherited) return []
    // An empty definition counts as told; only undefined leaves the period without a portrait, and
    // `previewOf` throws on such a period.
    const isTold = inherited.definition !== undefined
    const portrait = isTold ? portraitOf(preparation.person_id, period_id, inherited) : undefined
    return [{ period_id, label, portrait, inherited }]
  })
}

function previewOf(label: string, period: DrawnPeriod | PersonPeriod): Omit<PersonPreviewPeriod, 'id' | 'state'> {
  const common = { label, required: true, images: [] }
  // Only saved periods carry a library version, which tells the two kinds apart here and again in
  // `preparedPeriods`.
  if ('library_version' in period) {
    const { definition, library_version: library, media } = period
    return { ...common, definition, source: { library, media } }
  }
  if (!period.portrait) throw new Error('person result without a picture')
  const { job, candidate } = period.portrait
  const { image } = candidate.outputs
  const { candidate_set_ref, candidate_key } = candidate
  return {
    ...common,
    definition: period.inherited?.definition ?? job.description,
    source: {
      result: period.inherited?.source_result ?? {
        operation_key: job.operation_key,
        candidate_set_ref,
        candidate_key,
      },
      media: [{ ...image, role: mediaRole(image) }],
    },
  }
}

/** The ages that a role needs, or all there are, each with what serves it. */
export function preparedPeriods(
  preparation: PersonPreparation,
  generation: PersonUse,
  roleLabels?: readonly string[],
): PreparedPeriod[] {
  const pool = [...preparation.current_periods, ...drawnPeriods(preparation, generation)]
  // Labels come from all periods of the generation, not from the pool, so that an age without a
  // picture is reported instead of vanishing.
  const ownLabels = [...preparation.current_periods, ...(generation.periods ?? [])].map(({ label }) => label)
  // Repeated labels collapse into their first place: "young", "old", "young" gives two entries. An
  // empty list of role labels gives an empty result, because only undefined falls back to the own
  // labels.
  return [...new Set(roleLabels ?? ownLabels)].map((label) => {
    const period = findPeriodByLabel(pool, label)
    const id = previewPeriodId(label, period)
    if (!period) {
      return { preview: { id, label, required: true, definition: '', state: 'missing', images: [] } }
    }
    const preview = previewOf(label, period)
    // A saved period with an empty media list is found, yet still counts as missing.
    const state = preview.source?.media.length ? 'ready' : 'missing'
    return {
      preview: { ...preview, id, state },
      ...('library_version' in period ? { saved: period } : { portrait: period.portrait }),
    }
  })
}
