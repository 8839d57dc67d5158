import { computed, onScopeDispose, shallowRef } from 'vue'
import type { LegalDocumentState } from './legal-document'
import { findLegalDocumentStore } from './legal-document-store'
import type { LegalDocumentKind } from './legal-manifest'
import { documentInSnapshot, type LegalSnapshot } from './legal-snapshot'

/** Follows the documents that are in force, for as long as the component lives. */
export function useLegalDocument(kind: LegalDocumentKind) {
  const snapshot = shallowRef<LegalSnapshot>()
  let unsubscribe: (() => void) | undefined

  function followStore() {
    const store = findLegalDocumentStore()
    if (store && !unsubscribe) {
      snapshot.value = store.snapshot()
      unsubscribe = store.subscribe((next) => (snapshot.value = next))
    }
    return store
  }

  followStore()
  onScopeDispose(() => unsubscribe?.())

  return {
    snapshot,
    documentState: computed(() => documentStateIn(snapshot.value, kind)),
    /** Also finds a store that couldn't be made before, because the phone's clock was wrong. */
    refresh: async (): Promise<void> => void (await followStore()?.refresh()),
  }
}

export function documentStateIn(snapshot: LegalSnapshot | undefined, kind: LegalDocumentKind): LegalDocumentState {
  return snapshot ? documentInSnapshot(snapshot, kind) : { status: 'unavailable', reasonCode: 'manifest_invalid' }
}
