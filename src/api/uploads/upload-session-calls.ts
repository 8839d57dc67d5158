/*
 * Turns each step of an upload session into one request and its reply into a decoded record or
 * null. The caller opens or reads a session, may renew the grant for its part, confirms the part,
 * finalizes, and then asks for the state of the media. The functions hold no state of their own:
 * client, session id and signal come in with each call. Unless a client is given, one is loaded
 * that is bound to the session of the person signed in at that moment.
 */
import { failureFacts } from '@/api/api-client-error'
import { isObjectRecord } from '@/lib/object-record'
import { getConsumerSession } from '../consumer-auth'
import { loadConsumerApiClient } from '../load-consumer-api-client'
import type { RequestClient } from '../request-client'
import { throwIfAborted } from './upload-abort'
import {
  decodePartGrants,
  decodeUploadSession,
  type UploadPartGrant,
  type UploadSessionRecord,
} from './upload-session-decode'

export type UploadClient = Pick<RequestClient, 'request'>

export interface CreateUploadBody {
  purpose: string
  filename: string
  sizeBytes: number
  mimeType: string
  sha256: string
  partSizeBytes: number
  /**
   * A single part carries the whole file, so callers set partSizeBytes to the same number as
   * sizeBytes.
   */
  generation: 1
}

export interface UploadedPart {
  partNumber: number
  etag: string
  sha256: string
}

const SESSIONS = '/api/v1/upload-sessions'
/**
 * The id is encoded so that a slash or question mark in it can't change the route.
 */
const pathOf = (sessionId: string): string => `${SESSIONS}/${encodeURIComponent(sessionId)}`

export async function resolveUploadClient(
  client: UploadClient | (() => UploadClient | Promise<UploadClient>) = loadClientOfSession,
): Promise<UploadClient> {
  return typeof client === 'function' ? client() : client
}

/** An upload takes its time. A person who signs in meanwhile must not get somebody else's file. */
async function loadClientOfSession(): Promise<UploadClient> {
  // The lease must be taken before the wait below. Taken after it, a person who signed in during
  // the load would pass as the owner of the upload.
  const lease = getConsumerSession().captureSession()
  const client = await loadConsumerApiClient()
  return {
    async request(path, options) {
      // Checked at each request and not just once, because the account can change between any two
      // steps.
      if (!lease.isCurrent()) throw new Error('consumer_session_changed')
      return client.request(path, options)
    },
  }
}

async function post(client: UploadClient, path: string, body?: object, signal?: AbortSignal): Promise<unknown> {
  // A call without a body, such as the abort, sends undefined and not the text of an empty object.
  const { data } = await client.request(path, { method: 'POST', body: body && JSON.stringify(body), signal })
  return data
}

export async function openUploadSession(
  client: UploadClient,
  body: CreateUploadBody,
  signal?: AbortSignal,
): Promise<UploadSessionRecord> {
  throwIfAborted(signal)
  const session = decodeUploadSession(await post(client, SESSIONS, body, signal))
  // Without an id nothing can follow, so an unreadable reply is an error here, while
  // readUploadSession gives null and leaves the choice to its caller.
  if (!session) throw new Error('upload_session_decode_failed')
  return session
}

export async function readUploadSession(
  client: UploadClient,
  sessionId: string,
  signal?: AbortSignal,
): Promise<UploadSessionRecord | null> {
  throwIfAborted(signal)
  return decodeUploadSession((await client.request(pathOf(sessionId), { signal })).data)
}

export async function renewPartGrant(
  client: UploadClient,
  sessionId: string,
  signal?: AbortSignal,
): Promise<UploadPartGrant | null> {
  throwIfAborted(signal)
  // Part 1 is the whole file, so no other number is ever asked for.
  const data = await post(client, `${pathOf(sessionId)}/renew`, { missingPartNumbers: [1] }, signal)
  // A reply that is no object passes false on, which decodes to an empty list and so to null.
  return decodePartGrants(isObjectRecord(data) && data.parts)[0] ?? null
}

export async function confirmUploadedPart(
  client: UploadClient,
  sessionId: string,
  part: UploadedPart,
  signal?: AbortSignal,
): Promise<void> {
  await post(client, `${pathOf(sessionId)}/parts`, part, signal)
}

/** Null when the reply can't be read, although the session is finished. */
export async function finalizeUploadSession(
  client: UploadClient,
  sessionId: string,
  part: UploadedPart,
  signal?: AbortSignal,
): Promise<UploadSessionRecord | null> {
  return decodeUploadSession(await post(client, `${pathOf(sessionId)}/finalize`, { parts: [part] }, signal))
}

/**
 * Takes no signal: it runs after a cancellation, and the signal of the upload would stop this call
 * as well.
 */
export async function abortUploadSession(client: UploadClient, sessionId: string): Promise<void> {
  await post(client, `${pathOf(sessionId)}/abort`)
}

export async function readMediaState(client: UploadClient, mediaId: string, signal?: AbortSignal): Promise<string> {
  const { data } = await client.request(`/api/v1/media/${encodeURIComponent(mediaId)}`, { signal })
  // A reply without a readable state gives the empty text instead of an error.
  return isObjectRecord(data) && typeof data.state === 'string' ? data.state.trim() : ''
}

/** The server answers 410 when a session or a grant has run out; some failures only say so in their code. */
export function isGrantExpiredError(error: unknown): boolean {
  const { status, code } = failureFacts(error)
  // The code wins over the message when it is a text. A code such as "grant_expired" counts as
  // expired even with a status other than 410.
  const text = typeof code === 'string' ? code : error instanceof Error ? error.message : ''
  return status === 410 || text.toLowerCase().includes('expired')
}
