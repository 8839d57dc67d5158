import { onBeforeUnmount, shallowRef, watch } from 'vue'
import { getAccountState } from '@/features/account/account-state'
import { captureSessionCurrency } from '@/features/account/session-currency'
import { conferenceRoomUrl } from '@/features/launch/live/scenes'
import { resolveShareContent, type ShareCardContent } from '@/features/share/share-card-content'
import type { ShareLink } from '@/features/share/share-link'
import { waysFromHere } from '@/platform/page-host'

/** The link of an evening leads straight into its room, without a page about it first. */
const routeOf = ({ kind, id }: ShareLink, content: ShareCardContent): string =>
  (kind === 'premiere_live'
    ? conferenceRoomUrl('live-viewer', { premiereId: id, requestedRole: 'viewer' })
    : content.route) ?? ''

/** What a link shows to the signed-in person. A tap reads it anew, and opens it if it may be opened. */
export function useSharedLink(readTarget: () => ShareLink) {
  const content = shallowRef<ShareCardContent>()
  const isLoading = shallowRef(false)
  let request = 0

  function forget(): void {
    request += 1
    isLoading.value = false
    content.value = undefined
  }

  async function resolve(isTapped: boolean): Promise<void> {
    if (isLoading.value) return
    const target = readTarget()
    const own = (request += 1)
    const [isSameSession, ways] = [captureSessionCurrency(), waysFromHere()]
    isLoading.value = true
    const found = await resolveShareContent(target, isTapped)
    if (own !== request) return
    isLoading.value = false
    if (!isSameSession()) return
    content.value = found
    const route = routeOf(target, found)
    if (isTapped && found.available && route) void ways.open(route)
  }

  watch(
    () => readTarget().url,
    () => {
      forget()
      void resolve(false)
    },
    { immediate: true },
  )
  // Somebody else may see something else.
  const stopListening = getAccountState().subscribe(forget)
  onBeforeUnmount(() => {
    stopListening()
    forget()
  })
  return { content, isLoading, open: () => resolve(true) }
}
