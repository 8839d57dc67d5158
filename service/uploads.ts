import { createHash, randomUUID } from 'node:crypto'
import * as v from 'valibot'
import type { UploadPartGrant, UploadSessionRecord } from '@/api/uploads/upload-session-decode'
import { Refusal, success } from './replies'
import { signedIn, type Call, type Routes } from './router'
import type { UploadSession } from './world'

const count = v.pipe(v.number(), v.safeInteger(), v.minValue(1))
const sha256 = v.pipe(v.string(), v.regex(/^[0-9a-f]{64}$/))
const fileSchema = v.strictObject({
  purpose: v.pipe(v.string(), v.nonEmpty()),
  filename: v.pipe(v.string(), v.nonEmpty()),
  sizeBytes: count,
  mimeType: v.pipe(v.string(), v.nonEmpty()),
  sha256,
  partSizeBytes: count,
  generation: v.literal(1),
})
const partSchema = v.object({ partNumber: count, etag: v.string(), sha256 })
const SESSION = '/api/v1/upload-sessions/:id'

export const uploadRoutes: Routes = {
  'POST /api/v1/upload-sessions': signedIn((call) => {
    const { generation: _generation, ...file } = checked(fileSchema, call.body)
    const session: UploadSession = {
      id: randomUUID(),
      ownerId: call.account.userId,
      file,
      state: 'uploading',
      parts: new Map(),
      mediaId: null,
      failureReason: null,
      isChecked: false,
    }
    call.world.uploads.set(session.id, session)
    return success(describe(call, session))
  }),

  [`GET ${SESSION}`]: signedIn((call) => success(describe(call, ownSession(call)))),

  [`POST ${SESSION}/renew`]: signedIn((call) => {
    const { missingPartNumbers } = checked(v.object({ missingPartNumbers: v.array(count) }), call.body)
    const session = openSession(call)
    return success({ parts: missingPartNumbers.map((number) => grantPart(call, session, number)) })
  }),

  [`POST ${SESSION}/parts`]: signedIn((call) => {
    const { partNumber, etag, sha256: digest } = checked(partSchema, call.body)
    const part = openSession(call).parts.get(partNumber)
    if (part?.etag !== etag) throw new Refusal(409, 'part_not_found')
    if (digestOf('sha256', part.bytes) !== digest) throw new Refusal(409, 'checksum_mismatch')
    return success({})
  }),

  [`POST ${SESSION}/finalize`]: signedIn((call) => {
    const session = ownSession(call)
    if (session.state === 'uploading') finish(session)
    return success(describe(call, session))
  }),

  [`POST ${SESSION}/abort`]: signedIn((call) => {
    const session = openSession(call)
    session.state = 'aborted'
    session.parts.clear()
    return success(describe(call, session))
  }),

  'GET /api/v1/media/:id': signedIn(({ world, account, params }) => {
    const session = [...world.uploads.values()].find(({ mediaId }) => mediaId === params.id)
    if (session?.ownerId !== account.userId) throw new Refusal(404, 'not_found')
    const state = session.isChecked ? 'ready' : 'verifying'
    session.isChecked = true
    return success({ mediaId: params.id, state })
  }),

  /** The storage. Its addresses are their own permission, so it refuses whoever brings another one along. */
  'PUT /media/uploads/:grant': async ({ world, request, params }) => {
    const grant = world.uploadGrants.get(params.grant ?? '')
    const headers = grant && headersOf(grant.session)
    const isGranted = headers && Object.entries(headers).every(([name, value]) => request.headers.get(name) === value)
    if (!isGranted || request.headers.has('authorization')) throw new Refusal(403, 'forbidden')
    if (grant.isExpired || grant.session.state !== 'uploading') throw new Refusal(410, 'upload_grant_expired')
    // A transfer that breaks off leaves nothing.
    const bytes = await request.bytes().catch(() => null)
    if (!bytes) return Response.error()
    if (bytes.length !== partBytes(grant.session, grant.partNumber)) throw new Refusal(400, 'size_mismatch')
    const etag = digestOf('md5', bytes)
    grant.session.parts.set(grant.partNumber, { bytes, etag })
    return new Response(null, { headers: { ETag: `"${etag}"` } })
  },
}

export const uploadTools: Routes = {
  'GET /dev/uploads': ({ world }) =>
    success([...world.uploads.values()].map(({ id, state, file, mediaId }) => ({ id, state, ...file, mediaId }))),

  /** The next so many grants have run out before the app can use them. */
  'POST /dev/expired-grants': ({ world, body }) => {
    world.expiredGrantsToCome = checked(v.object({ next: count }), body).next
    return success({})
  },
}

function checked<Schema extends v.GenericSchema>(schema: Schema, body: unknown): v.InferOutput<Schema> {
  const result = v.safeParse(schema, body)
  if (!result.success) throw new Refusal(400, 'validation_error', v.summarize(result.issues))
  return result.output
}

function ownSession({ world, account, params }: Call & { account: { userId: string } }): UploadSession {
  const session = world.uploads.get(params.id ?? '')
  if (session?.ownerId !== account.userId) throw new Refusal(404, 'not_found')
  return session
}

function openSession(call: Parameters<typeof ownSession>[0]): UploadSession {
  const session = ownSession(call)
  if (session.state !== 'uploading') throw new Refusal(409, 'upload_session_closed')
  return session
}

function describe(call: Call, session: UploadSession): UploadSessionRecord {
  const { id: uploadSessionId, state, file, mediaId, failureReason } = session
  const numbers = Array.from({ length: Math.ceil(file.sizeBytes / file.partSizeBytes) }, (_, index) => index + 1)
  const missing = state === 'uploading' ? numbers.filter((number) => !session.parts.has(number)) : []
  const parts = missing.map((number) => grantPart(call, session, number))
  return { uploadSessionId, state, mediaId, parts, failureReason }
}

function grantPart({ world, url }: Call, session: UploadSession, partNumber: number): UploadPartGrant {
  const isExpired = world.expiredGrantsToCome > 0
  if (isExpired) world.expiredGrantsToCome -= 1
  const id = randomUUID()
  world.uploadGrants.set(id, { session, partNumber, isExpired })
  return { partNumber, uploadUrl: `${url.origin}/media/uploads/${id}`, headers: headersOf(session) }
}

const headersOf = ({ file }: UploadSession): Record<string, string> => ({ 'Content-Type': file.mimeType })

/** All parts have the chosen size but the last, which holds the rest. */
function partBytes({ file }: UploadSession, partNumber: number): number {
  return Math.min(file.partSizeBytes, file.sizeBytes - (partNumber - 1) * file.partSizeBytes)
}

function finish(session: UploadSession): void {
  const parts = [...session.parts].sort(([first], [second]) => first - second).map(([, { bytes }]) => bytes)
  const file = Buffer.concat(parts)
  if (file.length !== session.file.sizeBytes) throw new Refusal(409, 'parts_missing')
  const isWhole = digestOf('sha256', file) === session.file.sha256
  if (isWhole) session.mediaId = randomUUID()
  else session.failureReason = 'checksum_mismatch'
  session.state = isWhole ? 'completed' : 'failed'
}

const digestOf = (kind: 'md5' | 'sha256', bytes: Uint8Array): string => createHash(kind).update(bytes).digest('hex')
