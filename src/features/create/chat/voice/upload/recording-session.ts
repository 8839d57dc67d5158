/*
 * Wraps the upload-session endpoints for one recording and checks the session answers against a
 * schema. Calls go through request, which bounds their time, except abort, which goes straight to
 * the client. A session is begun or read first, its parts are then renewed, reconciled and
 * confirmed, and finalize hands over the list of confirmed parts.
 */
import * as v from 'valibot'
import type { ApiRequestOptions, RequestClient } from '@/api/request-client'
import { decodePartGrants, type UploadPartGrant } from '@/api/uploads/upload-session-decode'
import { decode, decodeOrNull, filled, lenient, readableEntries, textIfGiven } from '@/lib/decode'
import { isObjectRecord } from '@/lib/object-record'
import { settleWithin } from '@/lib/settle-within'

const confirmedPartSchema = v.object({ partNumber: v.number(), etag: v.string(), sha256: v.string() })
/** A part that the server holds. */
export type ConfirmedPart = v.InferOutput<typeof confirmedPartSchema>

/**
 * The parts stay undecoded here; decodePartGrants reads them when the session is adopted.
 */
const sessionSchema = v.object({
  uploadSessionId: filled,
  /** "uploading", "verifying", "completed", "failed", "aborted" or "expired". */
  state: v.string(),
  mediaId: lenient(v.nullable(v.string())),
  failureReason: textIfGiven,
  declaration: lenient(v.object({ partSizeBytes: v.number() })),
  parts: v.optional(v.unknown()),
  confirmedParts: lenient(readableEntries(confirmedPartSchema)),
})
export type RecordingSession = v.InferOutput<typeof sessionSchema>

export interface RecordingCallOptions {
  recordingId: string
  client: Pick<RequestClient, 'request'>
  /** Throws once nothing may be sent any more; else gives how long a request may take. */
  requestTimeMs(): number
}

/** The server's side of a recording that is uploaded in parts. */
export function createRecordingCalls({ recordingId, client, requestTimeMs }: RecordingCallOptions) {
  // Encoding keeps the id within one path segment: "a/b" becomes "a%2Fb".
  const id = encodeURIComponent(recordingId)
  const sessionPath = `/api/v1/upload-sessions/${id}`

  async function request(path: string, timeLeftMs: number, options: ApiRequestOptions = {}): Promise<unknown> {
    // The tighter limit wins: with 9000 ms left for the try and 5000 ms allowed for a request, it
    // gets 5000.
    const timeoutMs = Math.min(timeLeftMs, requestTimeMs())
    const stopping = new AbortController()
    try {
      const sending = client.request(path, { ...options, timeoutMs, signal: stopping.signal })
      const { data } = await settleWithin(sending, timeoutMs, () => new Error('timeout'))
      // Asked again for its throw alone: an answer that comes after sending was stopped must not
      // be acted on.
      requestTimeMs()
      return data
    } finally {
      // settleWithin stops waiting but doesn't end the request, so a late one is aborted here.
      // After a finished request this changes nothing.
      stopping.abort()
    }
  }

  // Without content the body is undefined, so the request carries none.
  const post = (step: string, timeLeftMs: number, content?: object): Promise<unknown> =>
    request(sessionPath + step, timeLeftMs, { method: 'POST', body: content && JSON.stringify(content) })
  // The server's field names differ from the app's; confirm and finalize share this translation.
  const named = ({ partNumber, etag, sha256 }: ConfirmedPart) => ({ part_number: partNumber, etag, sha256 })

  return {
    begin: async (timeLeftMs: number): Promise<RecordingSession> =>
      decode(sessionSchema, await request(`/api/v1/upload-sessions/recordings/${id}`, timeLeftMs, { method: 'POST' })),
    read: async (timeLeftMs: number): Promise<RecordingSession> =>
      decode(sessionSchema, await request(sessionPath, timeLeftMs)),

    /** Whether the server holds a part whose upload nobody heard of. */
    async reconcile(part: { partNumber: number; sizeBytes: number; sha256: string }, timeLeftMs: number) {
      const content = { part_number: part.partNumber, size_bytes: part.sizeBytes, sha256: part.sha256 }
      const data = await post('/reconcile-recording-part', timeLeftMs, content)
      // An answer without a readable part gives null, which upload takes as a reason to send the
      // bytes again. A request that fails still throws.
      return decodeOrNull(confirmedPartSchema, isObjectRecord(data) ? data.confirmedPart : undefined)
    },
    // Asks for one part's address and picks it by number, so a grant for another part is never
    // used; undefined when the answer has none for it.
    async renew(partNumber: number, timeLeftMs: number): Promise<UploadPartGrant | undefined> {
      const data = await post('/renew', timeLeftMs, { missing_part_numbers: [partNumber] })
      const grants = decodePartGrants(isObjectRecord(data) ? data.parts : undefined)
      return grants.find((grant) => grant.partNumber === partNumber)
    },
    confirm: (part: ConfirmedPart, timeLeftMs: number) => post('/parts', timeLeftMs, named(part)),
    seal: (file: { sizeBytes: number; sha256: string }, timeLeftMs: number) =>
      post('/seal-recording', timeLeftMs, { size_bytes: file.sizeBytes, sha256: file.sha256 }),
    // The parts go out in the order given, so the caller has to sort them.
    finalize: async (parts: readonly ConfirmedPart[], timeLeftMs: number): Promise<RecordingSession> =>
      decode(sessionSchema, await post('/finalize', timeLeftMs, { parts: parts.map(named) })),
    // Passes by request because requestTimeMs throws once sending has stopped, which would keep
    // the abort from going out.
    abort: () => client.request(`${sessionPath}/abort`, { method: 'POST' }),
  }
}
export type RecordingCalls = ReturnType<typeof createRecordingCalls>
