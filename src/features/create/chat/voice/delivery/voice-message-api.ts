/*
 * Turns operations on voice messages into HTTP calls and checks most answers before a caller sees
 * them. Everything passes through `request`, and `command` is its POST form with a time limit.
 * Sending by media id and retrying go through `commandOrWait`, which turns to an older path only
 * if the newer one is unknown to the server. Their answers end in `receiptOf`, so a send that
 * resolves means a delivered message, and anything less rejects with a code.
 */
import { failureFacts } from '@/api/api-client-error'
import { getConsumerApiClient } from '@/api/consumer-auth'
import type { ApiRequestOptions, RequestClient } from '@/api/request-client'
import { decodeOrNull } from '@/lib/decode'
import { isObjectRecord } from '@/lib/object-record'
import { creationPath } from '../../api/creation-request'
import type { DeliveryReceipt } from '../../creation-delivery-decode'
import { trimmedText } from '../outbox/voice-readers'
import type { Waveform } from '../waveform'
import { VOICE_INTERRUPTED } from './guarded-voice-client'
import {
  decodeVoiceDeliveryResult,
  decodeVoiceMessage,
  voiceMessageQuoteSchema,
  type VoiceDeliveryResult,
  type VoiceMessageQuote,
  type VoiceMessageStatus,
} from './voice-message-records'

/** The place in the conversation that was reserved for an attempt. */
export interface VoiceInputTicket {
  attemptId: string
}

interface VoiceSending {
  chatId: string
  clientRequestId: string
  voiceMessageId: string
  inputTicket?: VoiceInputTicket
  streamSessionId?: string
  creationDeliveryRef?: DeliveryReceipt
}

export interface StreamVoiceSending extends VoiceSending {
  durationMs: number
  waveform?: Waveform
}

export interface MediaVoiceSending extends VoiceSending {
  mediaId: string
}

export interface VoiceRetry extends Pick<
  VoiceSending,
  'chatId' | 'voiceMessageId' | 'clientRequestId' | 'inputTicket'
> {}

export interface VoiceIntent {
  chatId: string
  attemptId: string
  logicalMessageId: string
  medium: 'voice'
}

export type VoiceMessageApi = ReturnType<typeof createVoiceMessageApi>

interface VoiceMessageApiOptions {
  /**
   * If left out, the consumer client is looked up again for every request, not once when the api
   * is made.
   */
  client?: Pick<RequestClient, 'request'>
  /** Asked before a message is sent on another road than at first. */
  isCurrent?(): boolean
}

const CALL_TIMEOUT_MS = 20_000
/**
 * Six times the normal limit, because the older paths hold back their answer until the chat has
 * replied.
 */
const SLOW_CALL_TIMEOUT_MS = 120_000
const QUOTE_TIMEOUT_MS = 30_000
const ROOT = '/api/v1/creation'
const messagePath = (chatId: string, voiceMessageId: string): string =>
  ROOT + creationPath`/chats/${chatId}/voice-messages/${voiceMessageId}`

/** The server's side of voice messages. Every operation rejects when it fails. */
export function createVoiceMessageApi({ client, isCurrent = () => true }: VoiceMessageApiOptions = {}) {
  async function request(path: string, options: ApiRequestOptions & { content?: object } = {}): Promise<unknown> {
    const { content, ...rest } = options
    const headers = { 'X-LUMO-Voice-Presentation': 'deferred-v1' }
    const body = content && JSON.stringify(content)
    // Headers and body come after `rest`, so headers given in the options are replaced, not
    // merged. Without content the body stays undefined. The returned data is unchecked, and
    // decoding is left to the caller.
    return (await (client ?? getConsumerApiClient()).request(path, { ...rest, headers, body })).data
  }

  const command = (path: string, content: object, timeoutMs: number): Promise<unknown> =>
    request(path, { method: 'POST', content, timeoutMs })

  /** Older servers answer only when the chat has replied. */
  async function commandOrWait(path: string, olderPath: string, content: object): Promise<VoiceDeliveryResult> {
    try {
      return receiptOf(await command(path, content, CALL_TIMEOUT_MS))
    } catch (error) {
      // Timeouts end here, and so do the errors of `receiptOf`, since it runs inside the `try`.
      // The command may have arrived in those cases, and sending it again could repeat it.
      if (!isUnknownPath(error)) throw error
      // The first call takes time, and the sender may no longer be current when it fails. The
      // second call goes out only if it still is; the 404 is kept as the cause.
      if (!isCurrent()) throw new Error(VOICE_INTERRUPTED, { cause: error })
      return receiptOf(await command(olderPath, content, SLOW_CALL_TIMEOUT_MS))
    }
  }

  return {
    // The chat goes into the path and the rest of the intent into the body. The answer is handed
    // back undecoded.
    reserveInputIntent({ chatId, ...intent }: VoiceIntent): Promise<unknown> {
      return request(ROOT + creationPath`/chats/${chatId}/input-intents`, { method: 'POST', content: intent })
    },

    async quoteVoiceMessage(mediaId: string): Promise<VoiceMessageQuote> {
      const quote = await command(`${ROOT}/voice-messages/quote`, { mediaId }, QUOTE_TIMEOUT_MS)
      return decodeOrNull(voiceMessageQuoteSchema, quote) ?? fail('voice_quote_invalid')
    },

    /** The sound has reached the server already, or comes later. */
    async sendStreamVoiceMessage(message: StreamVoiceSending): Promise<VoiceDeliveryResult> {
      // There is no older path for streams, so a 404 reaches the caller as it is.
      return receiptOf(await command(`${ROOT}/voice-stream-commands`, message, CALL_TIMEOUT_MS))
    },

    sendVoiceMessage(message: MediaVoiceSending): Promise<VoiceDeliveryResult> {
      return commandOrWait(`${ROOT}/voice-message-commands`, `${ROOT}/voice-messages`, message)
    },

    async fetchVoiceAudioUrl(chatId: string, voiceMessageId: string): Promise<string> {
      const path = `${messagePath(chatId, voiceMessageId)}/audio-url`
      const data = await request(path, { timeoutMs: CALL_TIMEOUT_MS })
      // An empty text counts as a missing address too, which is why this is `||` and not `??`.
      return (isObjectRecord(data) && trimmedText(data.audioUrl)) || fail('voice_audio_url_missing')
    },

    async fetchVoiceMessageState(
      chatId: string,
      voiceMessageId: string,
      signal?: AbortSignal,
    ): Promise<VoiceMessageStatus> {
      const data = await request(messagePath(chatId, voiceMessageId), { timeoutMs: CALL_TIMEOUT_MS, signal })
      const message = isObjectRecord(data) ? decodeVoiceMessage(data.voiceMessage) : null
      // A well-formed status of another message or chat must not be taken for this one. A refused
      // answer fails here as well, since undefined doesn't equal the id.
      const isAskedFor = message?.voiceMessageId === voiceMessageId && message.chatId === chatId
      return isAskedFor ? message : fail('voice_message_state_invalid')
    },

    retryVoiceMessage({ chatId, voiceMessageId, inputTicket }: VoiceRetry): Promise<VoiceDeliveryResult> {
      const path = messagePath(chatId, voiceMessageId)
      // The message is named by the path alone. Without a ticket the body holds only the chat,
      // because JSON leaves out undefined values.
      return commandOrWait(`${path}/retry-async`, `${path}/retry`, { chatId, inputTicket })
    },

    async discardVoiceMessage(chatId: string, voiceMessageId: string): Promise<void> {
      await request(messagePath(chatId, voiceMessageId), { method: 'DELETE', timeoutMs: QUOTE_TIMEOUT_MS })
    },
  }
}

function receiptOf(data: unknown): VoiceDeliveryResult {
  // The server took the command but has no result yet. `describeVoiceFailure` offers no retry for
  // this code, so a message still in progress isn't sent twice.
  if (isObjectRecord(data) && data.accepted === true) fail('creation_voice_processing')
  const receipt = decodeVoiceDeliveryResult(data)
  // A readable receipt whose message is `received`, `failed` or `deleted` is refused too.
  return receipt?.voiceMessage.state === 'delivered' ? receipt : fail('voice_message_response_invalid')
}

/** Other 404s speak of the chat or the message. */
function isUnknownPath(error: unknown): boolean {
  // A 404 without a code counts as an unknown path, while one with `creation_chat_not_found`
  // doesn't.
  const { status, serverCode = 'not_found' } = failureFacts(error)
  return status === 404 && serverCode === 'not_found'
}

/**
 * Returning `never` lets it stand behind `??` and `||` without widening the result's type.
 */
function fail(code: string): never {
  throw new Error(code)
}
