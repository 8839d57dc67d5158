/*
 * Takes one local file through its upload: it declares the file, puts the bytes as a single part,
 * finalizes and waits until the server has verified the media. An UploadRun carries the client,
 * the signal and the current session id from step to step. That id can change on the way, when an
 * earlier session turns out to be too old, so the later steps read it from the run. Expired
 * sessions and grants are replaced, lost answers are tried once more, and a cancellation ends in
 * one kind of error wherever it happens.
 */
import { sha256Hex } from '@/lib/sha256'
import { localFileModule } from '@/platform/local-file-module'
import { abortableSleep, throwIfAborted, uploadAbortError } from './upload-abort'
import { transferLimitMs } from './transfer-limit'
import { uploadConnections } from './upload-connections'
import { uploadPart } from './upload-part'
import {
  abortUploadSession,
  confirmUploadedPart,
  finalizeUploadSession,
  isGrantExpiredError,
  openUploadSession,
  readUploadSession,
  renewPartGrant,
  resolveUploadClient,
  type CreateUploadBody,
  type UploadClient,
} from './upload-session-calls'
import type { UploadPartGrant, UploadSessionRecord } from './upload-session-decode'
import { isDeadSession, verifyUploadedMedia, type Verification } from './verify-uploaded-media'

export interface UploadDeclaration {
  /** What the file is for, as the server knows it: "ticket_screenshot", "creation_voice_message" … */
  purpose: string
  filePath: string
  filename: string
  mimeType: string
  /** A session that was begun for this file earlier. */
  previousSessionId?: string
  signal?: AbortSignal
  onPhase?(phase: 'uploading' | 'verifying'): void
  /** Keep the id to go on with the same upload after a restart. */
  onUploadSessionId?(sessionId: string): void
}

/**
 * Each option replaces one outside step, and what is left out gets the app's own. The callback for
 * the id is told in addition to the one in the declaration.
 */
export interface UploadSessionOptions extends Partial<Omit<Verification, 'client'>> {
  client?: UploadClient | (() => UploadClient | Promise<UploadClient>)
  readBytes?: (path: string) => Promise<Uint8Array>
  putPart?: (grant: UploadPartGrant, bytes: Uint8Array, signal?: AbortSignal) => Promise<{ etag: string }>
  onUploadSessionId?(sessionId: string): void
}

export interface UploadedMedia {
  uploadSessionId: string
  mediaId: string
}

/** One upload while it runs. */
interface UploadRun extends Verification {
  declaration: UploadDeclaration
  signal?: AbortSignal
  putPart: NonNullable<UploadSessionOptions['putPart']>
  /** The session that the bytes go to; at first the one from earlier, if any. */
  sessionId: string
  /**
   * Each session that is taken up has to pass through here; otherwise later calls and the id kept
   * for a restart would point at the session before.
   */
  adopt(session: UploadSessionRecord): UploadSessionRecord
}

/** Moves one local file to the server and gives the media that it has become there. */
export function runUploadSession(options: UploadSessionOptions = {}) {
  const { readBytes = readLocalFile, sleep = abortableSleep } = options
  const { maxPollAttempts = 20, pollIntervalMs = 500 } = options

  return async (declaration: UploadDeclaration): Promise<UploadedMedia> => {
    const { purpose, filePath, filename, mimeType, previousSessionId = '', signal } = declaration
    // Comes before the client is loaded and the file is read, so a refused purpose costs no work.
    uploadConnections.guardPurpose?.(purpose)
    // The client has to exist before the file is read: the default one is bound to the person
    // signed in now, and reading can take long enough for somebody else to sign in.
    const client = await resolveUploadClient(options.client)
    if (![purpose, filePath, filename, mimeType].every((text) => text.trim())) {
      throw new Error('upload_declaration_incomplete')
    }
    const run: UploadRun = {
      client,
      declaration,
      signal,
      putPart: options.putPart ?? putPartOf(mimeType),
      sleep,
      maxPollAttempts,
      pollIntervalMs,
      sessionId: previousSessionId.trim(),
      adopt(session) {
        run.sessionId = session.uploadSessionId
        options.onUploadSessionId?.(run.sessionId)
        declaration.onUploadSessionId?.(run.sessionId)
        return session
      },
    }
    try {
      throwIfAborted(signal)
      // The await matters: a bare return would let a rejection pass by the catch below.
      return await upload(run, await readBytes(filePath))
    } catch (error) {
      // A cancelled step may fail with some other error, such as one of the network, so the signal
      // is asked first. The name catches an abort that came from inside a step.
      const isCancelled = signal?.aborted || (error instanceof Error && error.name === 'AbortError')
      if (!isCancelled) throw error
      // Not awaited, and its failure is dropped, so the caller hears of the cancellation at once.
      // The id may still be the one from earlier, so that session is aborted too, even if it was
      // not read yet.
      if (run.sessionId) void abortUploadSession(client, run.sessionId).catch(() => undefined)
      throw uploadAbortError()
    }
  }
}

async function upload(run: UploadRun, bytes: Uint8Array): Promise<UploadedMedia> {
  if (bytes.length === 0) throw new Error('file_empty')
  const { client, declaration, signal } = run
  const body = describeFile(declaration, bytes)
  // An earlier session is adopted just like a new one, so the callbacks get the id in both cases.
  const open = run.adopt((await findEarlierSession(run)) ?? (await openUploadSession(client, body, signal)))
  // In these states the server has the bytes already, as after a restart between finalize and
  // verification; the run then goes straight to the verification.
  const isSent = ['finalizing', 'verifying', 'completed'].includes(open.state)
  const session = isSent ? open : await sendFile(run, open, bytes, body)
  declaration.onPhase?.('verifying')
  // The id comes from the run and not from "open", because sendFile may have moved to a fresh
  // session.
  const mediaId = await verifyUploadedMedia(run, run.sessionId, session, signal)
  return { uploadSessionId: run.sessionId, mediaId }
}

/**
 * The whole file is one part: 3,000 bytes give a sizeBytes and a partSizeBytes of 3,000. The hash
 * made here is sent again when the part is confirmed, so both have to come from the same bytes.
 */
function describeFile({ purpose, filename, mimeType }: UploadDeclaration, bytes: Uint8Array): CreateUploadBody {
  const sizeBytes = bytes.length
  return { purpose, filename, sizeBytes, mimeType, sha256: sha256Hex(bytes), partSizeBytes: sizeBytes, generation: 1 }
}

/**
 * Null means that a new session has to be opened: there was no id, or the session has expired,
 * can't be read or is dead. Any other failure is thrown, so a passing fault of the server doesn't
 * cost the earlier session.
 */
async function findEarlierSession({ client, sessionId, signal }: UploadRun): Promise<UploadSessionRecord | null> {
  if (!sessionId) return null
  const session = await nullWhenExpired(readUploadSession(client, sessionId, signal))
  return session && !isDeadSession(session) ? session : null
}

async function sendFile(
  run: UploadRun,
  session: UploadSessionRecord,
  bytes: Uint8Array,
  body: CreateUploadBody,
): Promise<UploadSessionRecord> {
  const { client, signal } = run
  const grant = await obtainGrant(run, session, body)
  // The grant may have come with the session, without a request in between that would notice the
  // abort.
  throwIfAborted(signal)
  run.declaration.onPhase?.('uploading')
  const etag = (await putWithRenewal(run, grant, bytes)).trim()
  if (!etag) throw new Error('part_etag_missing')

  const part = { partNumber: 1, etag, sha256: body.sha256 }
  // The order is fixed: the part is confirmed with its ETag and hash first, and finalize then
  // names the same part.
  await repeatOnce(() => confirmUploadedPart(client, run.sessionId, part, signal))
  const finished =
    (await repeatOnce(() => finalizeUploadSession(client, run.sessionId, part, signal))) ??
    (await readUploadSession(client, run.sessionId, signal))
  if (!finished) throw new Error('upload_finalize_decode_failed')
  return finished
}

/** An earlier session may be too old to give a grant; a new one takes its place then. */
async function obtainGrant(run: UploadRun, session: UploadSessionRecord, body: CreateUploadBody) {
  const { client, signal } = run
  // A renewal that expired and one that can't be read both give null here, and both lead to a
  // fresh session.
  const grant = firstPartOf(session) ?? (await nullWhenExpired(renewPartGrant(client, run.sessionId, signal)))
  if (grant) return grant
  const fresh = run.adopt(await openUploadSession(client, body, signal))
  // This renewal is not shielded: if even a new session answers that it has expired, the error
  // goes to the caller instead of opening session after session.
  const freshGrant = firstPartOf(fresh) ?? (await renewPartGrant(client, run.sessionId, signal))
  if (!freshGrant) throw new Error('upload_part_grant_missing')
  return freshGrant
}

const firstPartOf = ({ parts }: UploadSessionRecord): UploadPartGrant | undefined =>
  parts.find(({ partNumber }) => partNumber === 1)

async function putWithRenewal(run: UploadRun, grant: UploadPartGrant, bytes: Uint8Array): Promise<string> {
  const put = async (granted: UploadPartGrant): Promise<string> => {
    // Asked again before each try, since the consent may be withdrawn while the file is read or
    // the grant is renewed.
    uploadConnections.guardPurpose?.(run.declaration.purpose)
    return (await run.putPart(granted, bytes, run.signal)).etag
  }
  try {
    return await put(grant)
  } catch (error) {
    if (!isGrantExpiredError(error)) throw error
    const renewed = await renewPartGrant(run.client, run.sessionId, run.signal)
    if (!renewed) throw new Error('upload_grant_renew_failed', { cause: error })
    // Stands outside the try, so a second expiry is thrown and the bytes go out twice at most.
    return put(renewed)
  }
}

/** Both calls may be sent twice, so a lost answer costs nothing. */
async function repeatOnce<T>(call: () => Promise<T>): Promise<T> {
  try {
    return await call()
  } catch (error) {
    // The same call to an expired session would fail again, so it isn't repeated. After any other
    // failure the second try decides, and its error is the one thrown.
    if (isGrantExpiredError(error)) throw error
    return call()
  }
}

/**
 * Takes a call that has already begun, so it can't repeat it; it just turns "expired" into null
 * and passes other errors on.
 */
async function nullWhenExpired<T>(answer: Promise<T>): Promise<T | null> {
  try {
    return await answer
  } catch (error) {
    if (isGrantExpiredError(error)) return null
    throw error
  }
}

async function readLocalFile(path: string): Promise<Uint8Array> {
  const { readLocalFileBytes } = await localFileModule()
  return readLocalFileBytes(path)
}

const putPartOf =
  (mimeType: string): UploadRun['putPart'] =>
  ({ uploadUrl, headers }, bytes, signal) => {
    // The type decides about the upper limit: 10,000,000 bytes would get 625 s, but as "image/png"
    // they get 180 s. A voice of 5,760,000 bytes keeps its full 360 s.
    const timeoutMs = transferLimitMs(bytes.length, mimeType.startsWith('image/'))
    return uploadPart({ uploadUrl, headers, bytes, signal, timeoutMs, requireEtag: true })
  }
