import { ref, type Ref } from 'vue'
import { currentRouteForRedirect } from '@/lib/routes/login-redirect'
import { onLoad, onShow, usePage, type PageRecord } from '@/platform/page-host'
import { requireConsumerSession } from './session-guard'

/**
 * For a page that is only for signed-in users: `begin` gets its query once somebody may see it, and until then it shows nothing.
 * After a sign-in, the same page opens again, query included.
 */
export function useAdmission(begin?: (query: PageRecord['options']) => void): Readonly<Ref<boolean>> {
  const page = usePage()
  const isAdmitted = ref(false)
  let isBack = false

  function admit(): void {
    isAdmitted.value = requireConsumerSession(currentRouteForRedirect(page))
    if (isAdmitted.value) begin?.(page.options)
  }

  onLoad(admit)
  onShow(() => {
    if (isBack && !isAdmitted.value) admit()
    isBack = true
  })
  return isAdmitted
}
