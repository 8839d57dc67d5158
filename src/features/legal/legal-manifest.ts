import * as v from 'valibot'
import type { DeepReadonly } from 'vue'
import { filledText, sha256Digest } from '@/lib/decode'

export const legalKindSchema = v.picklist([
  'privacy_policy',
  'user_agreement',
  'privacy_brief',
  'personal_information_collection',
])

export type LegalDocumentKind = v.InferOutput<typeof legalKindSchema>

/** What a user confirms. A set without both is not taken over. */
export const CONFIRMED_KINDS = ['privacy_policy', 'user_agreement'] as const satisfies LegalDocumentKind[]

const instantSchema = v.pipe(v.string(), v.check(isStrictUtcInstant))

const approvalSchema = v.pipe(
  v.object({ approvedBy: filledText('approvedBy'), approvedAt: instantSchema, effectiveAt: instantSchema }),
  v.check(({ approvedAt, effectiveAt }) => Date.parse(effectiveAt) >= Date.parse(approvedAt)),
)

const entrySchema = v.pipe(
  v.object({
    kind: legalKindSchema,
    version: filledText('version'),
    status: v.literal('effective'),
    documentPath: v.string(),
    sha256: sha256Digest,
    approval: approvalSchema,
  }),
  v.check(({ kind, version, documentPath }) => documentPath === `documents/${kind}/${version}.json`),
)

const manifestFields = {
  schemaVersion: v.literal(1),
  documents: v.pipe(
    v.array(v.looseObject({ kind: v.string() })),
    // Newer versions of the app may have more documents.
    v.filterItems(({ kind }) => v.is(legalKindSchema, kind)),
    v.array(entrySchema),
    v.check((entries) => new Set(entries.map(({ kind }) => kind)).size === entries.length),
  ),
}

const manifestSchema = v.object(manifestFields)

const IDENTIFIER = /^[A-Za-z0-9][\w.-]{0,63}$/

const fullManifestSchema = v.pipe(
  v.object({
    ...manifestFields,
    consent: v.object({
      version: v.pipe(v.string(), v.regex(IDENTIFIER)),
      requiresConfirmation: v.boolean(),
    }),
  }),
  v.check(({ documents }) => CONFIRMED_KINDS.every((kind) => documents.some((entry) => entry.kind === kind))),
  v.check(({ documents }) => documents.every(({ version }) => IDENTIFIER.test(version))),
)

export type LegalApproval = DeepReadonly<v.InferOutput<typeof approvalSchema>>
export type LegalManifestEntry = DeepReadonly<v.InferOutput<typeof entrySchema>>
/** Names the one effective version of each document, with the digest of its content. */
export type LegalManifest = DeepReadonly<v.InferOutput<typeof manifestSchema>>
/** As it is served and stored. Whether somebody must confirm is asked of the server, not read from here. */
export type FullLegalManifest = DeepReadonly<v.InferOutput<typeof fullManifestSchema>>

/** ISO 8601 in UTC, to the second or the millisecond, and a point in time that exists. */
export function isStrictUtcInstant(text: string): boolean {
  if (!/^\d{4}-\d\d-\d\dT\d\d:\d\d:\d\d(\.\d{3})?Z$/.test(text)) return false
  const time = Date.parse(text)
  return !Number.isNaN(time) && new Date(time).toISOString() === text.replace(/:(\d\d)Z$/, ':$1.000Z')
}

export function parseLegalManifest(value: unknown): LegalManifest | null {
  const result = v.safeParse(manifestSchema, value)
  return result.success ? result.output : null
}

/** Refuses a set of which a part is not in force yet. */
export function parseRemoteLegalManifest(value: unknown, now: number): FullLegalManifest | null {
  const result = v.safeParse(fullManifestSchema, value)
  if (!result.success) return null
  const isInForce = result.output.documents.every(({ approval }) => Date.parse(approval.effectiveAt) <= now)
  return isInForce ? result.output : null
}
