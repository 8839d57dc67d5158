/*
 * Decodes a request to approve how a character looks, together with the package currently prepared
 * for it, if there is one. The request part describes the character; the current part carries the
 * references, digest and state of that package, and is null while there is none.
 */
import * as v from 'valibot'
import { sha256Digest } from '@/lib/decode'
import { id, listOf, mediaRef, orNull, text, workbenchDecoder } from './fields'

/**
 * The role is set after the spread so that it replaces the one from mediaRef: here each picture
 * must have a role.
 */
const subjectSchema = v.object({
  kind: v.picklist(['character_identity', 'character_look']),
  definition: text(),
  media: listOf(v.object({ ...mediaRef.entries, role: id }), 16),
})

/**
 * A package in current holds exactly one item, so its subject can be read from items[0] without a
 * length test.
 */
export const characterRequestSchema = v.object({
  request_ref: id,
  request_digest: sha256Digest,
  requirement_id: orNull(id),
  source_requirement_id: orNull(id),
  age_stage: orNull(text(64)),
  request: v.object({
    title: text(200),
    character_ref: id,
    period: text(),
    additions: text(),
    profile: v.object({ text: text(16_000) }),
  }),
  current: orNull(
    v.object({
      prepared_ref: id,
      package_ref: id,
      package_digest: sha256Digest,
      state: v.picklist(['waiting', 'accepted', 'feedback', 'registered']),
      evidence_ref: orNull(id),
      feedback: text(),
      command: v.object({ package: v.object({ items: v.strictTuple([v.object({ subject: subjectSchema })]) }) }),
    }),
  ),
})

/** The look of a character that its author is asked to approve. */
export type PromoCharacterRequest = v.InferOutput<typeof characterRequestSchema>
export const decodePromoCharacterRequest = workbenchDecoder(characterRequestSchema)
