import * as v from 'valibot'
import type { DeepReadonly } from 'vue'
import { decodeOrNull, filledText, nonEmpty } from '@/lib/decode'
import { BUILTIN_LEGAL_DOCUMENTS, BUILTIN_LEGAL_MANIFEST } from './builtin-documents'
import {
  legalKindSchema,
  parseLegalManifest,
  type LegalApproval,
  type LegalDocumentKind,
  type LegalManifest,
} from './legal-manifest'

const filledList = <Schema extends v.GenericSchema>(schema: Schema) => v.pipe(v.array(schema), v.minLength(1))

const headingSchema = v.object({ type: v.literal('heading'), level: v.picklist([1, 2, 3]), text: v.string() })

const runSchema = v.object({
  text: nonEmpty,
  strong: v.exactOptional(v.boolean()),
})

const paragraphSchema = v.pipe(
  v.object({ type: v.literal('paragraph'), text: v.string(), segments: v.exactOptional(filledList(runSchema)) }),
  v.check(({ text, segments }) => !segments || segments.map((run) => run.text).join('') === text),
)

const listSchema = v.object({ type: v.literal('list'), items: filledList(v.string()) })

const tableSchema = v.pipe(
  v.object({
    type: v.literal('table'),
    columns: filledList(v.string()),
    rows: filledList(v.array(v.string())),
  }),
  v.check(({ columns, rows }) => rows.every((row) => row.length === columns.length)),
)

const fileSchema = v.object({
  schemaVersion: v.literal(1),
  kind: legalKindSchema,
  version: filledText('version'),
  blocks: filledList(v.unknown()),
})
const blockSchema = v.variant('type', [headingSchema, paragraphSchema, listSchema, tableSchema])
const documentSchema = v.object({ ...fileSchema.entries, blocks: filledList(blockSchema) })

const KNOWN_BLOCKS = ['heading', 'paragraph', 'list', 'table']
const newerBlockSchema = v.object({
  type: v.pipe(
    nonEmpty,
    v.check((type) => !KNOWN_BLOCKS.includes(type)),
  ),
})
/** Of a newer version of the app: all that this one knows is whole, but there are other kinds of blocks, too. */
const newerSchema = v.object({ blocks: v.array(v.union([blockSchema, newerBlockSchema])) })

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
      /** "document_unreadable": only newer versions of the app can show it. The web has it, too. */
      readonly reasonCode: 'manifest_invalid' | 'no_effective_document' | 'document_invalid' | 'document_unreadable'
    }

/**
 * The document of a kind, if it is whole: one block that can't be read makes all of it unavailable. Digests are not looked at here;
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
  const file = decodeOrNull(fileSchema, files[entry.documentPath])
  if (file?.kind !== kind || file.version !== entry.version) {
    return { status: 'unavailable', reasonCode: 'document_invalid' }
  }
  const document = decodeOrNull(documentSchema, file)
  if (!document) {
    return { status: 'unavailable', reasonCode: v.is(newerSchema, file) ? 'document_unreadable' : 'document_invalid' }
  }
  return { status: 'available', document: { ...document, approval: entry.approval } }
}
