/*
 * Turns a spoken yes into a pending discussion that confirms one summary. intentNow takes a
 * snapshot of the active summary, which travels with the voice entry until handOff gets that entry
 * back with its transcript. handOff then checks that chat and story are still the same, saves the
 * discussion, marks the entry as handed off and passes the intent to hear. The snapshot, not the
 * project as it stands by then, says what is confirmed.
 */
import type { CreateChatConversation, IdentifiedDiscussion } from '../../chat/conversation/conversation-types'
import { newClientRequestId } from '../../chat/history/chat-rules'
import { savePendingDiscussion, type PendingDiscussion } from '../../chat/records/pending-discussions'
import type { VoiceOutboxEntry } from '../../chat/voice/outbox/voice-outbox-entry'
import { updateVoiceOutboxRecord } from '../../chat/voice/outbox/voice-outbox-records'
import { isNativeDirectionProject } from '../../project/asset-reading'
import type { CreationProject } from '../../project/creation-project'
import {
  activeReviewItem,
  isConfirmItemText,
  isReviewSnapshot,
  reviewConfirmSnapshot,
  type ReviewSnapshot,
} from '../../project/review-items'
import type { StoryTalk } from './story-talk'

interface ReviewParts {
  project(): CreationProject | null
  focusedStoryId(): string | null
  hear(discussion: IdentifiedDiscussion): void
}

/** Lets somebody say yes to a summary aloud. What they may mean is noted when they begin to speak. */
export function createSpokenReviews(
  talk: Pick<StoryTalk, 'ownerId' | 'chatId'>,
  conversation: Pick<CreateChatConversation, 'createWriteLease' | 'currentInputToken'>,
  { project, focusedStoryId, hear }: ReviewParts,
) {
  /** The summary that the words confirm, or nothing when they say something else. */
  function discussionOf(entry: VoiceOutboxEntry, snapshot: ReviewSnapshot): PendingDiscussion | undefined {
    const { transcript: text = '', userMessageEventId, review, chatId: sessionId, clientRequestId } = entry
    // Without a message id there is nothing to tie the yes to, so handOff gets undefined here for
    // two different cases, and tells them apart by asking isConfirmItemText again.
    if (!review?.commandRequestId || !userMessageEventId || !isConfirmItemText(text)) return undefined
    const { storyId, stage, expectedVersion } = snapshot
    return {
      storyId,
      stage,
      expectedVersion,
      commandRequestId: review.commandRequestId,
      sessionId,
      text,
      chatClientRequestId: clientRequestId,
      identity: { userMessageEventId },
      reviewSnapshot: { ...snapshot },
    }
  }

  return {
    /** What a yes would confirm now. */
    intentNow(): VoiceOutboxEntry['review'] {
      const read = project()
      if (read?.focus.mode !== 'creation' || isNativeDirectionProject(read)) return undefined
      const snapshot = reviewConfirmSnapshot(read, activeReviewItem(read))
      // The request id is made once, with the intent. If handOff runs again for the same entry, it
      // builds the discussion under the same id.
      return snapshot ? { snapshot: { ...snapshot }, commandRequestId: newClientRequestId() } : undefined
    },
    /** The server has a spoken message, and nobody has said anything since. */
    handOff(entry: VoiceOutboxEntry): void {
      const ownerId = talk.ownerId()
      const { review, reviewIntentHandedOff, creationDeliveryRef, chatId, transcript, inputTicket } = entry
      const read = project()
      // The entry's chat must be the open one and also the project's session, or a yes could land
      // on the story of another chat.
      const isHere = chatId === talk.chatId() && read?.sessionId === chatId && read.storyId === focusedStoryId()
      const snapshot = review?.snapshot
      if (!ownerId || !isHere || creationDeliveryRef || reviewIntentHandedOff || !isReviewSnapshot(snapshot)) return
      if (transcript === undefined || isNativeDirectionProject(read)) return
      const discussion = discussionOf(entry, snapshot)
      // The message may still get its name.
      if (!discussion && isConfirmItemText(transcript)) return
      // Saving comes before the mark. When it fails, the entry stays unmarked and a later call can
      // still take it up.
      if (discussion && !savePendingDiscussion(ownerId, discussion)) return
      // Words that are no yes are marked as well, so they are not looked at again.
      updateVoiceOutboxRecord(ownerId, entry.clientRequestId, { reviewIntentHandedOff: true })
      if (!discussion?.identity || !inputTicket) return
      const intent = { ...discussion, inputTicket }
      // Saved a second time, now with the ticket, so that the stored record matches the intent
      // that hear is given.
      savePendingDiscussion(ownerId, intent)
      const writeLease = conversation.createWriteLease(conversation.currentInputToken())
      const { identity, text, stage: creationStage } = discussion
      hear({ intent, identity, text, creationStage, sessionId: chatId, inputTicket, writeLease })
    },
  }
}
