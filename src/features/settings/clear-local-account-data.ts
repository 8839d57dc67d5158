import { getAccountState } from '@/features/account/account-state'
import { logoutConsumer } from '@/features/account/sign-out'
import { resetWorksLoaders } from '@/features/create/works/works-loaders'
import { clearCoverCache } from '@/platform/cover-file-cache'
import { getPageCache } from '@/platform/page-cache'

/** Signs out, and leaves nothing on the phone that the next person could see. Throws when a step fails. */
export async function clearLocalAccountData(): Promise<void> {
  await logoutConsumer()
  getAccountState().logout()
  await getPageCache().clearAll()
  await clearCoverCache()
  resetWorksLoaders()
}
