/*
 * Backs a page of reviews for one release: the paged list, the viewer's own review, one comment it
 * was opened for, and a draft. onLoad fills the shared releaseId and focusId, and the parts read
 * the release through a getter. Loading then runs on three paths side by side, and none waits for
 * the others. When the visitor changes, forget empties the page and read loads it again. submit
 * sends the draft and, on success, reloads the list and the own review.
 */
import { computed, reactive, ref, watch } from 'vue'
import { hasConsumerSession } from '@/features/account/session-guard'
import { tellFailure } from '@/features/account/tell-failure'
import { useVisitor } from '@/features/account/use-visitor'
import { goBackOrSwitchTab, onLoad, waysFromHere } from '@/platform/page-host'
import { sendComment } from '../comments/comment-sender'
import { useFocusCommentLocator } from '../comments/focus-comment-locator'
import {
  describePublishedReview,
  layAside,
  opensAgain,
  reviewDraft,
  signInToPublish,
  type NewReview,
} from '../detail/new-review'
import { useReviewList } from './review-list'
import { useOwnReview } from './use-own-review'

const HOME = '/pages/consume/home'

/** The page with all reviews of a drama. Call it in the page's setup. */
export function useReviewsPage() {
  const source = reactive({ releaseId: '', focusId: '' })
  const releaseId = (): string => source.releaseId
  // reset can be handed over here because function declarations are hoisted. It must not be called
  // before own and focus below are assigned, since it uses both.
  const reviews = useReviewList(releaseId, reset)
  const own = useOwnReview(releaseId)
  const focus = useFocusCommentLocator(reset)
  const isWriting = ref(false)
  const draft = reviewDraft(releaseId)
  const isSubmitting = ref(false)
  const { list, isLoading } = reviews

  /** The review that somebody was notified of. */
  const focusReview = computed(() => {
    const { target } = focus.thread.value ?? {}
    return target?.kind === 'drama_review' ? target : null
  })
  /** It stands first when the first page didn't hold it, and stays there when a later one does. */
  const pinnedId = ref('')
  const isListed = (id: string): boolean => list.value.items.some(({ commentId }) => commentId === id)
  // Runs when the focused review or isInitialized changes, not when rows are added. So if the
  // first page holds c1 and c2 and the focus is c9, c9 is pinned, and a second page that brings c9
  // doesn't undo that.
  watch([focusReview, () => list.value.isInitialized], ([review, isInitialized]) => {
    pinnedId.value = review && isInitialized && !isListed(review.commentId) ? review.commentId : ''
  })
  const shownReviews = computed(() => {
    const { items } = list.value
    const review = focusReview.value
    const listed = items.find(({ commentId }) => commentId === review?.commentId)
    // With items c1, c2, c9 and c9 pinned, the result is c9, c1, c2: the listed copy is preferred
    // and taken out of its old place. Without a pin, a listed review keeps its normal position.
    if (!review || (listed && pinnedId.value !== review.commentId)) return items
    return [listed ?? review, ...items.filter((item) => item !== listed)]
  })

  function reset(message = ''): void {
    focus.clear()
    own.reset()
    reviews.reset(message)
  }

  function loadFirst(): void {
    void own.load()
    void reviews.loadFirst()
  }

  async function locateFocus(): Promise<void> {
    if (focus.loading.value) return
    const found = await focus.locate(source.releaseId, source.focusId)
    if (found && found.target.kind !== 'drama_review') focus.dismiss('这条剧评已不可见')
  }

  onLoad((query) => {
    source.releaseId = query.releaseId?.trim() ?? ''
    source.focusId = query.commentId?.trim() ?? ''
    // Without a release nothing is loaded. read and forget check the same thing, so a visitor
    // change doesn't wipe this message.
    if (!source.releaseId) return reviews.reset('缺少作品标识，无法加载剧评')
    isWriting.value = opensAgain(draft)
    loadFirst()
    void locateFocus()
  })

  const visitor = useVisitor({
    read() {
      if (!source.releaseId) return
      loadFirst()
      // A thread that was already found is kept; otherwise the search for it starts afresh.
      if (focus.thread.value) return
      focus.clear()
      void locateFocus()
    },
    forget() {
      if (source.releaseId) reset()
      // submit returns without touching isSubmitting when the visitor has changed meanwhile, so
      // the flag has to be released here.
      isWriting.value = isSubmitting.value = false
    },
  })

  async function submit(review: NewReview): Promise<void> {
    if (isSubmitting.value) return
    if (!hasConsumerSession()) return signInToPublish(draft)
    // Both are taken before the first await, so that they belong to the moment of sending and not
    // to whatever is current when the answer comes.
    const [isStillThere, { toast }] = [visitor.capture(), waysFromHere()]
    isSubmitting.value = true
    const sending = sendComment(draft, { releaseId: source.releaseId, kind: 'drama_review', ...review })
    const result = await tellFailure('剧评', sending)
    if (!isStillThere()) return
    isSubmitting.value = false
    // What was written stays until it has arrived.
    if (!result.ok) return
    isWriting.value = false
    toast({ text: describePublishedReview(review, result.rating) })
    loadFirst()
  }

  function closeReviewPanel(): void {
    // The panel can't be closed while a review is being sent; its outcome decides whether the
    // panel goes or stays.
    if (isSubmitting.value) return
    isWriting.value = false
    layAside(draft)
  }

  return {
    list,
    isLoading,
    own,
    focus,
    focusReview,
    shownReviews,
    draft,
    isWriting,
    isSubmitting,
    submit,
    closeReviewPanel,
    locateFocus,
    loadNext: reviews.loadNext,
    loadOwn: own.load,
    goBack: () => void goBackOrSwitchTab(HOME),
    retry(): void {
      if (isLoading.value || !list.value.isRetryable) return
      // A failed further page is asked for on its own, which keeps the rows above it. Otherwise
      // the first load runs again, the own review included.
      if (reviews.hasFailedAtNext()) reviews.retryNext()
      else loadFirst()
    },
  }
}
