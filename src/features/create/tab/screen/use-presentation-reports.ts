/*
 * Reports the deliveries and asset presentations found in the messages while the list is
 * presented, after the DOM has been updated. Deliveries are remembered by key and reported once
 * per page epoch and account. Assets are not remembered here, so each run of the watcher hands
 * them over again.
 */
import { watch } from 'vue'
import { creationReplyDeliveries } from '../../chat/messages/delivery-binding'
import type { ChatOperations, ConversationView } from './screen-types'

/** Says which questions and assets somebody has really been shown. */
export function usePresentationReports(
  view: () => ConversationView,
  isPresented: () => boolean,
  { deliveryRendered, assetPresentationRendered }: ChatOperations,
): void {
  if (!deliveryRendered && !assetPresentationRendered) return
  let reported = new Set<string>()
  let scope = ''

  function reportDeliveries({ accountId, pageEpoch, messages }: ConversationView): void {
    const ownScope = `${pageEpoch}:${accountId}`
    if (scope !== ownScope) reported = new Set()
    scope = ownScope
    for (const { deliveryId, sourceStatus, replyBinding } of messages.flatMap(creationReplyDeliveries)) {
      if (sourceStatus !== 'current' || !replyBinding) continue
      // The same delivery counts as new when its reply has another seq or text hash.
      const key = `${deliveryId}:${replyBinding.seq}:${replyBinding.textHash}`
      if (reported.has(key)) continue
      reported.add(key)
      deliveryRendered?.(deliveryId)
    }
  }

  function reportAssets({ messages }: ConversationView): void {
    for (const { role, content, showThinking, assetPresentation, seq } of messages) {
      const isShown = role === 'assistant' && content.trim() && !showThinking
      if (isShown && assetPresentation && assetPresentation.replySeq === seq) {
        assetPresentationRendered?.(assetPresentation)
      }
    }
  }

  // isPresented is among the sources, so messages that came in while the list was out of sight are
  // reported once it is shown.
  watch(
    () => [isPresented(), view().messages, view().accountId, view().pageEpoch],
    () => {
      if (!isPresented()) return
      reportDeliveries(view())
      reportAssets(view())
    },
    { immediate: true, flush: 'post' },
  )
}
