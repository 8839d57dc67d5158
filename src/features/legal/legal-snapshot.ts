import { isObjectRecord } from '@/lib/object-record'
import { legalDocumentDigest } from './legal-digest'
import { checkLegalDocument, type LegalDocumentFiles, type LegalDocumentState } from './legal-document'
import { parseRemoteLegalManifest, type FullLegalManifest, type LegalDocumentKind } from './legal-manifest'

/** A complete, verified set. It is replaced as a whole and never changed in place. */
export interface LegalSnapshot {
  readonly manifest: FullLegalManifest
  readonly documents: LegalDocumentFiles
  readonly source: 'bundled' | 'cache' | 'remote'
  readonly refreshing: boolean
  /** The last refresh brought nothing; this set stays in force. */
  readonly refreshFailed: boolean
}

/** Gives null unless every document is there, and is the very one that the manifest names. */
export function verifyLegalSnapshot(
  manifestValue: unknown,
  documents: unknown,
  source: LegalSnapshot['source'],
  now: number,
): LegalSnapshot | null {
  const manifest = parseRemoteLegalManifest(manifestValue, now)
  if (!manifest || !isObjectRecord(documents)) return null
  const snapshot: LegalSnapshot = { manifest, documents, source, refreshing: false, refreshFailed: false }
  const isVerified = manifest.documents.every(({ kind, documentPath, sha256 }) => {
    if (!(documentPath in documents) || legalDocumentDigest(documents[documentPath]) !== sha256) return false
    const state = documentInSnapshot(snapshot, kind)
    return state.status === 'available' || state.reasonCode === 'document_unreadable'
  })
  return isVerified ? snapshot : null
}

export function documentInSnapshot(
  { manifest: { schemaVersion, documents: entries }, documents }: LegalSnapshot,
  kind: LegalDocumentKind,
): LegalDocumentState {
  return checkLegalDocument(kind, { schemaVersion, documents: entries }, documents)
}
