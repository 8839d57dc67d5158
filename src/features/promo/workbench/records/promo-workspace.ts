/*
 * Decodes the state of a production in two steps, because the progress and the start of its video
 * can be judged only against the handoff in the same record. The field schemas come first, with
 * these two parts left unread, and the workspace then has its links, coverage and handoff compared
 * with one another. Last, each video part is decoded against the handoff found in coverage.
 * Resuming takes the same two steps with a smaller schema, and adds the demand that the video can
 * go on.
 */
import * as v from 'valibot'
import { sha256Digest, wholeNumber } from '@/lib/decode'
import { requirementAgeStage } from '../requirement-rules'
import {
  areUnique,
  flag,
  id,
  listOf,
  mediaRef,
  onlyTrue,
  optional,
  orNull,
  requirementKind,
  text,
  uniqueIds,
  versionRef,
  workbenchDecoder,
} from './fields'
import { characterRequestSchema } from './character-request'
import { progressOf, videoStartOf, videoStartRequestSchema } from './generation-progress'
import { operationSchema } from './operation'

const LIMIT = 2000

const requirementSchema = v.object({
  requirement_id: id,
  kind: requirementKind,
  entity_ref: id,
  look_ref: orNull(id),
  character_name: v.exactOptional(v.nullable(text(500))),
  character_intro: v.exactOptional(v.nullable(text(2000))),
  constraints: listOf(
    v.object({ key: id, value: text(), origin: v.picklist(['source_fact', 'visual_derivation']) }),
    128,
  ),
  required: flag,
  fulfillment_mode: v.picklist(['exact_asset', 'embedded_in', 'reference_supplement', 'excluded']),
  embedded_in: orNull(id),
  dependencies: listOf(id, 32),
  /** The requirement whose choice also serves this one. */
  confirmation_requirement_id: v.exactOptional(v.nullable(id)),
})
/** A character, a look, a prop or a scene that the video needs. */
export type PromoRequirement = v.InferOutput<typeof requirementSchema>

const coverageItemSchema = v.object({
  requirement_id: id,
  state: v.picklist([
    'not_required',
    'registered_bindable',
    'not_applicable',
    'awaiting_selection',
    'missing_candidate',
    'awaiting_confirmation',
    'confirmed_pending_registration',
  ]),
  required: flag,
  binding_revision: wholeNumber,
})
/** Whether something was chosen for a requirement. */
export type PromoCoverageItem = v.InferOutput<typeof coverageItemSchema>

const selectedAssetSchema = v.object({
  requirement_id: id,
  binding_revision: wholeNumber,
  library_version: versionRef,
  media: listOf(mediaRef, 16),
})
export type PromoSelectedAsset = v.InferOutput<typeof selectedAssetSchema>

/**
 * One asset per requirement: two with the same requirement_id are refused even when their versions
 * differ.
 */
const selectedAssets = (limit = LIMIT) =>
  v.pipe(
    listOf(selectedAssetSchema, limit),
    v.check((assets) => areUnique(assets.map((asset) => asset.requirement_id))),
  )
export const decodePromoSelectedAssets = (value: unknown, limit?: number): PromoSelectedAsset[] =>
  workbenchDecoder(selectedAssets(limit))(value)

/**
 * 'ready' needs a reference and at least one group; the other two states must have neither, so
 * 'pending' with a group_count of 1 is refused.
 */
const promptsSchema = v.pipe(
  v.object({
    state: v.picklist(['waiting-assets', 'pending', 'ready']),
    reference: orNull(versionRef),
    group_count: v.pipe(wholeNumber, v.maxValue(128)),
  }),
  v.check(({ state, reference, group_count: groups }) =>
    state === 'ready' ? reference !== null && groups > 0 : reference === null && groups === 0,
  ),
)

const handoffFields = { expected_handoff_revision: wholeNumber, selection_operations: uniqueIds(LIMIT) }
const optionalFlag = v.optional(flag)

/**
 * When capabilities are missing, the empty default still runs through the object, so the two flags
 * with a default read false and the others stay undefined. A null is refused.
 */
const capabilitiesSchema = v.optional(
  v.object({
    confirm_new_and_save: v.optional(flag, false),
    confirm_character_age: v.optional(flag, false),
    video_start_after_assets: optionalFlag,
    asset_confirmation_snapshot: optionalFlag,
    generated_asset_auto_use: optionalFlag,
    automatic_asset_handoff: optionalFlag,
    automatic_object_assets: optionalFlag,
    person_generation_start: optionalFlag,
    person_numbered_names: optionalFlag,
  }),
  {},
)

const videoStates = v.picklist(['not_started', 'started', 'unknown'])

const workspaceFields = v.object({
  requirements: listOf(requirementSchema, LIMIT),
  coverage: v.object({
    state: v.picklist(['ready', 'incomplete']),
    items: listOf(coverageItemSchema, LIMIT),
    handoff_revision: wholeNumber,
    handoff: orNull(versionRef),
  }),
  operations: listOf(operationSchema, LIMIT),
  /** The whole-batch confirmation that is still running. */
  asset_confirmation_pending: optional(id),
  asset_confirmation_background_pending: onlyTrue,
  asset_confirmation_scope: optional(sha256Digest),
  video_start_request: optional(videoStartRequestSchema),
  /** Rises when the library has changed. */
  catalog_revision: v.exactOptional(v.pipe(v.string(), v.regex(/^(0|[1-9]\d{0,18})$/))),
  character_requests: optional(listOf(characterRequestSchema, 100)),
  video_prompts: optional(promptsSchema),
  generation_progress: v.optional(v.unknown()),
  video_start: v.optional(v.unknown()),
  selected_assets: v.optional(selectedAssets(), []),
  handoff_input: orNull(v.object({ operation_key: optional(id), ...handoffFields })),
  handoff_recovery: orNull(v.object({ operation_key: id, pin_ref: id, ...handoffFields })),
  video_generation: v.optional(v.object({ state: videoStates }), { state: 'unknown' }),
  capabilities: capabilitiesSchema,
})
type Fields = v.InferOutput<typeof workspaceFields>

/** A choice for one requirement can stand for another of the same figure, and of the same age. */
function areLinked({ requirements }: Fields): boolean {
  // If an id occurs twice, the later entry wins in this map; isCovered refuses such a workspace
  // afterwards.
  const byId = new Map(requirements.map((requirement) => [requirement.requirement_id, requirement]))
  return requirements.every((requirement) => {
    const { confirmation_requirement_id: linkedId, kind, entity_ref: entity } = requirement
    if (!linkedId) return true
    const linked = byId.get(linkedId)
    if (!linked || linked.entity_ref !== entity || linked.kind !== kind) return false
    // The linked requirement must point to itself, which keeps links one step long: with 'station'
    // linked to 'umbrella', 'umbrella' must name 'umbrella'.
    if (linked.confirmation_requirement_id !== linkedId) return false
    const age = requirementAgeStage(linked)
    // A linked look needs a known age even when it links to itself; for other kinds the checks
    // above are enough.
    return kind !== 'character_look' || (age !== null && age === requirementAgeStage(requirement))
  })
}

function isCovered({ requirements, coverage, selected_assets: selected }: Fields): boolean {
  const ids = new Set(requirements.map((requirement) => requirement.requirement_id))
  const items = new Map(coverage.items.map((item) => [item.requirement_id, item]))
  // Equal sizes rule out repeats on both sides: 'umbrella' listed twice gives a set of 1 against a
  // length of 2. Together with the subset test below, requirements and coverage items then match
  // one to one.
  const isComplete = ids.size === requirements.length && coverage.items.length === ids.size && items.size === ids.size
  return (
    isComplete &&
    [...items.keys()].every((itemId) => ids.has(itemId)) &&
    selected.every((asset) => {
      const item = items.get(asset.requirement_id)
      // A selection made at another binding revision does not fit its coverage item, and neither
      // does one whose item is in any other state.
      return item?.state === 'registered_bindable' && item.binding_revision === asset.binding_revision
    })
  )
}

function isHandedOver(workspace: Fields): boolean {
  const { coverage, handoff_input: input, handoff_recovery: recovery, video_prompts: prompts } = workspace
  // The input counts for the current handoff revision alone: expecting 2 while coverage is at 3 is
  // refused.
  if (input && input.expected_handoff_revision !== coverage.handoff_revision) return false
  // Recovery and input exclude each other, and recovery belongs to an incomplete coverage.
  if (recovery && (input || coverage.state !== 'incomplete')) return false
  return !prompts || prompts.state === 'waiting-assets' || coverage.state === 'ready'
}

/**
 * The three checks run after the fields have passed, and stop at the first that fails.
 */
const workspaceSchema = v.pipe(
  workspaceFields,
  v.check((workspace) => areLinked(workspace) && isCovered(workspace) && isHandedOver(workspace)),
)

export type PromoWorkspace = Omit<Fields, 'generation_progress' | 'video_start'> & {
  generation_progress?: v.InferOutput<ReturnType<typeof progressOf>>
  video_start?: v.InferOutput<ReturnType<typeof videoStartOf>>
}

/** All that a production needs, what was chosen for it, and how its video is getting on. */
export function decodePromoWorkspace(value: unknown): PromoWorkspace {
  // Takes the two unread parts out, so that the spread below cannot bring them back undecoded.
  const { generation_progress: progress, video_start: start, ...workspace } = workbenchDecoder(workspaceSchema)(value)
  const { state, handoff } = workspace.coverage
  // Progress needs a ready coverage: otherwise null is passed, which no handoff equals, and any
  // progress that came is refused. The start is held to the handoff whatever the state. A part
  // that is missing or null becomes undefined in both cases.
  return {
    ...workspace,
    generation_progress: workbenchDecoder(optional(progressOf(state === 'ready' ? handoff : null)))(progress),
    video_start: workbenchDecoder(optional(videoStartOf(handoff)))(start),
  }
}

/**
 * Stricter than the workspace: coverage must be ready with a handoff, and neither capabilities nor
 * confirm_new_and_save has a default.
 */
const resumeSchema = v.object({
  coverage: v.object({ state: v.literal('ready'), handoff: versionRef, handoff_revision: wholeNumber }),
  video_generation: v.object({ state: videoStates }),
  generation_progress: v.optional(v.unknown()),
  video_start: v.optional(v.unknown()),
  capabilities: v.object({ confirm_new_and_save: flag, automatic_asset_handoff: optionalFlag }),
  video_start_request: optional(videoStartRequestSchema),
})

/** What the server tells of a production whose video can go on at once. */
export function decodePromoResumeEntry(value: unknown) {
  const { generation_progress, video_start, ...entry } = workbenchDecoder(resumeSchema)(value)
  const { handoff } = entry.coverage
  const resumed = {
    ...entry,
    generation_progress: workbenchDecoder(optional(progressOf(handoff)))(generation_progress),
    video_start: workbenchDecoder(optional(videoStartOf(handoff)))(video_start),
  }
  // The custom schema lets everything through, so that a failed canGoOn ends in the same data
  // error as a bad field.
  return workbenchDecoder(
    v.pipe(
      v.custom<typeof resumed>(() => true),
      v.check(canGoOn),
    ),
  )(resumed)

  function canGoOn(): boolean {
    const { state } = entry.video_generation
    // The state 'unknown' is not enough by itself, and 'not_started' needs the automatic handoff
    // flag to be exactly true, so a missing flag counts as no.
    const startsByItself = state === 'not_started' && entry.capabilities.automatic_asset_handoff === true
    return Boolean(resumed.generation_progress || resumed.video_start || state === 'started' || startsByItself)
  }
}
export type PromoResumeEntry = ReturnType<typeof decodePromoResumeEntry>
