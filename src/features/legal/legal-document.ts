import * as v from 'valibot'
import type { DeepReadonly } from 'vue'
import { filledText, nonEmpty } from '@/lib/decode'
import { BUILTIN_LEGAL_DOCUMENTS, BUILTIN_LEGAL_MANIFEST } from './builtin-documents'
import {
  legalKindSchema,
  parseLegalManifest,
  type LegalApproval,
  type LegalDocumentKind,
  type LegalManifest,
} from './legal-manifest'

const filledList = <Schema extends v.GenericSchema>(schema: Schema) => v.pipe(v.array(schema), v.minLength(1))

const headingSchema = v.strictObject({ type: v.literal('heading'), level: v.picklist([1, 2, 3]), text: v.string() })

const runSchema = v.strictObject({
  text: nonEmpty,
  strong: v.exactOptional(v.boolean()),
})

const paragraphSchema = v.pipe(
  v.strictObject({ type: v.literal('paragraph'), text: v.string(), segments: v.exactOptional(filledList(runSchema)) }),
  v.check(({ text, segments }) => !segments || segments.map((run) => run.text).join('') === text),
)

const listSchema = v.strictObject({ type: v.literal('list'), items: filledList(v.string()) })

const tableSchema = v.pipe(
  v.strictObject({
    type: v.literal('table'),
    columns: filledList(v.string()),
    rows: filledList(v.array(v.string())),
  }),
  v.check(({ columns, rows }) => rows.every((row) => row.length === columns.length)),
)

const documentSchema = v.strictObject({
  schemaVersion: v.literal(1),
  kind: legalKindSchema,
  version: filledText('version'),
  blocks: filledList(v.variant('type', [headingSchema, paragraphSchema, listSchema, tableSchema])),
})

export type LegalRun = DeepReadonly<v.InferOutput<typeof runSchema>>
export type LegalHeading = DeepReadonly<v.InferOutput<typeof headingSchema>>
export type LegalParagraph = DeepReadonly<v.InferOutput<typeof paragraphSchema>>
export type LegalTable = DeepReadonly<v.InferOutput<typeof tableSchema>>
export type LegalDocument = DeepReadonly<v.InferOutput<typeof documentSchema>> & { readonly approval: LegalApproval }
export type LegalBlock = LegalDocument['blocks'][number]

/** The files of a set as they were received, by the path that the manifest gives them. */
export type LegalDocumentFiles = Readonly<Record<string, unknown>>

export type LegalDocumentState =
  | { readonly status: 'available'; readonly document: LegalDocument }
  | {
      readonly status: 'unavailable'
      readonly reasonCode: 'manifest_invalid' | 'no_effective_document' | 'document_invalid'
    }

/**
 * The document of a kind, if it is whole: one faulty block makes all of it unavailable. Digests are not looked at here;
 * they are checked when a set is taken over.
 */
export function checkLegalDocument(
  kind: LegalDocumentKind,
  manifest: LegalManifest = BUILTIN_LEGAL_MANIFEST,
  files: LegalDocumentFiles = BUILTIN_LEGAL_DOCUMENTS,
): LegalDocumentState {
  const entries = parseLegalManifest(manifest)?.documents
  if (!entries) return { status: 'unavailable', reasonCode: 'manifest_invalid' }
  const entry = entries.find((candidate) => candidate.kind === kind)
  if (!entry) return { status: 'unavailable', reasonCode: 'no_effective_document' }
  const result = v.safeParse(documentSchema, files[entry.documentPath])
  const isWanted = result.success && result.output.kind === kind && result.output.version === entry.version
  if (!isWanted) return { status: 'unavailable', reasonCode: 'document_invalid' }
  return { status: 'available', document: { ...result.output, approval: entry.approval } }
}
