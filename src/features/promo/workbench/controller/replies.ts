/*
 * Checks what the server answers to saving and preparing a candidate, and turns uses and
 * selections that are already decoded into confirmation snapshots. The decoders judge the shape of
 * a single reply, while requireSame compares values across a reply and the command behind it. Both
 * observe functions stamp Date.now() themselves, so a snapshot tells when it was built, not when
 * the server changed its state.
 */
import * as v from 'valibot'
import { sha256Digest } from '@/lib/decode'
import type { PromoAssetUse, PromoSelection } from '../records/asset-use'
import { id, listOf, mediaRef, text, versionRef, workbenchDecoder } from '../records/fields'
import { workbenchDataError } from '../workbench-error'
import type { PromoConfirmationSnapshot } from './recovery-record'

const saveSchema = v.object({
  state: v.literal('awaiting_confirmation'),
  requirement_id: id,
  library_version: versionRef,
})
/** A candidate that was put into the library. */
export type PromoSavedCandidate = v.InferOutput<typeof saveSchema>
export const decodeSavedCandidate = workbenchDecoder(saveSchema)

/**
 * The strict tuple takes exactly one item, so an empty list fails just as a second item does. The
 * package's name stands twice in a reply, and the check refuses one where package_ref and
 * package.id differ.
 */
const packageSchema = v.pipe(
  v.object({
    prepared_ref: id,
    package_ref: id,
    package_digest: sha256Digest,
    request_digest: sha256Digest,
    package: v.object({
      id,
      items: v.strictTuple([
        v.object({
          item_ref: id,
          subject: v.object({ kind: text(32), definition: text(), media: listOf(mediaRef, 16) }),
        }),
      ]),
    }),
  }),
  v.check(({ package_ref: ref, package: { id: named } }) => ref === named),
)
export type PromoPreparedPackage = v.InferOutput<typeof packageSchema>
export const decodePreparedPackage = workbenchDecoder(packageSchema)

const pendingSchema = v.object({ state: v.literal('pending') })
/**
 * Gives false instead of throwing. Further fields beside the state don't matter, as v.object
 * ignores unknown keys.
 */
export const isPendingReply = (reply: unknown): boolean => v.is(pendingSchema, reply)

/** An answer to another question than the one that was asked counts for nothing. */
export function requireSame(...pairs: readonly (readonly [unknown, unknown])[]): void {
  // Compares by identity: null and undefined differ, and two equal arrays do too, so lists have to
  // be turned into strings first.
  if (pairs.some(([one, other]) => one !== other)) throw workbenchDataError()
}

export const observeUse = (use: PromoAssetUse): PromoConfirmationSnapshot => ({
  action: 'use',
  operationKey: use.operation_key,
  observedAt: Date.now(),
  state: use.state,
  viewRef: use.view_ref,
  phase: use.phase,
  saved_to_library: use.saved_to_library,
  issue_code: use.issue_code,
})

export const observeSelection = (
  action: 'select' | 'handoff',
  selection: PromoSelection,
  kind: 'confirm' | 'bind' | 'publish' = selection.kind ?? 'confirm',
): PromoConfirmationSnapshot => ({
  action,
  kind,
  operationKey: selection.operation_key,
  observedAt: Date.now(),
  state: selection.state,
})
