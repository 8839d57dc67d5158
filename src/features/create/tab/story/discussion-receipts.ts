/*
 * Asks the server for the receipts of a discussion's confirm command and, if there is one, its
 * resume command, and removes the stored record when they are settled. A check already running for
 * the same owner, story and request isn't started twice.
 */
import type { CreationChatApi } from '../../chat/api/creation-chat-api'
import { removePendingDiscussion, type PendingDiscussion } from '../../chat/records/pending-discussions'
import type { StoryTalk } from './story-talk'

/** Forgets a discussion once the server tells what has become of all its commands. Nobody waits for it. */
export function createReceiptCheck(
  talk: Pick<StoryTalk, 'ownerId'>,
  api: Pick<Required<CreationChatApi>, 'fetchCreationReceipt'>,
) {
  const running = new Set<string>()

  return async ({ storyId, commandRequestId, resumeCommand }: PendingDiscussion): Promise<void> => {
    const ownerId = talk.ownerId()
    const key = [ownerId, storyId, commandRequestId].join(':')
    if (!ownerId || running.has(key)) return
    running.add(key)
    // Without a resume command both ids are the same, and the set leaves one request.
    const requestIds = new Set([commandRequestId, resumeCommand?.requestId ?? commandRequestId])
    const receipts = await Promise.all([...requestIds].map((id) => api.fetchCreationReceipt(storyId, id)))
    running.delete(key)
    // An absent receipt counts as settled. One that is found under another original request id
    // doesn't, and keeps the record.
    const isSettled = receipts.every(
      (receipt) =>
        receipt.status === 'absent' || (receipt.status === 'found' && receipt.original.requestId === receipt.requestId),
    )
    if (isSettled) removePendingDiscussion(ownerId, commandRequestId)
  }
}
