import { apiBaseUrl } from '@/api/service-runtime'
import { currentShareOrigin } from '@/features/referral/referral-scope'
import { readBuildSetting } from '@/lib/build-settings'
import { buildPublicShareUrl, publicShareOrigin } from '@/lib/share-url'

/** Opens somebody's page on the site of the service that the app is connected to now. Null when that has none. */
export function buildProfileLink(userId: string): string | null {
  const isBuildsOwnService = apiBaseUrl() === readBuildSetting('LUMO_API_BASE_URL')
  const origin = isBuildsOwnService ? publicShareOrigin : currentShareOrigin()
  return origin && userId ? buildPublicShareUrl('/pages/consume/user-profile', { userId }, origin) : null
}
