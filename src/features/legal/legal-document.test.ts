/*
 * Checks how legal texts are admitted, starting from the built-in policy and agreement and
 * spoiling them in small ways. Manifest cases go through the plain parser or the stricter one for
 * served sets. Document cases put a made-up file at the path that the built-in manifest names, and
 * compare the status or reason code that comes back. The last case pins the digest to a fixed
 * value.
 */
import { describe, expect, it } from 'vitest'
import { BUILTIN_LEGAL_MANIFEST } from './builtin-documents'
import { legalDocumentDigest } from './legal-digest'
import { checkLegalDocument } from './legal-document'
import { isStrictUtcInstant, parseLegalManifest, parseRemoteLegalManifest } from './legal-manifest'

/**
 * Relies on the order of the built-in list: the policy first, the agreement second.
 */
const [policy, agreement] = BUILTIN_LEGAL_MANIFEST.documents as [Entry, Entry]
type Entry = (typeof BUILTIN_LEGAL_MANIFEST.documents)[number]

/**
 * The path changes together with the version, so the entry still passes the rule that ties the
 * two, and only the pattern for served versions can refuse it.
 */
const versioned = (entry: Entry, version: string) => ({
  ...entry,
  version,
  documentPath: `documents/${entry.kind}/${version}.json`,
})

// A well-formed text can still fail: 24:00 on 3 February parses as midnight of the 4th, which is
// written back differently from what came in.
it.each([
  ['2026-09-03T06:00:00Z', true],
  ['2026-09-03T06:00:00.000Z', true],
  ['2026-09-03T06:00:00.5Z', false],
  ['2026-09-03T06:00:00+08:00', false],
  ['2026-02-30T00:00:00Z', false],
  ['2026-02-03T24:00:00Z', false],
])('takes %s for an instant: %s', (text, isInstant) => {
  expect(isStrictUtcInstant(text)).toBe(isInstant)
})

describe('a manifest', () => {
  const approvedLater = { ...policy.approval, approvedAt: '2100-01-01T00:00:00Z' }
  it.each([
    ['two entries of one kind', [policy, policy]],
    ['a path that is not made of kind and version', [{ ...policy, documentPath: `${policy.documentPath}x` }]],
    ['a digest in capitals', [{ ...policy, sha256: 'A'.repeat(64) }]],
    ['a document in force before its approval', [{ ...policy, approval: approvedLater }]],
  ])('is refused as a whole with %s', (_name, documents) => {
    const manifest = { schemaVersion: 1 as const, documents }
    expect(parseLegalManifest(manifest)).toBeNull()
    // The kind asked for has no entry here, yet the reason is manifest_invalid: one bad entry
    // spoils the manifest before a kind is looked up.
    expect(checkLegalDocument('user_agreement', manifest)).toMatchObject({ reasonCode: 'manifest_invalid' })
  })

  const consent = { version: 'm2', requiresConfirmation: true }
  // The bound is inclusive: at this very millisecond the policy counts, and one earlier it takes
  // the whole set down with it.
  const inForce = Date.parse(policy.approval.effectiveAt)
  it.each([
    ['all in force', [policy, agreement], consent, inForce, true],
    ['one in force a moment later', [policy, agreement], consent, inForce - 1, false],
    ['without the user agreement', [policy], consent, inForce, false],
    ['with a version that ends a path', [policy, versioned(agreement, '../1')], consent, inForce, false],
    ['with a version of 65 characters', [policy, versioned(agreement, '1'.repeat(65))], consent, inForce, false],
    [
      'with more fields and documents',
      [policy, agreement, { kind: 'cookies' }],
      { ...consent, by: 'me' },
      inForce,
      true,
    ],
  ])('from the server, %s, counts: %#', (_name, documents, given, now, isValid) => {
    const manifest = { schemaVersion: 1, documents, consent: given }
    expect(parseRemoteLegalManifest(manifest, now) !== null).toBe(isValid)
    // The same documents pass the plain parser, so a refusal above comes from the rules for served
    // sets alone, such as the limit of 64 characters for a version.
    expect(parseLegalManifest({ schemaVersion: 1, documents })).not.toBeNull()
  })
})

describe('a document', () => {
  const paragraph = { type: 'paragraph', text: '一句话' }
  // Undefined selects the built-in manifest, while the files are replaced by a single one.
  const check = (blocks: unknown[], version = policy.version) =>
    checkLegalDocument('privacy_policy', undefined, {
      [policy.documentPath]: { schemaVersion: 1, kind: 'privacy_policy', version, blocks },
    })

  it.each([
    ['runs that say something else', [{ ...paragraph, segments: [{ text: '一句', strong: true }] }]],
    ['an empty run', [{ ...paragraph, segments: [{ text: '一句话' }, { text: '' }] }]],
    ['a heading of level 4', [{ type: 'heading', level: 4, text: '标题' }]],
    ['a list of nothing', [{ type: 'list', items: [] }]],
    ['a table row that lacks a cell', [{ type: 'table', columns: ['甲', '乙'], rows: [['1', '2'], ['3']] }]],
    ['a block without a kind', [{ text: '一句话' }]],
    ['a broken table beside a new kind of block', [{ type: 'table', columns: [], rows: [] }, { type: 'picture' }]],
  ])('counts for nothing with %s', (_name, faulty) => {
    // The paragraph passes alone, so the refusal below is due to what is added to it.
    expect(check([paragraph]).status).toBe('available')
    // The broken table has a known type, so it counts neither as a known block nor as a newer one,
    // and the picture beside it can't turn the reason into document_unreadable.
    expect(check([paragraph, ...faulty])).toEqual({ status: 'unavailable', reasonCode: 'document_invalid' })
  })

  it('is for newer versions of the app with a block of a kind that this one does not know', () => {
    const blocks = [paragraph, { type: 'html', text: '<b>一句话</b>' }]
    expect(check(blocks)).toEqual({ status: 'unavailable', reasonCode: 'document_unreadable' })
  })

  it('is not shown under another version, nor without a text or an entry', () => {
    expect(check([])).toMatchObject({ reasonCode: 'document_invalid' })
    expect(check([paragraph], '2026.01.01')).toMatchObject({ reasonCode: 'document_invalid' })
    const withoutBrief = { schemaVersion: 1 as const, documents: [policy] }
    expect(checkLegalDocument('privacy_brief', withoutBrief)).toMatchObject({ reasonCode: 'no_effective_document' })
  })

  it('has one digest, however its file is written', () => {
    // Both objects hold the same values with their keys in another order, at the top and inside
    // the block.
    const file = { version: '1', blocks: [{ text: '引号"和\n换行', type: 'paragraph' }] }
    const reordered = { blocks: [{ type: 'paragraph', text: '引号"和\n换行' }], version: '1' }
    expect(legalDocumentDigest(reordered)).toBe(legalDocumentDigest(file))
    // Worked out with another program.
    expect(legalDocumentDigest(file)).toBe('0f54db2a24e25e840b2adced70273b6ebfa47aed430f5621008dab56029e0690')
  })
})
