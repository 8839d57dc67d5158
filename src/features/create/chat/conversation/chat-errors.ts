import { isRefusal, isWorthRetrying } from '@/api/api-client-error'
import { isObjectRecord } from '@/lib/object-record'

// Failures reach the conversation from the request client, from the reply's stream and from its own steps. Each names its
// reason in another place.

interface ChatFailure {
  /** The server's own code says more than the client's. */
  code: string
  status?: number
  isTerminal: boolean
  lastSeq?: number
}

function readFailure(error: unknown): ChatFailure {
  const { serverCode, code, error: event, message, status, terminal, lastSeq } = isObjectRecord(error) ? error : {}
  const reason = [serverCode, code, event, message].find((text) => typeof text === 'string' && text !== '')
  return {
    code: typeof reason === 'string' ? reason : '',
    status: typeof status === 'number' ? status : undefined,
    isTerminal: terminal === true || (isObjectRecord(error) && error.authRecoveryFailed === true),
    lastSeq: typeof lastSeq === 'number' ? lastSeq : undefined,
  }
}

export const chatErrorCode = (error: unknown): string => readFailure(error).code
export const chatErrorStatus = (error: unknown): number | undefined => readFailure(error).status
export const chatErrorSeq = (error: unknown): number | undefined => readFailure(error).lastSeq

export const isChatMissing = (error: unknown): boolean => chatErrorCode(error) === 'creation_chat_not_found'

export const TURN_FAILURE_CODES = ['creation_chat_turn_failed', 'creation_chat_empty_reply']
const UNAVAILABLE_CODES = [
  'creation_chat_unavailable',
  'creation_chat_upstream_error',
  'creation_chat_upstream_timeout',
]
const FINAL_SEND_CODES = [
  'creation_input_superseded',
  'creation_input_ticket_required',
  'creation_input_identity_conflict',
  'insufficient_available',
  'creation_points_required',
]
const TRANSPORT_MESSAGES = [
  'network_error',
  'timeout',
  'request_timeout',
  'transport',
  'HTTP 0',
  'stream_transport_error',
  'stream_ended_before_terminal_event',
  // The chat screen that reads the streams isn't there, or has just gone.
  'sse_bridge_unavailable',
  'sse_bridge_detached',
  'stream poll failed',
  'stream failed',
  'Failed to fetch',
  'Network request failed',
  'Load failed',
  'NetworkError when attempting to fetch resource.',
]

/** The server has given the turn up. */
export function turnFailureCode(error: unknown): string | undefined {
  const { code } = readFailure(error)
  return TURN_FAILURE_CODES.includes(code) ? code : undefined
}

/** Sending the same message again can't help. */
export function finalSendCode(error: unknown): string | undefined {
  const { code } = readFailure(error)
  return turnFailureCode(error) ?? (FINAL_SEND_CODES.includes(code) ? code : undefined)
}

export const isServiceUnavailable = (error: unknown): boolean => UNAVAILABLE_CODES.includes(chatErrorCode(error))

export function isTerminalChatError(error: unknown): boolean {
  const { code, status, isTerminal } = readFailure(error)
  return (
    isTerminal ||
    turnFailureCode(error) !== undefined ||
    code === 'stream_protocol_invalid' ||
    // A server without this question has refused nothing.
    (isRefusal(error) && status !== 404) ||
    status === 401
  )
}

/** It may go better in a moment. */
export function isRetryableChatError(error: unknown): boolean {
  if (isTerminalChatError(error)) return false
  const { code, status = 0 } = readFailure(error)
  if (status !== 0) return isWorthRetrying(error)
  return (
    UNAVAILABLE_CODES.includes(code) ||
    TRANSPORT_MESSAGES.includes(code) ||
    (code.startsWith('request:fail') && !/abort/i.test(code))
  )
}
