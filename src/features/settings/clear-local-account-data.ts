import { getAccountState } from '@/features/account/account-state'
import { logoutAndResetAccount } from '@/features/account/complete-sign-in'
import { forgetAllWords } from '@/features/account/kept-words'
import { resetWorksLoaders } from '@/features/create/works/works-loaders'
import { clearCoverCache } from '@/platform/cover-file-cache'
import { getPageCache } from '@/platform/page-cache'

/** Signs out, and leaves nothing on the phone that the next person could see. Throws when a step fails. */
export async function clearLocalAccountData(): Promise<void> {
  const accountId = getAccountState().getAccountId()
  await logoutAndResetAccount()
  if (accountId) forgetAllWords(accountId)
  await getPageCache().clearAll()
  await clearCoverCache()
  resetWorksLoaders()
}
