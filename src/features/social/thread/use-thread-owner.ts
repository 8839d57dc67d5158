import { onScopeDispose, ref, shallowRef } from 'vue'
import { subscribeSessionChanges } from '@/features/account/session-currency'
import { requireConsumerSession } from '@/features/account/session-guard'
import { currentRouteForRedirect } from '@/lib/routes/login-redirect'
import { onHide, onLoad, onShow, usePage } from '@/platform/page-host'
import { inboxAccountKey } from '../inbox/read-confirmations'

/** Whose conversation a page shows, and whether it is on the screen. Nobody else sees anything of it. */
export function useThreadOwner() {
  const page = usePage()
  const isShown = ref(false)
  /** '' while the page has nothing to show. */
  const accountKey = shallowRef('')
  let isBack = false

  function admit(): void {
    if (requireConsumerSession(currentRouteForRedirect(page))) accountKey.value = inboxAccountKey()
  }

  onLoad(admit)
  onShow(() => {
    isShown.value = true
    if (isBack && !accountKey.value) admit()
    isBack = true
  })
  onHide(() => void (isShown.value = false))
  onScopeDispose(
    subscribeSessionChanges(() => {
      if (inboxAccountKey() !== accountKey.value) accountKey.value = ''
    }),
  )
  return { accountKey, isShown, conversationId: page.options.conversationId?.trim() ?? '' }
}
