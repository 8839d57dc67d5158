/*
 * Holds the first few reviews of a drama, their statistics, and the state of the review being
 * written. Loading replaces the list in one step; submitting sends the draft, closes the form once
 * it has arrived and loads the list again. Each of the two has its own gate and busy flag, so
 * results that come after a clear are dropped. Blocking a person removes their reviews from the
 * list already on screen.
 */
import { onScopeDispose, ref, shallowRef } from 'vue'
import { hasConsumerSession } from '@/features/account/session-guard'
import { tellFailure } from '@/features/account/tell-failure'
import { isWrittenBy, onPersonBlocked } from '@/features/support/blocked-people'
import { waysFromHere } from '@/platform/page-host'
import type { CommentItem, CommentStatistics } from '../comments/comment-records'
import { sendComment } from '../comments/comment-sender'
import { listComments } from '../comments/comment-service'
import { describePublishedReview, reviewDraft, signInToPublish, type NewReview } from '../detail/new-review'
import { createRequestGate } from './request-gate'

const SHOWN_REVIEWS = 3

export interface LoadedReviews {
  items: readonly CommentItem[]
  statistics: CommentStatistics | null
  /**
   * Tells a drama without reviews from one whose reviews haven't been fetched.
   */
  isLoaded: boolean
}

const NONE: LoadedReviews = { items: [], statistics: null, isLoaded: false }

/** What people say of a drama, and the review that the viewer is writing. */
export function createDramaReviews(releaseId: () => string, scope: () => string) {
  const reviews = shallowRef(NONE)
  const isLoading = ref(false)
  const message = ref('')
  const isWriting = ref(false)
  const draft = reviewDraft(releaseId)
  const isSubmitting = ref(false)
  const requests = createRequestGate(scope)
  // Apart from the list's gate, so that reload doesn't discard the outcome of a review being sent.
  const submissions = createRequestGate()

  async function load(): Promise<void> {
    if (!releaseId() || isLoading.value) return
    const isCurrent = requests.begin()
    isLoading.value = true
    const result = await listComments(releaseId(), { kind: 'drama_review', limit: SHOWN_REVIEWS })
    if (!isCurrent()) return
    isLoading.value = false
    // A failure sets just the message; reviews loaded earlier stay on screen.
    message.value = result.ok ? '' : '剧评暂时无法加载'
    if (!result.ok) return
    reviews.value = { items: result.data.items, statistics: result.data.reviewStats, isLoaded: true }
  }

  async function submit(review: NewReview): Promise<void> {
    if (isSubmitting.value) return
    // Checked before the busy flag is set, so the viewer can submit again after signing in.
    if (!hasConsumerSession()) return signInToPublish(draft)
    const [isCurrent, { toast }] = [submissions.begin(), waysFromHere()]
    isSubmitting.value = true
    const sending = sendComment(draft, { releaseId: releaseId(), kind: 'drama_review', ...review })
    const result = await tellFailure('剧评', sending)
    if (!isCurrent()) return
    isSubmitting.value = false
    // What was written stays until it has arrived.
    if (!result.ok) return
    isWriting.value = false
    toast({ text: describePublishedReview(review, result.rating) })
    void load()
  }

  // Ends the subscription with the surrounding Vue scope, so this function has to be called inside
  // one, such as a component's setup.
  onScopeDispose(
    onPersonBlocked((person) => {
      const items = reviews.value.items.filter((review) => !isWrittenBy(person, review))
      // A new object is needed: a shallowRef doesn't notice changes inside its value. The
      // statistics stay as the server gave them.
      reviews.value = { ...reviews.value, items }
    }),
  )

  return {
    reviews,
    isLoading,
    message,
    draft,
    isWriting,
    isSubmitting,
    load,
    /** Instead of what is on its way. */
    reload(): void {
      requests.cancel()
      // The cancelled load leaves the flag set, and with it load would return at once.
      isLoading.value = false
      void load()
    },
    submit,
    /** Also drops what is on its way. */
    clear(): void {
      requests.cancel()
      // A review already sent may still arrive; its outcome then neither closes the form nor shows
      // a toast.
      submissions.cancel()
      reviews.value = NONE
      isLoading.value = isWriting.value = isSubmitting.value = false
      message.value = ''
    },
  }
}
