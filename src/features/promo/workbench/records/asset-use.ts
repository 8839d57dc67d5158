/*
 * Decodes what the server says about library candidates, selections, views to confirm, and the use
 * of a confirmed asset. Schemas first settle the shape of the fields; for views and uses, checks
 * across fields follow, because a state is only believable together with the phase, digests and
 * versions that belong to it. The types are inferred from the field schemas, so these cross-field
 * rules don't show in them.
 */
import * as v from 'valibot'
import { sha256Digest, wholeNumber } from '@/lib/decode'
import {
  areUnique,
  creationMode,
  filledUpTo,
  flag,
  id,
  listOf,
  mediaRef,
  optional,
  orNull,
  requirementKind,
  text,
  versionRef,
  workbenchDecoder,
} from './fields'

const candidatePageSchema = v.object({
  items: listOf(
    v.object({
      id,
      kind: text(32),
      display_name: text(200),
      revision: text(20),
      applicability: v.picklist(['unknown', 'matching_identity', 'not_applicable']),
      authorization: v.picklist(['unavailable', 'readable']),
      library_version: orNull(versionRef),
      media: listOf(mediaRef, 16),
      creation_mode: creationMode,
    }),
    50,
  ),
  next_cursor: orNull(text(4096)),
})
/** Assets of one's own library that would fit a requirement. */
export type PromoCandidatePage = v.InferOutput<typeof candidatePageSchema>
export const decodePromoCandidatePage = workbenchDecoder(candidatePageSchema)

/**
 * The kind may be absent and the pin, asset version and binding revision null, whatever the state;
 * nothing here ties them together.
 */
const selectionSchema = v.object({
  operation_key: id,
  state: v.picklist(['pending', 'registered_bindable', 'ready', 'unbound']),
  kind: optional(v.picklist(['confirm', 'bind', 'publish'])),
  pin_ref: orNull(id),
  asset_version: orNull(versionRef),
  binding_revision: orNull(wholeNumber),
})
/** What became of a choice, or of handing all choices over. */
export type PromoSelection = v.InferOutput<typeof selectionSchema>
export const decodePromoSelection = workbenchDecoder(selectionSchema)

const AGE_USE = 'promo-character-age-use.v1'
const LIBRARY_USE = 'promo-personal-library-use.v1'

const relations = listOf(v.object({ role: id, asset_version_ref: id, content_digest: sha256Digest }), 32)
/**
 * Digest, subject and issue code may be null at this stage. What a ready view must have is
 * enforced afterwards by isWhole. Requirement ids among the dependencies have to be unique, so one
 * requirement can't appear with two versions.
 */
const viewFields = v.object({
  view_ref: id,
  state: v.picklist(['pending', 'ready', 'blocked']),
  phase: v.picklist(['preparing', 'view_ready', 'blocked']),
  view_digest: orNull(sha256Digest),
  requirement_id: id,
  expected_binding_revision: wholeNumber,
  origin: v.picklist(['new_result', 'library']),
  save_to_personal_library: flag,
  purpose_version: v.picklist([LIBRARY_USE, AGE_USE]),
  source: v.object({ work_id: id, version_id: id, title: filledUpTo() }),
  dependencies: v.pipe(
    listOf(
      v.object({
        requirement_id: id,
        kind: requirementKind,
        definition: filledUpTo(),
        asset_version: versionRef,
        binding_revision: wholeNumber,
      }),
      64,
    ),
    v.check((dependencies) => areUnique(dependencies.map((dependency) => dependency.requirement_id))),
  ),
  subject: orNull(
    v.object({
      schema_version: v.literal('recognition-subject.v1'),
      canonical_version: v.literal('canonical-v1'),
      project_id: id,
      subject_ref: id,
      look_ref: orNull(id),
      kind: requirementKind,
      definition: text(),
      media: listOf(mediaRef, 16),
      relations,
      dependencies: relations,
    }),
  ),
  subject_digest: orNull(sha256Digest),
  issue_code: orNull(text(128)),
  character: optional(
    v.object({
      name: filledUpTo(200),
      age_stage: filledUpTo(),
      identity_definition: filledUpTo(),
      requirement_ids: v.pipe(
        listOf(id, 2000),
        v.check((ids) => areUnique(ids)),
      ),
    }),
  ),
})
/** One candidate as its author will see and confirm it. */
export type PromoUseView = v.InferOutput<typeof viewFields>

/**
 * Ties the purpose to the origin, the save flag and the character. These rules hold in every
 * state, except the last, which concerns ready views of the age purpose.
 */
function isForItsPurpose(view: PromoUseView): boolean {
  const { purpose_version: purpose, origin, character, subject, state } = view
  const isOfAge = purpose === AGE_USE
  // True when a new result is to be saved or a library asset is not. A new result with the flag
  // off therefore fails under either purpose; a library asset with the flag on passes only under
  // the age purpose.
  const isSaved = view.save_to_personal_library === (origin === 'new_result')
  if (!isSaved && !(isOfAge && origin === 'library')) return false
  // The character has to be there for the age purpose and must be absent for the other.
  if (isOfAge !== Boolean(character)) return false
  if (character && !character.requirement_ids.includes(view.requirement_id)) return false
  // A ready age view needs a character look with at least one picture; while it is pending or
  // blocked, the subject may still be null.
  return !isOfAge || state !== 'ready' || (subject?.kind === 'character_look' && subject.media.length > 0)
}

/** Only what is whole can be confirmed: with pictures, each in a role of its own, and with all that it rests on. */
function isWhole({ state, phase, view_digest, subject_digest, subject, dependencies }: PromoUseView): boolean {
  // Views that aren't ready pass unchecked, so their digests and subject can't be relied on.
  if (state !== 'ready') return true
  // A definition of nothing but spaces counts as missing.
  if (phase !== 'view_ready' || !view_digest || !subject_digest || !subject?.definition.trim()) return false
  const roles = subject.media.map(({ role }) => role)
  // A character identity may come without pictures. If it has some, they need distinct roles like
  // those of any other subject.
  const needsPicture = subject.kind !== 'character_identity'
  if ((needsPicture && roles.length === 0) || roles.includes(undefined) || !areUnique(roles)) return false
  // Reference and digest are joined, so the same asset with other content counts as a different
  // version. If the view depends on a:1 and b:2, the subject must name exactly these two: leaving
  // out b:2 fails, and so does adding c:3. A version named in both of the subject's lists counts
  // once.
  const wanted = new Set(dependencies.map(({ asset_version: { ref, sha256: digest } }) => `${ref}:${digest}`))
  const named = new Set(
    [...subject.relations, ...subject.dependencies].map((one) => `${one.asset_version_ref}:${one.content_digest}`),
  )
  return wanted.size === named.size && [...wanted].every((version) => named.has(version))
}

/**
 * The check gets to run only on a view whose fields have the right types, which is why both
 * functions can read them without guarding.
 */
export const useViewSchema = v.pipe(
  viewFields,
  v.check((view) => isForItsPurpose(view) && isWhole(view)),
)
export const decodePromoUseView = workbenchDecoder(useViewSchema)

/** How far the use of an asset has come. */
export const usePhase = v.picklist([
  'intent_recorded',
  'saving',
  'saved',
  'preparing',
  'confirming',
  'binding',
  'completed',
  'unbound',
])

const useFields = v.object({
  operation_key: id,
  view_ref: id,
  state: v.picklist(['pending', 'blocked', 'completed', 'unbound']),
  requirement_id: orNull(id),
  phase: usePhase,
  saved_to_library: flag,
  library_version: orNull(versionRef),
  asset_version: orNull(versionRef),
  binding_revision: orNull(wholeNumber),
  issue_code: orNull(text(128)),
  continuation: optional(
    v.object({ state: v.picklist(['pending', 'blocked', 'completed']), issue_code: orNull(text(128)) }),
  ),
})
/** How far the server is with taking a confirmed candidate. */
export type PromoAssetUse = v.InferOutput<typeof useFields>

/**
 * Refuses a use whose claims lack their evidence: saved without a library version, or completed
 * without the versions and revision of the binding.
 */
function isSettled(use: PromoAssetUse): boolean {
  // Holds in every state, so even a pending use that says it is saved must name the library
  // version.
  if (use.saved_to_library && !use.library_version) return false
  // Compared with null because revision 0 is a valid binding and would fail a plain truth test.
  const isBound = use.library_version && use.asset_version && use.binding_revision !== null
  // Works one way only: state 'completed' demands phase 'completed', but a pending use in that
  // phase is accepted.
  return use.state !== 'completed' || (use.phase === 'completed' && Boolean(isBound))
}

export const assetUseSchema = v.pipe(useFields, v.check(isSettled))
export const decodePromoAssetUse = workbenchDecoder(assetUseSchema)
