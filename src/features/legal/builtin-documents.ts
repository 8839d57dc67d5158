/*
 * Pairs the JSON texts that are built into the app with a manifest that gives each its version,
 * digest and approval. Both sides build their keys with pathOf, the manifest from the values
 * written here and the map from those inside each file. So kind and version must agree in both
 * places, or a documentPath leads to no text.
 */
import type { LegalManifest, LegalManifestEntry } from './legal-manifest'
import personalInformationCollection from './documents/personal_information_collection.json'
import privacyBrief from './documents/privacy_brief.json'
import privacyPolicy from './documents/privacy_policy.json'
import userAgreement from './documents/user_agreement.json'

/**
 * The texts that the app carries, so that they can be read without a network. A change of one needs a new
 * version and instant here; the test of this file tells its new digest.
 */
export const BUILTIN_LEGAL_MANIFEST: LegalManifest = {
  schemaVersion: 1,
  documents: [
    entry(
      'privacy_policy',
      '2026.11.05.ios.1',
      '2026-11-05T07:34:44.245Z',
      '36651c4b968105bb30b4afb88aae19437a32406944715ab500fd505e17b7dec6',
    ),
    entry(
      'user_agreement',
      '2026.11.05.ios',
      '2026-11-05T05:03:51.253Z',
      '2b1e3ae28483f623ceecef255a6e281b0dc38919d58d01747a4c841f0acb8238',
    ),
    entry(
      'privacy_brief',
      '2026.09.02',
      '2026-09-03T06:00:00.000Z',
      'a12d0db14ce926367aa7dcf94e04d1efaf80c1a2a7b5523ee4266caa2c0a916e',
    ),
    entry(
      'personal_information_collection',
      '2026.10.29',
      '2026-10-29T06:11:16.000Z',
      '488316b6f6403ace5a07107cbb0e94cdce1ee9b0ea26eaf7c276d44befec81d9',
    ),
  ],
}

/**
 * Keyed by what each file says of itself: kind `user_agreement` with version `2026.11.05.ios` is
 * found under `documents/user_agreement/2026.11.05.ios.json`.
 */
export const BUILTIN_LEGAL_DOCUMENTS: Readonly<Record<string, unknown>> = Object.fromEntries(
  [privacyPolicy, userAgreement, privacyBrief, personalInformationCollection].map((file) => [
    pathOf(file.kind, file.version),
    file,
  ]),
)

/**
 * Called while the module is still loading, above its own place. That works because function
 * declarations are hoisted; as a `const` it would throw, and so would pathOf.
 */
function entry(
  kind: LegalManifestEntry['kind'],
  version: string,
  approvedAt: string,
  sha256: string,
): LegalManifestEntry {
  // A built-in document takes effect at the instant of its approval, so one time serves for both.
  const approval = { approvedBy: 'Owner', approvedAt, effectiveAt: approvedAt }
  return { kind, version, status: 'effective', documentPath: pathOf(kind, version), sha256, approval }
}

function pathOf(kind: string, version: string): string {
  return `documents/${kind}/${version}.json`
}
