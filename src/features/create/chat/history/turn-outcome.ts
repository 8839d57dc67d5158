/*
 * Tries one part of a turn's result after another and stops at the first that holds something to
 * show. Parts with a decoder count only when they decode, so a malformed one is as good as absent.
 */
import { isObjectRecord } from '@/lib/object-record'
import { decodePointsShortfall } from '../../billing/points-shortfall'
import type { TurnResult } from '../api/chat-records'
import { hasVoiceReply } from '../creation-answer-decode'
import { decodeCreationTask } from './creation-task'
import { decodeProposalRef } from './proposal-ref'

/** Whether a finished turn has brought anything that can be shown. */
export function turnHasOutcome(result: TurnResult): boolean {
  return (
    hasReplyText(result) ||
    decodeCreationTask(result.creationTask) !== null ||
    Boolean(result.foregroundChat?.chatId) ||
    decodePointsShortfall(result.billingRequired) !== null ||
    Boolean(result.storyCards?.length) ||
    (isObjectRecord(result.materialAssessment) && Object.keys(result.materialAssessment).length > 0) ||
    hasVoiceReply(result.creationDeliveryState, result.creationAnswerState) ||
    decodeProposalRef(result.nativeWritingProposalRef) !== undefined
  )
}

/**
 * When replyItems is there, reply isn't looked at, so an empty list means no text even beside a
 * filled reply.
 */
const hasReplyText = ({ reply, replyItems }: TurnResult): boolean =>
  (replyItems?.map((item) => item.text) ?? [reply]).some((text) => text.trim())
