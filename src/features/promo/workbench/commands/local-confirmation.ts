/*
 * Valibot schemas for what a creator has confirmed locally, for the batch command made from those
 * confirmations, for the choice generated last and for the asset form. Callers pass unknown data
 * to a validator, which runs it through `workbenchDecoder`. The confirmation and batch validators
 * then give back a clone of their argument instead of the decoded value. A confirmation is a
 * person, an object or a review, and `localConfirmationKey` gives the key under which a later one
 * of the same role or requirement counts as the same.
 */
import * as v from 'valibot'
import { cloneJsonValue } from '@/lib/clone-json-value'
import { sha256Digest, wholeNumber } from '@/lib/decode'
import { id, listOf, mediaRef, optional, text, versionRef, workbenchDecoder } from '../records/fields'
import { prepareViewCommand, sourceResult, sourceReview } from './intent'

const revisions = v.record(id, wholeNumber)
/**
 * Something must have been seen: an empty record fails here, while the plain `revisions` in the
 * batch command lets it pass.
 */
const seenRevisions = v.pipe(
  revisions,
  v.check((seen) => Object.keys(seen).length >= 1 && Object.keys(seen).length <= 2000),
)
const viewRef = v.looseObject({ view_ref: id, view_digest: sha256Digest })

/**
 * Shared by all three kinds. `bindingRevisions` is what the batch builder compares with the
 * workspace, so it has to hold the numbers from the moment of looking, not newer ones.
 */
const commonFields = {
  operationKey: id,
  /** As the creator saw them. */
  bindingRevisions: seenRevisions,
  name: text(),
  /** The view that was seen, and the one that was frozen to be sent. */
  view: optional(viewRef),
  submission: optional(viewRef),
}

const personConfirmation = v.looseObject({
  ...commonFields,
  kind: v.literal('person'),
  roleId: id,
  personId: id,
  imageFingerprint: sha256Digest,
  composition: optional(v.looseObject({ revision: wholeNumber, base: optional(versionRef) })),
  generation: optional(
    v.looseObject({
      operationKey: id,
      preparationRef: id,
      choices: optional(
        v.record(
          id,
          v.union([v.looseObject({ source_library: versionRef }), v.looseObject({ source_result: sourceResult })]),
        ),
      ),
    }),
  ),
})

const assetFields = { ...commonFields, requirementId: id, tileKey: text() }
/**
 * An asset confirmation may rest on its own requirement and nothing else. For `umbrella`, `{
 * umbrella: 0 }` passes, while `{ umbrella: 0, station: 1 }` and `{ station: 1 }` fail. The number
 * itself is not looked at.
 */
const isOfItself = (confirmation: { requirementId: string; bindingRevisions: Record<string, number> }): boolean => {
  const [seen, ...others] = Object.keys(confirmation.bindingRevisions)
  return seen === confirmation.requirementId && others.length === 0
}

const objectConfirmation = v.pipe(
  v.looseObject({
    ...assetFields,
    kind: v.literal('object'),
    imageFingerprint: sha256Digest,
    sourceImage: optional(mediaRef),
    query: optional(
      v.looseObject({
        requirement_id: id,
        library_version: optional(versionRef),
        source_result: optional(sourceResult),
      }),
    ),
  }),
  v.check((confirmation) => isOfItself(confirmation)),
  v.check((confirmation) => {
    const { view, query, submission, requirementId, operationKey } = confirmation
    // Without a query there must be a view or a submission, as `choiceOf` would otherwise have
    // nothing to send.
    if (!query) return Boolean(view || submission)
    // A stored query has no operation key of its own to rely on: the key of the confirmation is
    // put in, and the whole must then be a valid prepare command for this same requirement.
    const command = { ...query, operation_key: operationKey }
    return query.requirement_id === requirementId && v.is(prepareViewCommand, command)
  }),
)

const reviewConfirmation = v.pipe(
  v.looseObject({ ...assetFields, kind: v.literal('review'), review: v.looseObject(sourceReview.entries) }),
  v.check((confirmation) => isOfItself(confirmation)),
)

const confirmationSchema = v.union([personConfirmation, objectConfirmation, reviewConfirmation])
/** An asset or a person that its creator has confirmed on this phone, and that waits to be sent with all the others. */
export type PromoLocalConfirmation = v.InferOutput<typeof confirmationSchema>

/**
 * The decoder is called for its check alone. The clone is taken from the argument, so keys that
 * the loose schemas don't list stay in it.
 */
export function validatePromoLocalConfirmation(confirmation: unknown): PromoLocalConfirmation {
  workbenchDecoder(confirmationSchema)(confirmation)
  return cloneJsonValue(confirmation) as PromoLocalConfirmation
}

/** There is one confirmation for each. */
export const localConfirmationKey = (confirmation: PromoLocalConfirmation): string =>
  confirmation.kind === 'person' ? `person:${confirmation.roleId}` : `asset:${confirmation.requirementId}`

const someRecord = v.looseObject({})
/**
 * The contents of `source`, `view` and `query` are not checked here, merely that they are objects.
 * An asset needs at least one of `view` and `query`.
 */
const choiceSchema = v.union([
  v.looseObject({ kind: v.literal('person'), operation_key: id, role_id: id, source: someRecord }),
  v.looseObject({ kind: v.literal('asset'), operation_key: id, requirement_id: id, view: someRecord }),
  v.looseObject({ kind: v.literal('asset'), operation_key: id, requirement_id: id, query: someRecord }),
])
const snapshotSchema = v.looseObject({
  operation_key: id,
  scope_digest: sha256Digest,
  binding_revisions: revisions,
  handoff_revision: wholeNumber,
  handoff: optional(versionRef),
  choices: listOf(choiceSchema, 2000),
})
/** All choices at once. */
export type PromoAssetSnapshotCommand = v.InferOutput<typeof snapshotSchema>

export function validatePromoAssetSnapshot(command: unknown): PromoAssetSnapshotCommand {
  workbenchDecoder(snapshotSchema)(command)
  return cloneJsonValue(command) as PromoAssetSnapshotCommand
}

/**
 * Told apart by `kind`. Unlike the loose objects above, `v.object` leaves out keys that it doesn't
 * list.
 */
const generatedChoice = v.variant('kind', [
  v.object({ kind: v.literal('person'), operationKey: id, roleId: id }),
  v.object({
    kind: v.literal('result'),
    operationKey: id,
    candidateSetRef: id,
    candidateKey: id,
    bindingRevision: wholeNumber,
  }),
])
/** What was made last, and is therefore the choice. */
export type PromoGeneratedChoice = v.InferOutput<typeof generatedChoice>
export const validatePromoGeneratedChoice = workbenchDecoder(generatedChoice)

const assetForm = v.object({ description: text(2000), city: text(40), year: text(4), era: text(20) })
export type PromoAssetForm = v.InferOutput<typeof assetForm>
export const validatePromoAssetForm = workbenchDecoder(assetForm)
