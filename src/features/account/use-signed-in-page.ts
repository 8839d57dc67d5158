import { ref, type Ref } from 'vue'
import { currentRouteForRedirect } from '@/lib/routes/login-redirect'
import { onShow, usePage } from '@/platform/page-host'
import { requireConsumerSession } from './session-guard'

/**
 * For a page that reads anew whenever it is shown, and only for signed-in people: the session may have ended meanwhile. Until it is
 * true, the page shows nothing.
 */
export function useSignedInPage(shown: () => void): Readonly<Ref<boolean>> {
  const page = usePage()
  const isAllowed = ref(false)
  onShow(() => {
    isAllowed.value = requireConsumerSession(currentRouteForRedirect(page))
    if (isAllowed.value) shown()
  })
  return isAllowed
}
