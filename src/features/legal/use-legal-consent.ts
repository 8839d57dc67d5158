/*
 * Lets the user confirm legal documents, and reports the consent to the server. Loading fetches
 * the manifest and the server's status side by side, and accepting becomes possible only if both
 * name the same versions and hashes. That status is kept with the account it was read for, and
 * accepting sends back exactly its values. Loading and pausing raise a shared turn number, by
 * which late answers are recognised and dropped. After a pause or a failure, load has to run again
 * before anything can be accepted.
 */
import { computed, shallowRef } from 'vue'
import { getConsumerApiClient } from '@/api/consumer-auth'
import { createLegalConsentApi, type LegalConsentStatus } from '@/api/legal-consent'
import { isObjectRecord } from '@/lib/object-record'
import { showToast } from '@/platform/messages'
import { captureLegalConsentOwner, isCurrentOwner, type LegalConsentOwner } from './legal-consent-owner'
import { findLegalDocumentStore, type LegalDocumentStore } from './legal-document-store'
import { CONFIRMED_KINDS, type LegalDocumentKind } from './legal-manifest'
import type { LegalSnapshot } from './legal-snapshot'
import { documentStateIn } from './use-legal-document'

const RETRY = '请稍后重试'

interface LegalConsentOptions {
  /** Called when nothing is left to confirm. */
  leave: () => void
  findStore?: () => LegalDocumentStore | undefined
}

/** The documents that the user is asked to confirm, and the way to confirm exactly those. */
export function useLegalConsent({ leave, findStore = findLegalDocumentStore }: LegalConsentOptions) {
  // Shows what the store already holds until load has finished. Without a store it is undefined,
  // and documentStateIn reports the document as unavailable.
  const snapshot = shallowRef(findStore()?.snapshot())
  const kind = shallowRef<LegalDocumentKind>('privacy_policy')
  const isReady = shallowRef(false)
  const isRecording = shallowRef(false)
  // Set only when the texts match, just before isReady. It pins the account and the status, so
  // accept can't mix in newer values.
  let agreement: { owner: LegalConsentOwner; status: LegalConsentStatus } | undefined
  let turn = 0

  /** Makes sure that the user reads the very texts that the server wants confirmed. */
  async function load(): Promise<void> {
    const ownTurn = ++turn
    const owner = captureLegalConsentOwner()
    isReady.value = false
    agreement = undefined
    if (!owner) return
    const isCurrent = () => ownTurn === turn && isCurrentOwner(owner)
    try {
      // If either request fails, both count as failed and the catch below takes over.
      const [current, status] = await Promise.all([findStore()?.refresh(), consentApi().status()])
      if (!isCurrent()) return
      snapshot.value = current
      if (!status.requiresConfirmation) return leave()
      // Thrown to reach the catch below. The new snapshot is already on the screen, but isReady
      // stays false.
      if (!current || !isWhatServerWants(current, status)) throw new Error('legal_documents_outdated')
      agreement = { owner, status }
      isReady.value = true
    } catch {
      if (isCurrent()) showToast({ text: RETRY })
    }
  }

  async function accept(): Promise<void> {
    if (!isReady.value || isRecording.value || !agreement) return
    const { owner, status } = agreement
    const ownTurn = turn
    if (!isCurrentOwner(owner)) return askAgain('请重新打开协议')
    // Blocks a second tap while the request runs. recordConsent turns its errors into false, so
    // the flag is reset after a failure too.
    isRecording.value = true
    const isRecorded = await recordConsent(status)
    isRecording.value = false
    // The page was hidden, loaded again or changed hands meanwhile, so there is neither a toast
    // nor a departure.
    if (ownTurn !== turn || !isCurrentOwner(owner)) return
    if (isRecorded) leave()
    else askAgain(RETRY)
  }

  function askAgain(text: string): void {
    isReady.value = false
    showToast({ text })
  }

  /** Answers that come after the page was hidden are dropped. */
  function pause(): void {
    turn += 1
    isReady.value = false
  }

  const documentState = computed(() => documentStateIn(snapshot.value, kind.value))
  return { kind, documentState, isReady, isRecording, load, accept, pause }
}

const consentApi = () => createLegalConsentApi(getConsumerApiClient())

/**
 * A built-in or stale manifest never qualifies, even if its versions happen to match.
 */
function isWhatServerWants({ source, refreshFailed, manifest }: LegalSnapshot, status: LegalConsentStatus): boolean {
  if (source !== 'remote' || refreshFailed || manifest.consent.version !== status.consentVersion) return false
  return CONFIRMED_KINDS.every((kind) => {
    const entry = manifest.documents.find((candidate) => candidate.kind === kind)
    // A kind that the manifest lacks gives undefined here, which makes every return false.
    return entry && status.documentVersions[kind] === entry.version && status.documentHashes[kind] === entry.sha256
  })
}

async function recordConsent(status: LegalConsentStatus): Promise<boolean> {
  const { consentVersion, documentVersions, documentHashes } = status
  try {
    const reply = await consentApi().confirm({ consentVersion, documentVersions, documentHashes, platform: 'app' })
    return isObjectRecord(reply) && reply.consentVersion === consentVersion
  } catch {
    return wasRecorded(consentVersion)
  }
}

/** The answer may have been lost after the server had written it down. */
async function wasRecorded(consentVersion: string): Promise<boolean> {
  try {
    const status = await consentApi().status()
    // Both are needed: if a newer consent has come out since, its status says nothing about this
    // one.
    return status.consentVersion === consentVersion && !status.requiresConfirmation
  } catch {
    return false
  }
}
