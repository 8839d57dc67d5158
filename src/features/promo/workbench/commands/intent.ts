/*
 * Describes the actions a creator can ask of the workbench and checks an intent before it is
 * written down or sent. The action selects the command schema; most commands are strict, with
 * added checks where fields depend on each other. The types are inferred from the schemas, so a
 * changed field reaches the code that uses them. validatePromoWorkbenchIntent is the way in, while
 * the exported schemas can also be used by themselves.
 */
import * as v from 'valibot'
import { cloneJsonValue } from '@/lib/clone-json-value'
import { sha256Digest, wholeNumber } from '@/lib/decode'
import { isObjectRecord } from '@/lib/object-record'
import { filledUpTo, id, listOf, optional, uniqueIds, versionRef, workbenchDecoder } from '../records/fields'

/** A candidate of a generation. */
export const sourceResult = v.object({ operation_key: id, candidate_set_ref: id, candidate_key: id })
/** An item of a package that was looked through. */
export const sourceReview = v.object({ package_ref: id, item_ref: id, subject_digest: sha256Digest })
/** A look of a character that was prepared. */
const sourceCharacter = v.object({ request_ref: id, prepared_ref: id, package_digest: sha256Digest })
/**
 * Used for generated, saved and prepared descriptions alike. One of nothing but spaces is refused.
 */
const description = filledUpTo(2000)

/**
 * Null counts as not given, so a field set to null is no source in the counts below.
 */
const isGiven = (value: unknown): boolean => value !== undefined && value !== null
const countGiven = (...values: unknown[]): number => values.filter(isGiven).length

/** What is wanted of the workbench goes out as it stands here, so it has no other field than these. */
const generate = v.pipe(
  v.strictObject({
    operation_key: id,
    requirement_id: id,
    description,
    expected_task_revision: optional(wholeNumber),
    parent_operation_key: optional(id),
    library_version: optional(versionRef),
    source_result: optional(sourceResult),
    source_upload: optional(id),
    use_on_success: v.exactOptional(v.literal(true)),
    expected_binding_revision: v.exactOptional(v.literal(0)),
  }),
  v.check((command) => {
    const { source_upload: upload, source_result: result, library_version: version } = command
    // Either field calls for the other. With use_on_success alone the revision is undefined, not
    // 0, and the command is refused; revision 1 already fails at the literal.
    const isUsed = 'use_on_success' in command || 'expected_binding_revision' in command
    // The first result is taken for a requirement that has nothing yet, and comes from the description alone.
    if (isUsed && !(command.use_on_success && command.expected_binding_revision === 0 && !result && !version)) {
      return false
    }
    // At most one of upload, result and version may be the base, and none is fine too. A result
    // must come from the parent operation: with operation_key 'earlier', parent_operation_key has
    // to be 'earlier' as well.
    return (
      countGiven(upload, result, version) <= 1 && (!result || command.parent_operation_key === result.operation_key)
    )
  }),
)

/**
 * Saves either a result or a description. Neither gives a count of 0 and both give 2, and the
 * check accepts just 1.
 */
const save = v.pipe(
  v.strictObject({
    operation_key: id,
    requirement_id: id,
    source_result: optional(sourceResult),
    identity_description: optional(description),
  }),
  v.check((command) => countGiven(command.source_result, command.identity_description) === 1),
)

/**
 * Always starts from a library version, so it needs no count of sources as prepare-view does.
 */
const prepare = v.strictObject({
  operation_key: id,
  requirement_id: id,
  library_version: versionRef,
  expected_binding_revision: wholeNumber,
  dependency_evidence_refs: optional(listOf(id, 64)),
  asset_version: optional(versionRef),
  check: optional(versionRef),
})

/**
 * The endpoints derive their tile query type from this command by leaving out operation_key, so a
 * field added here becomes part of that query as well.
 */
export const prepareViewCommand = v.pipe(
  v.strictObject({
    operation_key: id,
    requirement_id: id,
    expected_binding_revision: wholeNumber,
    source_result: optional(sourceResult),
    source_review: optional(sourceReview),
    source_character: optional(sourceCharacter),
    identity_description: optional(description),
    library_version: optional(versionRef),
    asset_version: optional(versionRef),
    check: optional(versionRef),
  }),
  v.check((command) => {
    const { source_result, source_review, source_character, identity_description, library_version } = command
    const hasVersion = isGiven(command.asset_version)
    const sources = countGiven(source_result, source_review, source_character, identity_description, library_version)
    // Exactly one source, asset version and check as a pair, and the pair only beside a library
    // version. A library version with an asset version but no check has one source, yet fails
    // because true is compared with false. A source result with the full pair fails at the last
    // condition.
    return sources === 1 && hasVersion === isGiven(command.check) && (!hasVersion || isGiven(library_version))
  }),
)

/**
 * The revision has to be a whole number from zero up; -1 is refused.
 */
const resume = v.strictObject({ operation_key: id, resume_key: id, expected_run_revision: wholeNumber })
const select = v.strictObject({ operation_key: id, prepared_ref: id, package_digest: sha256Digest })
const use = v.strictObject({ operation_key: id, view_ref: id, view_digest: optional(sha256Digest) })
/**
 * The operations must differ from each other: ['a', 'b'] passes, ['a', 'a'] does not.
 */
const handoff = v.strictObject({
  operation_key: id,
  expected_handoff_revision: wholeNumber,
  selection_operations: uniqueIds(),
})

/** What a creator wants of the workbench, written down before it is sent. */
const intentSchema = v.variant('action', [
  v.looseObject({ action: v.literal('generate'), command: generate }),
  v.looseObject({ action: v.literal('save'), command: save }),
  v.looseObject({ action: v.literal('prepare'), command: prepare }),
  v.looseObject({ action: v.literal('prepare-view'), command: prepareViewCommand }),
  v.looseObject({ action: v.literal('resume'), command: resume }),
  v.looseObject({
    action: v.literal('select'),
    command: select,
    kind: v.picklist(['confirm', 'bind']),
    canonicalKey: optional(id),
    pinRef: optional(id),
  }),
  v.object({ action: v.literal('use'), command: use, canonicalKey: optional(id) }),
  v.looseObject({ action: v.literal('handoff'), command: handoff, pinRef: optional(id) }),
])

export type PromoWorkbenchIntent = v.InferOutput<typeof intentSchema>
export type PromoPrepareViewCommand = v.InferOutput<typeof prepareViewCommand>
export type PromoSourceResult = v.InferOutput<typeof sourceResult>

/**
 * Throws the workbench's data error when the action is unknown or its command does not fit.
 */
export function validatePromoWorkbenchIntent(intent: unknown): PromoWorkbenchIntent {
  // The check runs for every action, but its output is returned just for 'use', whose schema drops
  // unknown fields beside the command. Other actions return a clone of the input, so fields beside
  // their command stay.
  const checked = workbenchDecoder(intentSchema)(intent)
  // It is sent as it was written, nulls and all.
  return checked.action === 'use' || !isObjectRecord(intent)
    ? checked
    : (cloneJsonValue(intent) as PromoWorkbenchIntent)
}
