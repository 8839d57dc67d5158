/*
 * Reads the three ids that name an offer to write a story, and finds out whether a turn brought a
 * given offer. The turn's own ref is tried first, then those of its assistant replies. A ref that
 * fails to decode counts as missing and so matches nothing.
 */
import * as v from 'valibot'
import { decodeOrNull, filledTrimmed } from '@/lib/decode'
import type { TurnResult } from '../api/chat-records'

const proposalRefSchema = v.object({
  nativeHandoffId: filledTrimmed,
  sourceRpcId: filledTrimmed,
  userMessageEventId: filledTrimmed,
})

/** Names the offer to write a story that a turn has brought. */
export type WritingProposalRef = v.InferOutput<typeof proposalRefSchema>

export const decodeProposalRef = (value: unknown): WritingProposalRef | undefined =>
  decodeOrNull(proposalRefSchema, value) ?? undefined

/** Whether this turn has brought that offer. */
export function turnMatchesProposal(result: TurnResult, ref: WritingProposalRef): boolean {
  const { userMessageEventId, nativeWritingProposalRef, replyItems = [] } = result
  // A turn without an event id may still match by its own ref.
  if (userMessageEventId !== undefined && userMessageEventId !== ref.userMessageEventId) return false
  if (isSameProposal(decodeProposalRef(nativeWritingProposalRef), ref)) return true
  // Replies count only when they answer this turn's event, so without that id they prove nothing.
  return (
    userMessageEventId !== undefined &&
    replyItems.some(
      (item) =>
        item.role === 'assistant' &&
        item.replyToUserMessageEventId === userMessageEventId &&
        isSameProposal(decodeProposalRef(item.nativeWritingProposalRef), ref),
    )
  )
}

/**
 * A missing first fails the first comparison, which keeps the two below from reading it.
 */
const isSameProposal = (first: WritingProposalRef | undefined, second: WritingProposalRef): boolean =>
  first?.nativeHandoffId === second.nativeHandoffId &&
  first.sourceRpcId === second.sourceRpcId &&
  first.userMessageEventId === second.userMessageEventId
