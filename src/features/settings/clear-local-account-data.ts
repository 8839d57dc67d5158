import { logoutAndResetAccount } from '@/features/account/complete-sign-in'
import { resetWorksLoaders } from '@/features/create/works/works-loaders'
import { clearCoverCache } from '@/platform/cover-file-cache'
import { getPageCache } from '@/platform/page-cache'

/**
 * Signs out, and leaves nothing on the phone that the next person could see. Unsent words wait under the key of whoever wrote them.
 * Throws when a step fails.
 */
export async function clearLocalAccountData(): Promise<void> {
  await logoutAndResetAccount()
  await getPageCache().clearAll()
  await clearCoverCache()
  resetWorksLoaders()
}
