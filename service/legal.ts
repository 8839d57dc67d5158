/*
 * Answers the consent status of an account and hands out the legal manifest and its documents.
 * Everything is worked out on request from two facts in `world.legal`: whether a new agreement is
 * out, and who has confirmed it. `manifestOf` turns the first into versions and digests, and
 * `consentStatus` adds the second, so the status and the manifest file agree. `filesOf` serves the
 * document that belongs to the new digest.
 */
import type { LegalConsentStatus } from '@/api/legal-consent'
import { BUILTIN_LEGAL_DOCUMENTS, BUILTIN_LEGAL_MANIFEST } from '@/features/legal/builtin-documents'
import { legalDocumentDigest } from '@/features/legal/legal-digest'
import type { FullLegalManifest, LegalManifestEntry } from '@/features/legal/legal-manifest'
import { isObjectRecord } from '@/lib/object-record'
import { Refusal, success } from './replies'
import { signedIn, type Routes } from './router'
import type { World } from './world'

type LegalWorld = World['legal']

const FOLDER = '/media/legal/mobile/'

export const legalRoutes: Routes = {
  'GET /api/v1/auth/legal-consent': signedIn(({ world, account }) =>
    success<LegalConsentStatus>(consentStatus(world.legal, account.userId)),
  ),

  'POST /api/v1/auth/legal-consent': signedIn(({ world, account, body }) => {
    const { consentVersion, documentHashes } = consentStatus(world.legal, account.userId)
    // A confirmation has to repeat the current version and hashes. Somebody who read
    // `m1.consumer.v1` while the new agreement came out now faces `m2.consumer.v1`: they get a
    // 409, and nothing is recorded.
    const isWanted = body.consentVersion === consentVersion && sameTexts(body.documentHashes, documentHashes)
    if (!isWanted) throw new Refusal(409, 'legal_consent_outdated')
    world.legal.confirmed.add(account.userId)
    return success<LegalConsentStatus>(consentStatus(world.legal, account.userId))
  }),

  [`GET ${FOLDER}manifest.json`]: ({ world }) => fileReply(manifestOf(world.legal)),

  [`GET ${FOLDER}documents/:kind/:name`]: ({ url, world }) => {
    // The path behind `FOLDER` is the key, in the form of `NEW_PATH`, so the route parameters
    // aren't read.
    const file = filesOf(world.legal)[url.pathname.slice(FOLDER.length)]
    if (!file) throw new Refusal(404, 'not_found')
    return fileReply(file)
  },
}

export const legalToolRoutes: Routes = {
  /** Publishes another user agreement, which everybody is then asked to confirm. */
  'POST /dev/new-agreement': ({ world }) => {
    world.legal.hasNewAgreement = true
    // The set holds user ids without a version. An earlier confirmation would otherwise count for
    // the new agreement too.
    world.legal.confirmed.clear()
    return success({})
  },
}

function consentStatus(legal: LegalWorld, userId: string): LegalConsentStatus {
  const { consent, documents } = manifestOf(legal)
  return {
    consentVersion: consent.version,
    requiresConfirmation: legal.hasNewAgreement && !legal.confirmed.has(userId),
    documentVersions: Object.fromEntries(documents.map(({ kind, version }) => [kind, version])),
    documentHashes: Object.fromEntries(documents.map(({ kind, sha256 }) => [kind, sha256])),
  }
}

const NEW_VERSION = '2026.12.01'
const NEW_PATH = `documents/user_agreement/${NEW_VERSION}.json`
/**
 * Written once, when the module loads, so the digest in the manifest and the served file come from
 * one object. It has to stand below `NEW_VERSION`, which is read while it is written.
 */
const newAgreement = writeNewAgreement()

function manifestOf({ hasNewAgreement }: LegalWorld): FullLegalManifest {
  const documents = BUILTIN_LEGAL_MANIFEST.documents.map((entry): LegalManifestEntry => {
    if (!hasNewAgreement || entry.kind !== 'user_agreement') return entry
    return { ...entry, version: NEW_VERSION, documentPath: NEW_PATH, sha256: legalDocumentDigest(newAgreement) }
  })
  const version = hasNewAgreement ? 'm2.consumer.v1' : 'm1.consumer.v1'
  return { schemaVersion: 1, documents, consent: { version, requiresConfirmation: hasNewAgreement } }
}

function filesOf({ hasNewAgreement }: LegalWorld): Readonly<Record<string, unknown>> {
  // The built-in files stay in the record, so the former agreement can still be fetched by its own
  // path.
  return hasNewAgreement ? { ...BUILTIN_LEGAL_DOCUMENTS, [NEW_PATH]: newAgreement } : BUILTIN_LEGAL_DOCUMENTS
}

function writeNewAgreement(): object {
  const present = Object.values(BUILTIN_LEGAL_DOCUMENTS).find(
    (file) => isObjectRecord(file) && file.kind === 'user_agreement',
  )
  // Going through text gives a deep copy, which leaves the built-in document as it was. If the
  // sentence isn't found, `replace` changes nothing and just the version differs.
  const text = JSON.stringify(present).replace('更新日期：2026年11月5日', '更新日期：2026年12月1日')
  return { ...(JSON.parse(text) as object), version: NEW_VERSION }
}

function sameTexts(given: unknown, wanted: Readonly<Record<string, string>>): boolean {
  // A missing or different hash fails, while additional names in what was given are ignored.
  return isObjectRecord(given) && Object.entries(wanted).every(([name, text]) => given[name] === text)
}

const fileReply = (file: object): Response =>
  Response.json(file, { headers: { 'Access-Control-Allow-Origin': '*', 'Cache-Control': 'no-store' } })
