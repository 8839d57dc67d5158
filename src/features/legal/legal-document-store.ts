import { CONSUMER_PROTOCOL_VERSION } from '@/features/account/sign-in-service'
import { readBuildSetting } from '@/lib/build-settings'
import { createListeners } from '@/lib/listeners'
import { isObjectRecord } from '@/lib/object-record'
import { serverNowMs } from '@/platform/clock'
import { storage } from '@/platform/storage'
import { BUILTIN_LEGAL_DOCUMENTS, BUILTIN_LEGAL_MANIFEST } from './builtin-documents'
import { fetchLegalJson } from './fetch-legal-json'
import { parseRemoteLegalManifest, type LegalManifestEntry } from './legal-manifest'
import { verifyLegalSnapshot, type LegalSnapshot } from './legal-snapshot'

export const LEGAL_CACHE_KEY = 'lumo.legal.documents.v1'

const MANIFEST_URL = /^https:\/\/[^/?#@]+\/[^?#]*manifest\.json$/

export interface LegalStoreOptions {
  manifestUrl?: string
  now?: () => number
}

export type LegalDocumentStore = ReturnType<typeof createLegalDocumentStore>

/**
 * Holds the documents that are in force: the last ones that were fetched, else those built into the app.
 */
export function createLegalDocumentStore(options: LegalStoreOptions = {}) {
  const { manifestUrl = readBuildSetting('LUMO_LEGAL_MANIFEST_URL'), now = serverNowMs } = options
  if (!MANIFEST_URL.test(manifestUrl)) throw new Error('invalid_legal_manifest_url')
  const folder = manifestUrl.slice(0, manifestUrl.lastIndexOf('/') + 1)
  let snapshot = readCachedSet() ?? readBuiltinSet()
  let refreshing: Promise<LegalSnapshot> | undefined
  const listeners = createListeners<[snapshot: LegalSnapshot]>()

  function publish(next: LegalSnapshot): void {
    snapshot = next
    listeners.tell(next)
  }

  async function refresh(): Promise<LegalSnapshot> {
    publish({ ...snapshot, refreshing: true, refreshFailed: false })
    try {
      const next = await fetchSet()
      keepSet(next)
      publish(next)
    } catch {
      publish({ ...snapshot, refreshing: false, refreshFailed: true })
    }
    return snapshot
  }

  async function fetchSet(): Promise<LegalSnapshot> {
    // A new query each time, so that nothing between here and the server answers from a cache.
    const manifest = parseRemoteLegalManifest(await fetchLegalJson(`${manifestUrl}?check=${now()}`), now())
    if (!manifest) throw new Error('invalid_remote_legal_manifest')
    const files = manifest.documents.map(async (entry) => [entry.documentPath, await fetchDocument(entry)])
    const next = verifyLegalSnapshot(manifest, Object.fromEntries(await Promise.all(files)), 'remote', now())
    if (!next) throw new Error('remote_legal_document_mismatch')
    return next
  }

  async function fetchDocument({ kind, sha256, documentPath }: LegalManifestEntry): Promise<unknown> {
    const isHeld = snapshot.manifest.documents.some(
      (held) => held.kind === kind && held.sha256 === sha256 && held.documentPath === documentPath,
    )
    return isHeld ? snapshot.documents[documentPath] : fetchLegalJson(folder + documentPath)
  }

  return {
    snapshot: () => snapshot,
    subscribe: listeners.add,
    /** Never rejects; the snapshot tells whether it failed. Callers at the same time share one refresh. */
    refresh(): Promise<LegalSnapshot> {
      refreshing ??= refresh().finally(() => (refreshing = undefined))
      return refreshing
    },
  }
}

/** What was in force once still is, whatever this phone's clock says. */
const ALWAYS = Infinity

function readCachedSet(): LegalSnapshot | null {
  try {
    const cached = storage.get(LEGAL_CACHE_KEY)
    return isObjectRecord(cached) ? verifyLegalSnapshot(cached.manifest, cached.documents, 'cache', ALWAYS) : null
  } catch {
    return null
  }
}

function readBuiltinSet(): LegalSnapshot {
  const consent = { version: CONSUMER_PROTOCOL_VERSION, requiresConfirmation: false }
  const manifest = { ...BUILTIN_LEGAL_MANIFEST, consent }
  const snapshot = verifyLegalSnapshot(manifest, BUILTIN_LEGAL_DOCUMENTS, 'bundled', ALWAYS)
  if (!snapshot) throw new Error('invalid_bundled_legal_documents')
  return snapshot
}

function keepSet({ manifest, documents }: LegalSnapshot): void {
  try {
    storage.set(LEGAL_CACHE_KEY, { manifest, documents })
  } catch {
    // The set is fetched again next time.
  }
}

let store: LegalDocumentStore | undefined

export function getLegalDocumentStore(): LegalDocumentStore {
  store ??= createLegalDocumentStore()
  return store
}

/** For pages, which show their unavailable state when there is no set that holds. */
export function findLegalDocumentStore(): LegalDocumentStore | undefined {
  try {
    return getLegalDocumentStore()
  } catch {
    return undefined
  }
}
