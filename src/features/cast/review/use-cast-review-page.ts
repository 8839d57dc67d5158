/*
 * Drives the review of one invitation from the page's lifecycle. Admission starts a client, whose
 * changes replace the shared state, and the computed values derive from that state what the page
 * shows and whether deciding is blocked. Hiding drops the preview and showing again reloads.
 * Unloading, disposal of the scope or another signed-in user ends the client, after which loading
 * and deciding do nothing.
 */
import { computed, onScopeDispose, ref, shallowRef } from 'vue'
import { readSessionOwner, subscribeSessionChanges } from '@/features/account/session-currency'
import { useAdmission } from '@/features/account/use-admission'
import { keptText } from '@/features/account/kept-words'
import { showScopedToast } from '@/components/toast/scoped-toast'
import { tellFailure } from '@/features/account/tell-failure'
import { onHide, onShow, onUnload, type PageRecord } from '@/platform/page-host'
import { createCastReviewClient, INITIAL_CAST_REVIEW } from './review-client'
import { hasCastMaterial, isCastReviewable } from './review-record'
import type { CastReviewAction } from './review-requests'
import { reviewContextOf, reviewStatusLabel, SAMPLE_REVIEW } from './review-texts'

/** The page on which an author decides who acts in a promo video. Call it in the page's setup. */
export function useCastReviewPage() {
  const state = shallowRef({ ...INITIAL_CAST_REVIEW, loading: true })
  const invitation = ref('')
  // Takes a getter, because the invitation id is only known once begin has run.
  const reason = keptText('cast-review', () => invitation.value)
  const isSample = ref(false)
  let client: ReturnType<typeof createCastReviewClient> | undefined
  let isHidden = false
  let scope = ''

  function begin({ assetId = '', invitationId, inviteId = '', visualSeed }: PageRecord['options']): void {
    // The sample never gets a client, so its buttons, reloads and session changes have no effect.
    if (visualSeed === '1') {
      isSample.value = true
      state.value = { ...INITIAL_CAST_REVIEW, message: '演示资料，仅供查看' }
      return
    }
    // Remembers whose session the client belongs to; the session listener below compares against
    // it.
    scope = readSessionOwner()
    invitation.value = invitationId ?? inviteId
    const ids = { assetId, invitationId: invitationId ?? inviteId }
    client = createCastReviewClient({ ...ids, changed: (next) => void (state.value = next) })
    void client.load()
  }

  // Runs on unload and again on disposal; the second run finds no client and does nothing.
  function end(): void {
    client?.dispose()
    client = undefined
  }

  /** What came of it stands with the person, who may be out of sight. */
  async function decide(action: CastReviewAction): Promise<void> {
    if (!client) return
    // Read before submitting, because the client replaces the state while the request is under
    // way.
    const before = state.value.item?.creatorReviewState
    const sending = reason.beginSending()
    const { roleName } = reviewContextOf(state.value.item)
    await tellFailure(`「${roleName}」的参演审核`, client.submit(action, reason.value), () => true)
    const { item } = state.value
    // Only a changed review state counts as a decision that has arrived. After a failure, or once
    // a change of user has emptied the item, neither hasArrived nor the toast is reached.
    if (!item || item.creatorReviewState === before) return
    sending.hasArrived()
    showScopedToast(reviewStatusLabel(item), () => !isHidden)
  }

  const isAdmitted = useAdmission(begin)
  onHide(() => {
    isHidden = true
    client?.clearMaterialPreview()
  })
  onShow(() => {
    // The first show follows no hiding, so it doesn't repeat the load that begin has started.
    if (isHidden) void client?.load()
    isHidden = false
  })
  onUnload(end)
  onScopeDispose(end)
  onScopeDispose(
    subscribeSessionChanges(() => {
      // A session change that leaves the owner the same keeps the client and what it has loaded.
      if (!client || readSessionOwner() === scope) return
      end()
      state.value = { ...INITIAL_CAST_REVIEW, message: '登录状态已变化，请返回重新进入。' }
    }),
  )

  const isReviewable = computed(() => state.value.item !== null && isCastReviewable(state.value.item))
  return {
    isAdmitted,
    isSample,
    state,
    reason,
    isReviewable,
    context: computed(() => (isSample.value ? SAMPLE_REVIEW : reviewContextOf(state.value.item))),
    isBlocked: computed(() => {
      const { blocked, busy, previewStatus } = state.value
      // The author can't decide before the material has been seen: "preparing" still blocks, and
      // only "ready" lets a reviewable item through.
      return blocked || busy || previewStatus !== 'ready' || !isReviewable.value
    }),
    /** What will be read again counts as being read, so that it keeps its place on the page. */
    previewStatus: computed(() => {
      const { item, previewStatus } = state.value
      return previewStatus === 'none' && item && hasCastMaterial(item) ? 'loading' : previewStatus
    }),
    load: () => void client?.load(),
    accept: () => decide('accept'),
    decline: () => decide('decline'),
    askAgain: () => decide('request_reupload'),
    previewReady: (token: string) => client?.previewReady(token),
    previewFailed: (token: string) => client?.previewFailed(token),
  }
}
