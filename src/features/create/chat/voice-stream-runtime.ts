/*
 * Supplies a voice stream with the requests and the socket of the signed-in account. Scope and
 * access token are captured once, when the stream is made, and serve for the whole take. Requests
 * to create or end it check the scope before sending and again after the answer, and the socket
 * checks it before opening. A cancellation is registered for the stream's lifetime and withdrawn
 * when the stream ends or is cancelled.
 */
import type { ApiRequestOptions } from '@/api/request-client'
import { getConsumerApiClient, getConsumerSession } from '@/api/consumer-auth'
import { noteOwnChange } from '@/api/own-changes'
import { assertConsumerScope, captureConsumerScope, registerConsumerCancellation } from '@/api/service-runtime'
import { assertAiConsent } from '@/features/account/ai-consent/ai-consent'
import { base64ToBytes } from '@/lib/bytes'
import { isObjectRecord } from '@/lib/object-record'
import { serverNowMs } from '@/platform/clock'
import { writeLog } from '@/platform/log'
import { openSocket } from '@/platform/socket'
import { openVoiceStream, type VoiceStream } from './voice/stream/voice-stream'

export type { VoiceFrame, VoiceStream } from './voice/stream/voice-stream'

/** A take, as everything that is sent of it names it. The stream notes how far the phone's clock is off. */
export interface VoiceStreamIdentity {
  streamSessionId: string
  voiceMessageId: string
  clientRequestId: string
  chatId: string
  /** To add to the phone's time, for the server's. */
  displayClockOffsetMs?: number
}

const PATH = '/api/v1/creation/voice-streams'
const TIMEOUT_MS = 12_000

/** Throws, before anything is sent, when the user hasn't agreed or isn't signed in. */
export function createVoiceStream(identity: VoiceStreamIdentity, isActive: () => boolean): VoiceStream {
  assertAiConsent()
  const scope = captureConsumerScope()
  const accessToken = getConsumerSession().getAccessToken()
  if (!accessToken) throw new Error('voice_stream_auth_required')
  const { streamSessionId: sessionId, voiceMessageId, clientRequestId, chatId } = identity
  const streamPath = `${PATH}/${encodeURIComponent(sessionId)}`

  async function request(path: string, options: ApiRequestOptions) {
    assertConsumerScope(scope)
    // The take keeps the token it began with. The header is set by hand, while the client is told
    // to treat the request as anonymous and not to refresh.
    const headers = { Authorization: `Bearer ${accessToken}` }
    const reply = await getConsumerApiClient().request(path, {
      ...options,
      headers,
      timeoutMs: TIMEOUT_MS,
      auth: 'anonymous',
      skipAuthRefresh: true,
    })
    // The scope may have changed during the wait. Throwing here keeps the reply from being used.
    assertConsumerScope(scope)
    return reply
  }

  const stream = openVoiceStream({
    sessionId,
    isActive,
    decode: base64ToBytes,
    async create() {
      const body = JSON.stringify({ sessionId, voiceMessageId, clientRequestId, chatId })
      const { data } = await request(PATH, { method: 'POST', body })
      // Server time minus phone time: 10,500 against 10,000 gives 500 to add. It is written into
      // the caller's own object, and only while the take is active.
      if (isActive()) identity.displayClockOffsetMs = Math.round(serverNowMs() - Date.now())
      // An answer with any other state gives false, while a failed request throws.
      return isObjectRecord(data) && data.state === 'created'
    },
    connect(listener) {
      // Asked again, since time has passed since the stream was made and the consent or the scope
      // may have changed.
      assertAiConsent()
      assertConsumerScope(scope)
      // Replacing the leading `http` by `ws` also turns `https` into `wss`. The trailing slash
      // goes because the path brings its own.
      const url = `${scope.origin.replace(/\/$/, '').replace(/^http/, 'ws')}${streamPath}/audio`
      return openSocket({ url, accessToken, protocol: 'tavlo-audio', ...listener })
    },
    terminate: (reason) =>
      reason === 'cancel'
        ? request(streamPath, { method: 'DELETE' })
        : request(`${streamPath}/abort`, { method: 'POST' }),
    onFinal(record) {
      // `forgetLane` is set only after `openVoiceStream` has returned, so this callback must not
      // run during that call.
      forgetLane()
      noteOwnChange(streamPath)
      const message = `[creation_voice_stream_final] ${JSON.stringify(record)}`
      writeLog({ level: 'info', source: 'features/create/chat/voice-stream-runtime', message })
    },
  })
  const forgetLane = registerConsumerCancellation(stream.cancel)
  return {
    ...stream,
    // Stands after the spread so that it takes the place of the stream's own `cancel`, and
    // withdraws the registration before cancelling.
    cancel() {
      forgetLane()
      stream.cancel()
    },
  }
}
