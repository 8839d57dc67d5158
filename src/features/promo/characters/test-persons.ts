/*
 * Builds the records that tests of persons start from: persons in the library, drawings, role
 * choices and a production with one hero. Whole records pass through the decoders, while the
 * smaller pieces stay raw because they are nested in them. The ids are made to fit together, so
 * that a drawing, a binding and a requirement meet without further setup. Where a builder takes
 * more, it is spread last and replaces whole fields instead of merging into them.
 */
import { decodePromoWorkspace, type PromoWorkspace } from '../workbench/records/promo-workspace'
import { digest, medium, requirement, version, workspace } from '../workbench/records/test-records'
import { decodePerson, decodePersonUse, type PersonRecord, type PersonUse } from './person-records'

/**
 * The id comes from the length of the label: '青年' gives 'period-2', which job and generation refer
 * to. Two labels of equal length get the same id, so a test that needs both must override it.
 */
export const period = (label: string, more: object = {}) => ({
  period_id: `period-${label.length}`,
  label,
  definition: `${label}的样子`,
  library_version: version(`saved-${label.length}`),
  media: [medium('main')],
  ...more,
})

export const person = (personId: string, more: object = {}): PersonRecord =>
  decodePerson({
    person_id: personId,
    display_name: `人物${personId}`,
    base_media: [],
    periods: [period('青年')],
    composition_ref: `composition-${personId}`,
    composition_revision: 1,
    base_library: null,
    ...more,
  })

/**
 * The overrides go into the image, not into the candidate around it.
 */
export const personCandidate = (name: string, image: object = {}) => ({
  candidate_set_ref: 'set',
  candidate_key: name,
  outputs: { image: { ...medium('main'), media_version_ref: `media-${name}`, ...image } },
})

export const job = (more: object = {}) => ({
  operation_key: 'job',
  requirement_id: 'look',
  period_id: 'period-2',
  description: '短发',
  state: 'completed',
  run: null,
  candidates: [personCandidate('first')],
  ...more,
})

/**
 * Everything but the role and the name follows the key: 'a' gives person-a, view-a and
 * preparation-a, so two keys stand for two persons.
 */
export const generation = (key: string, more: object = {}): PersonUse =>
  decodePersonUse({
    operation_key: key,
    view_ref: `view-${key}`,
    kind: 'person-generation',
    state: 'completed',
    role_id: 'hero',
    person_id: `person-${key}`,
    display_name: '林晚',
    preparation_ref: `preparation-${key}`,
    periods: [{ period_id: 'period-2', label: '青年', requirement_ids: ['look'] }],
    receipt: { jobs: [job()] },
    ...more,
  })

export const binding = (requirementId: string, revision: number) => ({
  requirement_id: requirementId,
  binding_revision: revision,
  library_version: version(`lib-${requirementId}`),
})

/** Somebody who plays the hero. */
export const roleUse = (key: string, revision = 2, more: object = {}): PersonUse =>
  decodePersonUse({
    operation_key: key,
    view_ref: `view-${key}`,
    kind: 'person-role',
    state: 'completed',
    role_id: 'hero',
    person_id: 'one',
    display_name: '林晚',
    receipt: {
      role_id: 'hero',
      person_id: 'one',
      composition_ref: 'composition-one',
      bindings: { look: binding('look', revision), identity: binding('identity', revision) },
    },
    ...more,
  })

/**
 * The ids match the bindings in roleUse, so that a use and a workspace of the same revision agree
 * on both.
 */
const heroRequirements = [
  requirement('identity', 'character_identity', { entity_ref: 'hero', constraints: [] }),
  requirement('look', 'character_look', { entity_ref: 'hero', character_name: '林晚' }),
]

/** A production with one hero, for whom somebody was chosen as often as the revision says. */
export function heroWorkspace(revision: number, more: object = {}): PromoWorkspace {
  // Revision 0 means that nobody was chosen: both requirements await a selection and
  // selected_assets is empty. From 1 on, both carry that revision.
  const isChosen = revision > 0
  const cover = (requirementId: string) => ({
    requirement_id: requirementId,
    required: true,
    binding_revision: revision,
    state: isChosen ? 'registered_bindable' : 'awaiting_selection',
  })
  return decodePromoWorkspace({
    ...workspace(),
    requirements: heroRequirements,
    coverage: {
      state: 'incomplete',
      handoff_revision: 0,
      handoff: null,
      items: heroRequirements.map((one) => cover(one.requirement_id)),
    },
    selected_assets: isChosen
      ? heroRequirements.map((one) => ({ ...binding(one.requirement_id, revision), media: [medium('main')] }))
      : [],
    ...more,
  })
}

export { digest, medium, requirement, version }
