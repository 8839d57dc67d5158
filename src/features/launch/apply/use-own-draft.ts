import { computed, onScopeDispose, shallowRef } from 'vue'
import { getAccountState } from '@/features/account/account-state'
import { createDraftFields, type DraftFields } from './draft-fields'
import { draftLine, type DraftLine } from './draft-line'

interface OwnDraft extends DraftFields {
  line: DraftLine
}

/**
 * What the signed-in person has filled in for one drama. What they typed last gets into their draft, also if somebody else
 * signs in.
 */
export function useOwnDraft(dramaId: string, onUnwritten: () => void) {
  const own = shallowRef<OwnDraft | null>(null)

  function handOver(next: OwnDraft | null): void {
    // There may be room now for what couldn't be written.
    own.value?.change({})
    own.value = next
  }

  // Nothing that comes later counts for a page that is closed.
  onScopeDispose(() => handOver(null))

  return {
    own,
    fields: computed(() => own.value?.fields.value),
    draft: computed(() => own.value?.line.draft.value ?? null),
    /** Gives true when somebody else is here now, or nobody. */
    follow(): boolean {
      const accountId = getAccountState().getAccountId() ?? ''
      if (accountId === (own.value?.line.accountId ?? '')) return false
      const line = accountId ? draftLine(accountId, dramaId) : null
      const onFailure = (): void => void (own.value?.line === line && onUnwritten())
      handOver(line && { line, ...createDraftFields(line, onFailure) })
      return true
    },
  }
}
