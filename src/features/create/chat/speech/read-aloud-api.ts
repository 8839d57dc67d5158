/*
 * Asks the server for speech with plain requests: whether it can speak, a new address for an
 * existing piece, and a whole message as one sound. Each answer has to fit a schema before it is
 * used. The question about the voice turns a failed request into 'unavailable', while the other
 * two pass the failure on, so their callers must handle it.
 */
import * as v from 'valibot'
import { decode, decodeOrNull, filled } from '@/lib/decode'
import { isAbsoluteHttpUrl } from '@/lib/http-url'
import { creationPath, postCreation, requestCreation } from '../api/creation-request'
import type { ReadAloudTarget } from '../messages/display-message'

export type ReadAloudCapability = 'unknown' | 'ready' | 'unavailable'

const ACCESS_TIMEOUT_MS = 15_000
/**
 * Much longer than for an address, because the answer counts only once its state is 'ready'.
 */
const SYNTHESIS_TIMEOUT_MS = 100_000

const audioUrl = v.pipe(v.string(), v.check(isAbsoluteHttpUrl, 'creation_tts_payload_invalid'))
const capabilitySchema = v.object({ available: v.literal(true), voiceKey: filled })
const accessSchema = v.object({ audioUrl })
const speechSchema = v.object({ state: v.literal('ready', 'creation_tts_payload_invalid'), audioUrl })

/** Whether the server has a voice. */
export async function fetchTtsCapability(): Promise<ReadAloudCapability> {
  // A failed request becomes undefined, which doesn't fit the schema and so reads as
  // 'unavailable'. 'unknown' never comes from here.
  return decodeTtsCapability(await requestCreation('/tts/capability').catch(() => undefined))
}

export const decodeTtsCapability = (data: unknown): ReadAloudCapability =>
  decodeOrNull(capabilitySchema, data) ? 'ready' : 'unavailable'

/** Gives a fresh address for a piece of speech. */
export async function fetchTtsAudioAccess(mediaId: string, signal: AbortSignal): Promise<string> {
  const path = creationPath`/tts/audio/${mediaId}/access`
  return decode(accessSchema, await requestCreation(path, { signal, timeoutMs: ACCESS_TIMEOUT_MS })).audioUrl
}

/** Has a message read aloud in one piece. */
export async function fetchReadAloudAudio(
  chatId: string,
  { chatId: ownChatId, ...ref }: ReadAloudTarget,
  requestId: string,
  signal: AbortSignal,
): Promise<string> {
  // The target's own chat wins over the open one. It goes into the path only; the body carries the
  // rest of the target.
  const path = creationPath`/chats/${ownChatId ?? chatId}/read-aloud`
  const options = { signal, requestId, timeoutMs: SYNTHESIS_TIMEOUT_MS }
  return decode(speechSchema, await postCreation(path, ref, options)).audioUrl
}
