/*
 * Holds the built-in texts against what the rest of the app says: their digests against the
 * manifest, the operator's name and e-mail address against the constants, and the privacy policy's
 * tables against the wallets on offer.
 */
import { expect, it } from 'vitest'
import { WALLETS } from '@/features/wallet/payments/wallets'
import privacyPolicy from './documents/privacy_policy.json'
import { BUILTIN_LEGAL_DOCUMENTS, BUILTIN_LEGAL_MANIFEST } from './builtin-documents'
import { legalDocumentDigest } from './legal-digest'
import { checkLegalDocument } from './legal-document'
import { LEGAL_OPERATOR_NAME, LEGAL_SERVICE_EMAIL } from './legal-operator'

it.each(BUILTIN_LEGAL_MANIFEST.documents)('carries $kind as the manifest names it', (entry) => {
  // After a change of a text this fails, and the expected value in its message is the new digest
  // for the manifest.
  expect(entry.sha256).toBe(legalDocumentDigest(BUILTIN_LEGAL_DOCUMENTS[entry.documentPath]))
  expect(checkLegalDocument(entry.kind).status).toBe('available')
})

it.each(['privacy_policy', 'user_agreement', 'privacy_brief'])('tells in %s who runs the service', (kind) => {
  const entry = BUILTIN_LEGAL_MANIFEST.documents.find((candidate) => candidate.kind === kind)
  const text = JSON.stringify(BUILTIN_LEGAL_DOCUMENTS[entry?.documentPath ?? ''])
  expect(text).toContain(LEGAL_OPERATOR_NAME)
  expect(text).toContain(LEGAL_SERVICE_EMAIL)
})

it('tells in the privacy policy what each wallet learns of a buyer', () => {
  // The first cell of each row is taken as a name, and blocks without rows add nothing. The tables
  // may name more than the wallets, but each wallet's label must be there exactly.
  const services = privacyPolicy.blocks.flatMap(({ rows = [] }) => rows.map(([name]) => name))
  expect(services).toEqual(expect.arrayContaining(Object.values(WALLETS).map(({ label }) => label)))
})
