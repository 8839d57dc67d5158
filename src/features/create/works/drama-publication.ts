/*
 * Decodes the publication record of a drama and refuses it as a whole when its parts don't fit
 * together. The shape is checked field by field, then two rules compare fields with each other. A
 * caller gets the record, undefined for none, or null for one that failed.
 */
import * as v from 'valibot'
import { filled, wholeNumber } from '@/lib/decode'

const textOrNull = v.nullable(v.string())

/**
 * An empty `coverSource` becomes null, so readers have one value for an unknown source.
 */
const releaseSummarySchema = v.object({
  releaseId: filled,
  versionId: filled,
  revision: wholeNumber,
  preset: filled,
  title: textOrNull,
  intro: textOrNull,
  coverUrl: textOrNull,
  coverMediaId: textOrNull,
  publishedAt: textOrNull,
  coverSource: v.pipe(
    v.nullable(v.picklist(['', 'ai', 'upload'])),
    v.transform((source) => source || null),
  ),
  tags: v.array(v.string()),
})
/** A version of a drama that is, or may be, online. */
export type ReleaseSummary = v.InferOutput<typeof releaseSummarySchema>

const candidateSchema = v.object({
  versionId: filled,
  submissionId: filled,
  reasonCode: textOrNull,
  reasonText: textOrNull,
  state: v.picklist(['queued', 'claimed', 'approved', 'rejected', 'withdrawn']),
})

const capabilities = v.object({
  canEdit: v.boolean(),
  canSubmit: v.boolean(),
  canRestore: v.boolean(),
  canDelist: v.boolean(),
  canPremiere: v.boolean(),
  canPublish: v.boolean(),
})

/**
 * The second rule ties `canRestore` to a drama that its author took down, with an approved version
 * left and nothing online.
 */
const publicationSchema = v.pipe(
  v.object({
    schemaVersion: v.literal(1),
    revision: v.pipe(wholeNumber, v.minValue(1)),
    workStatus: v.picklist(['draft', 'reviewing', 'rejected', 'approved', 'scheduled', 'published', 'delisted']),
    firstPublishedAt: textOrNull,
    online: v.nullable(releaseSummarySchema),
    currentApproved: v.nullable(releaseSummarySchema),
    candidate: v.nullable(candidateSchema),
    delistKind: v.picklist(['none', 'author', 'platform', 'legacy_unknown']),
    delistReason: textOrNull,
    suppressionRevision: wholeNumber,
    hasUnsubmittedChanges: v.boolean(),
    capabilities,
  }),
  // A record that contradicts itself would offer what the server refuses.
  v.check(({ online, currentApproved, workStatus, delistKind }) => {
    // With nothing online, "delisted" passes and "published" fails. With release "r2" online, the
    // approved release must be "r2" as well, the status "published" and the delisting "none".
    if (!online) return workStatus !== 'published'
    // A missing approved release gives undefined here, which equals no release id.
    const isApproved = currentApproved?.releaseId === online.releaseId
    return isApproved && workStatus === 'published' && delistKind === 'none'
  }),
  v.check(
    (publication) =>
      !publication.capabilities.canRestore ||
      (publication.delistKind === 'author' && publication.currentApproved !== null && publication.online === null),
  ),
)

/** How far a drama has come, as the server tells it. */
export type WorkPublication = v.InferOutput<typeof publicationSchema>

/** Undefined: there is none. Null: it can't be trusted. */
export function decodeWorkPublication(value: unknown): WorkPublication | null | undefined {
  // Absence is told apart from damage before the schema runs, which would refuse both alike.
  if (value === undefined || value === null) return undefined
  const decoded = v.safeParse(publicationSchema, value)
  return decoded.success ? decoded.output : null
}
