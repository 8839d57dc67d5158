/*
 * Backs the about page with the user agreement's state and a manual update check. The callback
 * given to useSignedInPage refreshes the agreement, while checkUpdateStatus follows the check and
 * keeps a second one from starting beside it.
 */
import { shallowRef } from 'vue'
import { useSignedInPage } from '@/features/account/use-signed-in-page'
import { runAppUpdate } from '@/features/app-update/update'
import { useLegalDocument } from '@/features/legal/use-legal-document'

/** Which version this is, and whether there is a newer one. */
export function useAboutPage() {
  const { documentState, refresh } = useLegalDocument('user_agreement')
  const isAllowed = useSignedInPage(() => void refresh())
  const checkUpdateStatus = shallowRef<'idle' | 'checking' | 'latest'>('idle')

  async function checkUpdate(): Promise<void> {
    if (checkUpdateStatus.value === 'checking') return
    checkUpdateStatus.value = 'checking'
    const { status } = await runAppUpdate('manual')
    // Any status but latest goes back to idle, so the page claims nothing it wasn't told.
    checkUpdateStatus.value = status === 'latest' ? 'latest' : 'idle'
  }
  return { userAgreementState: documentState, isAllowed, checkUpdateStatus, checkUpdate }
}
