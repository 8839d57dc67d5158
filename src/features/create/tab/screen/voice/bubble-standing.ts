import type { VoiceBubble } from '../../../chat/messages/voice-bubble'
import { describeVoiceFailure, HEARD_WITHOUT_REPLY } from '../../../chat/voice/outbox/describe-voice-failure'
import { voiceFailureMessage } from '../../../chat/voice/outbox/voice-failures'
import type { VoicesView } from '../screen-types'

/** A bubble as it is seen just now. Gives the same record while nothing is to be added to it. */
export function showVoice(bubble: VoiceBubble, voices: VoicesView | undefined): VoiceBubble {
  const expanded = voices?.expandedTranscripts.has(bubble.voiceMessageId) ?? true
  const isHeard = voices?.playback.voiceMessageId === bubble.voiceMessageId
  if (!expanded && !isHeard) return bubble
  const { state, progress } = (isHeard && voices?.playback) || { state: 'idle', progress: 0 }
  return { ...bubble, expanded, playback: state === 'ended' ? 'idle' : state, progress }
}

export interface BubblePlace {
  /** The row can be looked at, and nothing can be done with it. */
  isReadOnly: boolean
  /** How its delivery went is told with the reply. */
  isFeedbackMoved: boolean
}

/** What can be done with a voice message, and what is said about it. */
export interface BubbleStanding {
  canPlay: boolean
  isBusy: boolean
  /** Nobody knows yet what became of it. */
  needsUpdate: boolean
  /** Only a new recording helps. */
  canRecordAgain: boolean
  canRetry: boolean
  canDiscard: boolean
  /** Empty while buttons say it, or nothing is to be said. */
  status: string
}

const SCOPE_CHANGED = 'creation_input_scope_changed'

export function bubbleStandingOf(bubble: VoiceBubble, place: BubblePlace): BubbleStanding {
  const hasFailed = bubble.state === 'failed'
  const isOpen = Boolean(bubble.replyReadFailed || bubble.recoveryPending)
  const needsUpdate = !place.isReadOnly && !hasFailed && !bubble.agentProcessing && isOpen
  const isOnItsWay = bubble.state === 'uploading' || bubble.state === 'sending'
  const ways = hasFailed && !place.isReadOnly ? waysOn(bubble) : NO_WAY_ON
  const hasButtons = needsUpdate || ways.canRecordAgain || ways.canRetry
  return {
    ...ways,
    needsUpdate: needsUpdate && !place.isFeedbackMoved,
    isBusy: !hasFailed && !bubble.agentProcessing && (needsUpdate ? bubble.recoveryBusy === true : isOnItsWay),
    canPlay: isHearable(bubble),
    status: hasButtons || place.isFeedbackMoved ? '' : statusOf(bubble, isOpen),
  }
}

const NO_WAY_ON = { canRecordAgain: false, canRetry: false, canDiscard: false }

function waysOn({ failureCode, failureStage, inAgentConversation, canRetry, canDiscard }: VoiceBubble) {
  const failure = { code: failureCode, stage: failureStage, inAgentConversation, retryable: canRetry }
  const { retryable, discardable } = describeVoiceFailure(failure)
  const mayGo = discardable && canDiscard !== false
  return {
    canRecordAgain: mayGo && voiceFailureMessage(failureCode) !== null,
    canRetry: retryable,
    canDiscard: mayGo,
  }
}

function isHearable({ state, archiveState, mediaId, audioUrl }: VoiceBubble): boolean {
  if (archiveState === 'pending' || archiveState === 'failed') return false
  if (state === 'ready') return true
  return Boolean(mediaId || (state === 'failed' && audioUrl)) && state !== 'uploading'
}

function statusOf(bubble: VoiceBubble, isOpen: boolean): string {
  const { state, failureCode, recoveryBusy } = bubble
  if (state === 'failed') {
    return bubble.inAgentConversation || failureCode === HEARD_WITHOUT_REPLY ? '回复未完成' : '未发送'
  }
  if (bubble.playback === 'failed') return ''
  if (failureCode === SCOPE_CHANGED) {
    return recoveryBusy ? '会话状态已变化，正在核对原请求…' : '会话状态已变化，录音已保留，请更新状态'
  }
  if (bubble.agentProcessing) return ''
  if (isOpen) return recoveryBusy ? '确认中…' : '待确认'
  if (state === 'ready') return ''
  return bubble.transcript?.trim() ? '发送中…' : '识别中…'
}
