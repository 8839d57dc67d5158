/*
 * Sends a recording to the speech service and gives back its text, or a failure to show. Files and
 * blobs differ only in how their form and their idempotency key are made; both then go through
 * `recognize`, which asks for a quote, shows its price and sends the same form again for the text.
 * The key is stored before anything is sent, so a try that fails on the way finds it again.
 */
import { decodeOrNull } from '@/lib/decode'
import { showToast } from '@/platform/messages'
import { createUuid } from '@/platform/random'
import { readRecordingBytes } from '../../voice-recording-bytes'
import type { VoiceFailure, VoiceRecognition } from '../capture/voice-capture-types'
import { voiceMessageQuoteSchema, type VoiceMessageQuote } from '../delivery/voice-message-records'
import {
  parseVoiceRecognizePayload,
  readVoiceEnvelope,
  voiceSignInFailure,
  VOICE_SERVICE_BAD_RESPONSE_MESSAGE,
  VOICE_UPLOAD_FAILED_MESSAGE,
  voiceFailure,
} from './recognition-reply'
import { captureVoiceAuth, voiceQuoteUrl, voiceRecognizeUrl, type VoiceAuth } from './voice-auth'
import { uploadVoiceForm, withVoiceAuthRetry, type VoiceUploadOutcome } from './voice-upload'

export { parseVoiceRecognizePayload } from './recognition-reply'

/** The same try of the same recording is billed once, however often its answer is lost. */
const fileIdempotencyKeys = new Map<string, string>()
/**
 * Held weakly, so a key goes when its Blob does. Nothing deletes it after a success: the same Blob
 * keeps its key.
 */
const blobIdempotencyKeys = new WeakMap<Blob, string>()

/** Turns a recorded file into text. */
export async function recognizeVoiceFile(path: string): Promise<VoiceRecognition> {
  const auth = captureVoiceAuth()
  if (!auth) return voiceSignInFailure()
  const key = fileIdempotencyKeys.get(path) ?? createUuid()
  fileIdempotencyKeys.set(path, key)
  // Lower case, because recorders may write `.M4A`; a path without an extension sends no format.
  const format = /\.([a-z\d]+)$/i.exec(path)?.[1]?.toLowerCase()
  const result = await recognize(auth, key, async () => {
    const form = new FormData()
    if (format) form.set('format', format)
    form.set('audio', new Blob([new Uint8Array(await readRecordingBytes(path))]), path.replace(/^.*\//, ''))
    return form
  })
  // The same path may be recognized again later, and that is a new try with a key of its own.
  // After a failure the key has to stay, since the server may have done the work although its
  // answer was lost.
  if (result.ok) fileIdempotencyKeys.delete(path)
  return result
}

/** Turns what a browser has recorded into text. */
export async function recognizeVoiceBlob(audio: Blob): Promise<VoiceRecognition> {
  const auth = captureVoiceAuth()
  if (!auth) return voiceSignInFailure()
  const key = blobIdempotencyKeys.get(audio) ?? createUuid()
  blobIdempotencyKeys.set(audio, key)
  return recognize(auth, key, async () => {
    const form = new FormData()
    form.set('audio', audio, 'recording.webm')
    return form
  })
}

/** Asks for the price first, and then for the text. */
async function recognize(auth: VoiceAuth, key: string, createForm: () => Promise<FormData>): Promise<VoiceRecognition> {
  let form: FormData | undefined
  const send = (url: string, headers: Record<string, string>): Promise<VoiceUploadOutcome> =>
    withVoiceAuthRetry(auth, async (accessToken) => {
      // Built at the first request and then shared by the quote, the recognition and any repeat
      // with a renewed token, so the recording is read only once.
      form ??= await createForm()
      return uploadVoiceForm(url, form, { Authorization: `Bearer ${accessToken}`, ...headers })
    })
  const quote = parseVoiceQuote(await send(voiceQuoteUrl(), {}))
  // Only a failure has an `ok` member; a quote has none.
  if ('ok' in quote) return quote
  showVoiceQuoteToast(quote)
  // The key goes with this request alone, not with the quote. The billing headers name the policy
  // and the maximum that the quote gave.
  const outcome = await send(voiceRecognizeUrl(), { 'Idempotency-Key': key, ...voiceBillingHeaders(quote) })
  return outcome.kind === 'response'
    ? parseVoiceRecognizePayload(outcome.status, outcome.body)
    : uploadFailureOf(outcome)
}

const uploadFailureOf = ({ kind }: VoiceUploadOutcome): VoiceFailure =>
  kind === 'unauthorized' ? voiceSignInFailure() : voiceFailure(VOICE_UPLOAD_FAILED_MESSAGE)

function parseVoiceQuote(outcome: VoiceUploadOutcome): VoiceMessageQuote | VoiceFailure {
  if (outcome.kind !== 'response') return uploadFailureOf(outcome)
  if (outcome.status !== 200) {
    const refusal = parseVoiceRecognizePayload(outcome.status, outcome.body)
    // Any status but 200 is read as a failure, so the first branch serves the type: it rules out a
    // success that can't occur here.
    return refusal.ok ? voiceFailure(VOICE_SERVICE_BAD_RESPONSE_MESSAGE) : refusal
  }
  const quote = decodeOrNull(voiceMessageQuoteSchema, readVoiceEnvelope(outcome.body).data)
  if (!quote) return voiceFailure(VOICE_SERVICE_BAD_RESPONSE_MESSAGE)
  // A quote can be well formed and still say that the service won't run; stopping here keeps the
  // recognition request from being sent.
  return quote.executable ? quote : voiceFailure('语音识别服务暂未开放')
}

function voiceBillingHeaders({ reservedPoints, policyVersion }: VoiceMessageQuote): Record<string, string> {
  // Both values are needed together; if either is null, the request carries no billing headers at
  // all.
  if (reservedPoints === null || policyVersion === null) return {}
  return {
    'X-Model-Billing-Policy-Version': String(policyVersion),
    'X-Model-Billing-Maximum-Points': String(reservedPoints),
  }
}

function showVoiceQuoteToast({ reservedPoints }: VoiceMessageQuote): void {
  // A price of null or 0 shows nothing.
  if (reservedPoints !== null && reservedPoints > 0) showToast({ text: `本次最高应付 ${reservedPoints} 积分` })
}
