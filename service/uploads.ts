/*
 * Answers the upload API from sessions kept in world.uploads: a caller declares a file, puts its
 * parts to short-lived addresses, and then has them joined and compared with the declared size and
 * digest. openFile stores the session, and grantPart notes in world.uploadGrants which session and
 * part an address stands for, so that the PUT route, which knows no account, can find them. finish
 * moves a session from uploading to completed or failed, and abort to aborted; the PUT route then
 * refuses further parts.
 */
import { createHash, randomUUID } from 'node:crypto'
import * as v from 'valibot'
import type { UploadPartGrant, UploadSessionRecord } from '@/api/uploads/upload-session-decode'
import type { ManualPromoUploadSession } from '@/features/promo/uploads/upload-session'
import { nonEmpty } from '@/lib/decode'
import { isObjectRecord } from '@/lib/object-record'
import { Refusal, success } from './replies'
import { signedIn, type Call, type Routes } from './router'
import type { UploadGrant, UploadSession } from './world'

/**
 * Starts at 1, which fits the part numbers and keeps describe from dividing by a part size of
 * zero.
 */
const count = v.pipe(v.number(), v.safeInteger(), v.minValue(1))
/**
 * Lower case only, because digests are compared as plain strings with the lower-case hex that
 * digestOf gives.
 */
const sha256 = v.pipe(v.string(), v.regex(/^[0-9a-f]{64}$/))
const fileSchema = v.strictObject({
  purpose: nonEmpty,
  filename: nonEmpty,
  sizeBytes: count,
  mimeType: nonEmpty,
  sha256,
  partSizeBytes: count,
  generation: v.literal(1),
})
const archiveSchema = v.strictObject({
  filename: nonEmpty,
  sizeBytes: count,
  mimeType: v.string(),
  sha256,
})
/**
 * The etag must come without the quotes that the PUT answer puts round it, since it is compared
 * with the bare value kept in the part.
 */
const partSchema = v.object({ partNumber: count, etag: v.string(), sha256 })
const SESSION = '/api/v1/upload-sessions/:id'
const RECORDING_PART_BYTES = 131_072

export const uploadRoutes: Routes = {
  'POST /api/v1/upload-sessions': signedIn((call) => {
    const { generation: _generation, ...file } = checked(fileSchema, call.body)
    return success(describe(call, openFile(call, file)))
  }),

  /** A whole recording in one part, whose message is in its chat already. */
  'POST /api/v1/upload-sessions/voice-archives/:voiceMessageId': signedIn((call) => {
    const file = checked(archiveSchema, call.body)
    // A part as large as the file makes describe count one part: 5000 bytes give 5000 / 5000 = 1,
    // so parts[0] below is the whole list.
    const session = openFile(call, { ...file, purpose: 'voice_archive', partSizeBytes: file.sizeBytes })
    const { parts, ...described } = describe(call, session)
    return success({ ...described, upload: parts[0] })
  }),
  [`POST ${SESSION}/finalize-single`]: signedIn((call) => {
    const session = ownSession(call)
    // With nothing stored this is a missing object, not the parts_missing that finish would
    // report. A session that has ended skips both checks and is described again, so repeating the
    // call changes nothing.
    if (session.state === 'uploading' && session.parts.size === 0) throw new Refusal(404, 'object_not_found')
    if (session.state === 'uploading') finish(session)
    return success(describe(call, session))
  }),

  /** A recording that is sent while it is made. It has the id of its message. */
  'POST /api/v1/upload-sessions/recordings/:id': signedIn((call) => {
    const id = decodeURIComponent(call.params.id ?? '')
    // The size isn't known yet. Once bytes have arrived, finish refuses with parts_missing until
    // seal-recording has put in the real size.
    const file = { purpose: 'creation_voice_message', filename: `${id}.wav`, mimeType: 'audio/wav', sizeBytes: 0 }
    // A second call with the same id takes up the session that is there, so parts already stored
    // are kept.
    const session =
      call.world.uploads.get(id) ?? openFile(call, { ...file, sha256: '', partSizeBytes: RECORDING_PART_BYTES }, id)
    session.isRecording = true
    return success(describeRecording(ownSession(call)))
  }),
  [`POST ${SESSION}/reconcile-recording-part`]: signedIn((call) => {
    const { partNumber, sha256: digest } = checked(v.object({ partNumber: count, sha256 }), call.body)
    const { confirmedParts } = describeRecording(openSession(call))
    // Number and digest must both match; otherwise confirmedPart is undefined.
    return success({
      confirmedPart: confirmedParts.find((one) => one.partNumber === partNumber && one.sha256 === digest),
    })
  }),
  [`POST ${SESSION}/seal-recording`]: signedIn((call) => {
    // Writes into the stored file itself, because finish reads the size and digest from there.
    Object.assign(openSession(call).file, checked(v.object({ sizeBytes: count, sha256 }), call.body))
    return success({})
  }),

  [`GET ${SESSION}`]: signedIn((call) => success(tell(call, ownSession(call)))),

  [`POST ${SESSION}/renew`]: signedIn((call) => {
    const { missingPartNumbers } = checked(v.object({ missingPartNumbers: v.array(count) }), call.body)
    const session = openSession(call)
    // Taken before the grants are made, so the time told doesn't outrun the one that they carry.
    const expiresAt = new Date(Date.now() + GRANT_MS).toISOString()
    return success({ parts: missingPartNumbers.map((number) => ({ ...grantPart(call, session, number), expiresAt })) })
  }),

  [`POST ${SESSION}/parts`]: signedIn((call) => {
    const { partNumber, etag, sha256: digest } = checked(partSchema, call.body)
    const part = openSession(call).parts.get(partNumber)
    // Also catches a part that was never stored, as undefined differs from any string.
    if (part?.etag !== etag) throw new Refusal(409, 'part_not_found')
    if (digestOf('sha256', part.bytes) !== digest) throw new Refusal(409, 'checksum_mismatch')
    // Counts for final cuts alone: until then describe still lists the part as missing and grants
    // a new address for it.
    part.isConfirmed = true
    return success(ownSession(call).finalCut ? tell(call, ownSession(call)) : {})
  }),

  [`POST ${SESSION}/finalize`]: signedIn((call) => {
    const session = ownSession(call)
    if (session.state === 'uploading') finish(session)
    return success(tell(call, session))
  }),

  [`POST ${SESSION}/retry-content-marking`]: signedIn((call) => success(tell(call, ownSession(call)))),

  [`POST ${SESSION}/abort`]: signedIn((call) => {
    const session = ownSession(call)
    // What has ended in another way stays so.
    if (session.state === 'uploading') {
      session.state = 'aborted'
      // Lets go of the bytes. Addresses handed out earlier stay in world.uploadGrants, but the
      // state now makes the PUT route refuse them.
      session.parts.clear()
    }
    return success(describe(call, session))
  }),

  'GET /api/v1/media/:id': signedIn(({ world, account, params }) => {
    const session = [...world.uploads.values()].find(({ mediaId }) => mediaId === params.id)
    if (session?.ownerId !== account.userId) throw new Refusal(404, 'not_found')
    // Read before the flag is set, so the first request hears "verifying" and later ones "ready".
    // describeFinalCut uses the same flag, so a look there counts too.
    const state = session.isChecked ? 'ready' : 'verifying'
    session.isChecked = true
    return success({ mediaId: params.id, state })
  }),

  /** The storage. Its addresses are their own permission, so it refuses requests that bring another one along. */
  'PUT /media/uploads/:grant': async ({ world, request, params }) => {
    const grant = world.uploadGrants.get(params.grant ?? '')
    const headers = grant && headersOf(grant.session)
    // An unknown grant leaves headers undefined and ends in the same 403 as a wrong content type.
    const isGranted = headers && Object.entries(headers).every(([name, value]) => request.headers.get(name) === value)
    if (!isGranted || request.headers.has('authorization')) throw new Refusal(403, 'forbidden')
    // A film takes longer than an address lasts.
    if (grant.session.finalCut && (grant.isExpired || grant.expiresAtMs <= Date.now())) {
      throw new Refusal(403, 'address_expired')
    }
    if (grant.isExpired || grant.session.state !== 'uploading') throw new Refusal(410, 'upload_grant_expired')
    // A transfer that breaks off leaves nothing.
    const content = await request.arrayBuffer().catch(() => null)
    if (!content) return Response.error()
    const bytes = new Uint8Array(content)
    if (!fitsPart(grant, bytes.length)) throw new Refusal(400, 'size_mismatch')
    const etag = digestOf('md5', bytes)
    // Sending a part again replaces the old entry, and its confirmation goes with it.
    grant.session.parts.set(grant.partNumber, { bytes, etag })
    return new Response(null, { headers: { etag: `"${etag}"` } })
  },
}

export const uploadTools: Routes = {
  'GET /dev/uploads': ({ world }) =>
    success([...world.uploads.values()].map(({ id, state, file, mediaId }) => ({ id, state, ...file, mediaId }))),

  /** The next so many grants have run out before the app can use them. */
  'POST /dev/expired-grants': ({ world, body }) => {
    // Replaces what was left of an earlier number instead of adding to it.
    world.expiredGrantsToCome = checked(v.object({ next: count }), body).next
    return success({})
  },
}

type OwnCall = Call & { account: { userId: string } }

/** Some callers write their names like_this. */
const camelCased = (body: unknown): unknown =>
  isObjectRecord(body)
    ? Object.fromEntries(
        Object.entries(body).map(([name, value]) => [name.replace(/_(\w)/g, (_, next) => next.toUpperCase()), value]),
      )
    : body

function checked<Schema extends v.GenericSchema>(schema: Schema, body: unknown): v.InferOutput<Schema> {
  // Only the outermost names are changed, so part_number is read as partNumber while names inside
  // nested values stay as they came.
  const result = v.safeParse(schema, camelCased(body))
  if (!result.success) throw new Refusal(400, 'validation_error', v.summarize(result.issues))
  return result.output
}

export function openFile(
  { world, account }: OwnCall,
  file: UploadSession['file'],
  id: string = randomUUID(),
): UploadSession {
  const session: UploadSession = {
    id,
    ownerId: account.userId,
    file,
    state: 'uploading',
    parts: new Map(),
    mediaId: null,
    failureReason: null,
    isChecked: false,
  }
  world.uploads.set(id, session)
  return session
}

function ownSession({ world, account, params }: OwnCall): UploadSession {
  const session = world.uploads.get(params.id ?? '')
  // An unknown session and somebody else's get the same answer, so the reply doesn't tell whether
  // the id exists.
  if (session?.ownerId !== account.userId) throw new Refusal(404, 'not_found')
  return session
}

/**
 * For routes that need a session still taking parts; one that has ended gives 409 instead.
 */
function openSession(call: OwnCall): UploadSession {
  const session = ownSession(call)
  if (session.state !== 'uploading') throw new Refusal(409, 'upload_session_closed')
  return session
}

/**
 * Not a mere reading: each missing part gets a fresh grant on every call, which may also use up
 * some of world.expiredGrantsToCome.
 */
function describe(call: Call, session: UploadSession): UploadSessionRecord {
  const { id: uploadSessionId, state, file, mediaId, failureReason } = session
  // Rounded up for the shorter last part: 10 bytes in parts of 4 give 3, so the numbers are 1, 2
  // and 3.
  const numbers = Array.from({ length: Math.ceil(file.sizeBytes / file.partSizeBytes) }, (_, index) => index + 1)
  const hasPart = (number: number): boolean => {
    const part = session.parts.get(number)
    return session.finalCut ? part?.isConfirmed === true : part !== undefined
  }
  const missing = state === 'uploading' ? numbers.filter((number) => !hasPart(number)) : []
  const parts = missing.map((number) => grantPart(call, session, number))
  return { uploadSessionId, state, mediaId, parts, failureReason }
}

function tell(call: Call, session: UploadSession): object {
  if (session.finalCut) return describeFinalCut(call, session)
  return session.isRecording ? describeRecording(session) : describe(call, session)
}

const GRANT_MS = 60_000
const SESSION_MS = 86_400_000

/** It is looked at as a whole, which takes until it has been asked for once more. */
export function describeFinalCut(call: Call, session: UploadSession): ManualPromoUploadSession {
  const { ownerId: ownerUserId, file, finalCut, isChecked } = session
  const { purpose: _purpose, ...declared } = file
  const described = describe(call, session)
  // Uses the flag as it was before the next line sets it. A completed film is thus shown once as
  // verifying without its mediaId, and as completed from the next look on.
  const isVerifying = session.state === 'completed' && !isChecked
  if (session.state === 'completed') session.isChecked = true
  const expiresAt = new Date(Date.now() + GRANT_MS).toISOString()
  // The order of the spreads matters: the verifying state, and the parts with their expiry, must
  // come after described to replace its values. The session's own expiresAt is counted anew at
  // each look.
  return {
    ...described,
    ownerUserId,
    expiresAt: new Date(Date.now() + SESSION_MS).toISOString(),
    ...(isVerifying && { state: 'verifying', mediaId: null }),
    declaration: {
      ...declared,
      partCount: Math.ceil(file.sizeBytes / file.partSizeBytes),
      contentSource: finalCut?.contentSource,
    },
    confirmedParts: describeRecording(session).confirmedParts.filter(
      ({ partNumber }) => session.parts.get(partNumber)?.isConfirmed,
    ),
    parts: described.parts.map((grant) => ({ ...grant, expiresAt })),
  }
}

/**
 * Lists whatever has been stored, confirmed or not, which is why describeFinalCut filters the
 * result. No addresses are given here; a recording gets them from renew.
 */
function describeRecording({ id: uploadSessionId, state, file, mediaId, failureReason, parts }: UploadSession) {
  const confirmedParts = [...parts].map(([partNumber, { etag, bytes }]) => ({
    partNumber,
    etag,
    sha256: digestOf('sha256', bytes),
  }))
  const declaration = { partSizeBytes: file.partSizeBytes }
  return { uploadSessionId, state, declaration, parts: [], confirmedParts, mediaId, failureReason }
}

function grantPart({ world, url }: Call, session: UploadSession, partNumber: number): UploadPartGrant {
  // The answer doesn't show that a grant is already expired; the app finds out when it uses the
  // address.
  const isExpired = world.expiredGrantsToCome > 0
  if (isExpired) world.expiredGrantsToCome -= 1
  const id = randomUUID()
  world.uploadGrants.set(id, { session, partNumber, isExpired, expiresAtMs: Date.now() + GRANT_MS })
  return { partNumber, uploadUrl: `${url.origin}/media/uploads/${id}`, headers: headersOf(session) }
}

/**
 * Used both for the grant and for the check in the PUT route, so what is asked for and what is
 * compared can't drift apart.
 */
const headersOf = ({ file }: UploadSession): Record<string, string> => ({ 'Content-Type': file.mimeType })

/** All parts have the chosen size but the last, which holds the rest. */
function fitsPart({ session: { file, isRecording }, partNumber }: UploadGrant, sizeBytes: number): boolean {
  if (isRecording) return sizeBytes <= file.partSizeBytes
  // With 10 bytes in parts of 4, part 3 must have min(4, 10 - 8) = 2 bytes. For part 4 the rest is
  // -2, which no body can match.
  return sizeBytes === Math.min(file.partSizeBytes, file.sizeBytes - (partNumber - 1) * file.partSizeBytes)
}

function finish(session: UploadSession): void {
  // The map keeps the order in which part numbers first arrived, so the parts must be sorted by
  // number before they are joined.
  const parts = [...session.parts].sort(([first], [second]) => first - second).map(([, { bytes }]) => bytes)
  const file = Buffer.concat(parts)
  // Thrown before anything is changed: the session stays open, and the parts that are lacking can
  // still be sent.
  if (file.length !== session.file.sizeBytes) throw new Refusal(409, 'parts_missing')
  const isWhole = digestOf('sha256', file) === session.file.sha256
  // A wrong digest isn't thrown but kept as the outcome. The session is then failed for good and
  // never gets a mediaId.
  if (isWhole) session.mediaId = randomUUID()
  else session.failureReason = 'checksum_mismatch'
  session.state = isWhole ? 'completed' : 'failed'
}

const digestOf = (kind: 'md5' | 'sha256', bytes: Uint8Array): string => createHash(kind).update(bytes).digest('hex')
