/*
 * Gives the tile tests their records. Workspaces, requirements and operations start as the plain
 * samples and go through the real decoders, so tests work on what the program itself would read.
 * Only stageItem is built directly, as it is no server record.
 */
import { decodePromoOperation, type PromoOperation } from '../records/operation'
import { digest, medium, requirement, workspace } from '../records/test-records'
import { decodePromoWorkspace, type PromoRequirement, type PromoWorkspace } from '../records/promo-workspace'
import type { PromoStageRequirement } from './stage-requirement'

export const readWorkspace = (more: object = {}): PromoWorkspace => decodePromoWorkspace(workspace(more))

/**
 * Ids and entity refs follow the sample requirements, so stageItem('umbrella') meets the selected
 * asset and coverage of readWorkspace().
 */
export const stageItem = (id: string, more: Partial<PromoStageRequirement> = {}): PromoStageRequirement => ({
  itemRef: `row-${id}`,
  id,
  entityRef: `entity-${id}`,
  kind: 'prop',
  name: '旧伞',
  description: '一把旧伞',
  variant: '',
  required: true,
  separate: true,
  native: null,
  sourceIds: [],
  ...more,
})

export const native = (id: string, kind: string, more: object = {}): PromoRequirement => {
  // Decodes a whole workspace to get one requirement. It goes first in the list, because the first
  // one is what is returned.
  const read = readWorkspace({
    requirements: [requirement(id, kind, more), requirement('station', 'scene')],
    ...covered(id),
  })
  const [first] = read.requirements
  if (!first) throw new Error('no requirement')
  return first
}
/**
 * Replacing the umbrella requirement would leave a selection and a coverage item pointing at
 * nothing. This empties the selection and lists coverage for exactly the two requirements that
 * native() puts in.
 */
const covered = (id: string) => ({
  selected_assets: [],
  coverage: {
    ...workspace().coverage,
    items: [id, 'station'].map((one) => ({
      requirement_id: one,
      state: 'missing_candidate',
      required: true,
      binding_revision: 0,
    })),
  },
})

/** Pictures drawn for a requirement, as many as the keys of its candidates. */
export const operation = (key: string, candidates: string[] = [], more: object = {}): PromoOperation =>
  decodePromoOperation({
    operation_key: key,
    requirement_id: 'umbrella',
    description: '',
    state: 'awaiting_confirmation',
    task: { id: `task-${key}`, revision: 1, selection_revision: 0 },
    run: { id: `run-${key}`, revision: 1, state: 'completed' },
    candidates: candidates.map((candidate) => ({
      candidate_set_ref: `set-${key}`,
      candidate_key: candidate,
      outputs: { image: { ...medium('main'), media_version_ref: `${key}-${candidate}`, sha256: digest('e') } },
    })),
    ...more,
  })
