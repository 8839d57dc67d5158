/*
 * Makes the server calls that bring the sound of a voice message into storage: opening an upload
 * session, reading it, finalizing it and attaching the stored media to the message. They share one
 * request helper, and each checks the answer against a schema before handing it on. No state is
 * kept here, and apart from a 404 on reading, errors go to the caller.
 */
import * as v from 'valibot'
import type { RequestClient } from '@/api/request-client'
import { decode, filled, lenient, textIfGiven } from '@/lib/decode'
import { creationPath } from '../../api/creation-request'
import { asRecord } from '../outbox/voice-readers'
import type { VoiceArchive } from './voice-archives'

type Client = Pick<RequestClient, 'request'>

const TIMEOUT_MS = 20_000
const SESSIONS = '/api/v1/upload-sessions'

/** The upload of one recording. */
const archiveSessionSchema = v.object({
  uploadSessionId: filled,
  /** "uploading", "verifying", "completed", "failed", "expired" or "aborted". */
  state: v.string(),
  /** Where the bytes go. */
  upload: lenient(v.object({ uploadUrl: filled, headers: v.record(v.string(), v.string()) })),
  mediaId: lenient(v.nullable(v.string())),
  failureReason: textIfGiven,
})
export type ArchiveSession = v.InferOutput<typeof archiveSessionSchema>

const attachedSchema = v.object({
  voiceMessage: v.object({
    archiveState: textIfGiven,
    archiveFailureCode: textIfGiven,
    mediaId: lenient(v.nullable(v.string())),
  }),
})

/**
 * Sends a POST unless told otherwise. Without `content` the body stays undefined, as when a
 * session is read or finalized. The result is unchecked data that the caller has to decode.
 */
async function request(client: Client, path: string, content?: object, method = 'POST'): Promise<unknown> {
  const body = content && JSON.stringify(content)
  return (await client.request(path, { method, timeoutMs: TIMEOUT_MS, body })).data
}

/** One that the server has forgotten has expired. */
export async function readArchiveSession(client: Client, sessionId: string): Promise<ArchiveSession> {
  try {
    return decode(archiveSessionSchema, await request(client, SESSIONS + creationPath`/${sessionId}`, undefined, 'GET'))
  } catch (error) {
    if (asRecord(error)?.status !== 404) throw error
    // This answer has neither `upload` nor `mediaId`, so callers must be ready for both to be
    // missing.
    return { uploadSessionId: sessionId, state: 'expired' }
  }
}

export const finalizeArchiveSession = async (client: Client, sessionId: string): Promise<ArchiveSession> =>
  decode(archiveSessionSchema, await request(client, SESSIONS + creationPath`/${sessionId}/finalize-single`))

export async function openArchiveSession(
  client: Client,
  { voiceMessageId, filename, mimeType }: VoiceArchive,
  file: { sizeBytes: number; sha256: string },
): Promise<ArchiveSession> {
  // The path names the voice message, as there is no session id yet; that comes with the answer.
  const path = SESSIONS + creationPath`/voice-archives/${voiceMessageId}`
  // Size and hash come from `file`, whereas the name and type are those of the archive record.
  const content = { filename, size_bytes: file.sizeBytes, mime_type: mimeType, sha256: file.sha256 }
  return decode(archiveSessionSchema, await request(client, path, content))
}

/** Gives the message its sound. */
export async function attachArchive(client: Client, { chatId, voiceMessageId }: VoiceArchive, mediaId: string) {
  const path = `/api/v1/creation${creationPath`/chats/${chatId}/voice-messages/${voiceMessageId}/archive`}`
  return decode(attachedSchema, await request(client, path, { mediaId })).voiceMessage
}
