/*
 * Holds the viewer's own review of a drama with its loading state. Calls of `load` may overlap:
 * `request` numbers them, and only the newest may write its result.
 */
import { onScopeDispose, ref, shallowRef } from 'vue'
import { fetchOwnReview, type OwnReview } from './own-review'

/** What the viewer has said of the drama. Guests have said nothing, which is no failure. */
export function useOwnReview(releaseId: () => string) {
  const review = shallowRef<OwnReview | null>(null)
  const message = ref('')
  const isLoading = ref(false)
  let request = 0

  async function load(): Promise<void> {
    const own = ++request
    isLoading.value = true
    const result = await fetchOwnReview(releaseId())
    if (own !== request) return
    isLoading.value = false
    const isGuest = !result.ok && result.error.kind === 'forbidden'
    message.value = result.ok || isGuest ? '' : '我的剧评暂时无法加载'
    // After any other failure the review that was loaded before stays, beside the message.
    if (result.ok) review.value = result.data
    else if (isGuest) review.value = null
  }

  function reset(): void {
    // Makes a load still under way outdated, so it can't fill the state again.
    request += 1
    review.value = null
    message.value = ''
    isLoading.value = false
  }

  onScopeDispose(reset)
  return { review, message, isLoading, load, reset }
}
