// @vitest-environment node
import { randomUUID } from 'node:crypto'
import { expect, it, vi } from 'vitest'
import { createRequestClient } from '@/api/request-client'
import { createSessionHolder } from '@/api/session-holder'
import { uploadPart } from '@/api/uploads/upload-part'
import { runUploadSession, type UploadDeclaration } from '@/api/uploads/upload-session'
import { openUploadSession } from '@/api/uploads/upload-session-calls'
import { sha256Hex } from '@/lib/sha256'
import { answer } from './index'

const origin = 'http://localhost'
/**
 * The path is never opened: readBytes below hands out the same bytes whatever it is given.
 */
const picture: UploadDeclaration = {
  purpose: 'ticket_screenshot',
  filePath: 'blob:shot',
  filename: 'shot.png',
  mimeType: 'image/png',
}

/** The app's own upload code, signed in at a back end of its own. */
async function openUploads(bytes = crypto.getRandomValues(new Uint8Array(50_000))) {
  // Each call gets a world with a random name, so faults, grants and uploads of one test do not
  // show up in another.
  const world = randomUUID()
  const sent: Request[] = []
  // Goes straight to the service and past the stubbed fetch, so these calls are not among those in
  // sent.
  const ask = async (method: string, path: string, body?: object) => {
    const headers = { 'x-service-world': world, ...(body && { 'content-type': 'application/json' }) }
    const request = new Request(origin + path, { method, headers, body: body && JSON.stringify(body) })
    const { data } = (await (await answer(request, { isLocal: true })).json()) as { data: unknown }
    return data as Record<string, string>
  }
  // The app's requests are answered in this process, without a network.
  vi.stubGlobal('fetch', async (url: string, init: RequestInit) => {
    const request = new Request(url, init)
    // The copy is taken before the world's header goes on, so sent shows just what the app itself
    // sent. It also keeps a body that can be read after the service has used up the other one.
    sent.push(request.clone())
    request.headers.set('x-service-world', world)
    const response = await answer(request, { isLocal: true })
    // A real fetch rejects once its signal has fired, so the stub has to do the same when the
    // abort came while the service was answering.
    init.signal?.throwIfAborted()
    // An error response stands for a lost connection, which a real fetch reports as a TypeError.
    if (response.type === 'error') throw new TypeError('Failed to fetch')
    return response
  })
  const { refreshToken } = await ask('GET', '/dev/sign-in?as=linwan')
  // Only the refresh token comes from the sign-in; the access token is just a word.
  const session = createSessionHolder('consumer', { accessToken: 'old', refreshToken })
  const client = createRequestClient({ session, apiBaseUrl: origin, channel: 'native' })
  const upload = runUploadSession({ client, readBytes: async () => bytes, pollIntervalMs: 1 })
  const puts = () => sent.filter(({ method }) => method === 'PUT')
  // Ids of 36 characters become a star, so that the expected lists are the same on each run.
  const calls = () =>
    sent.map(({ method, url }) => `${method} ${url.slice(origin.length).replace(/[\da-f-]{36}/g, '*')}`)
  return { ask, bytes, client, upload, puts, calls, uploads: () => ask('GET', '/dev/uploads') }
}

it('moves a file to the server, and shows the storage nothing but what it granted', async () => {
  const { bytes, upload, puts, uploads } = await openUploads()
  const phases: string[] = []
  const result = await upload({ ...picture, onPhase: (phase) => phases.push(phase) })
  // The array has to match in length too, so this also says that there was one upload and no more.
  expect(await uploads()).toMatchObject([
    { id: result.uploadSessionId, mediaId: result.mediaId, state: 'completed', sha256: sha256Hex(bytes) },
  ])
  expect(phases).toEqual(['uploading', 'verifying'])
  // The comparison is exact: an authorization header sent along to the storage would fail it.
  expect(puts().map(({ headers }) => Object.fromEntries(headers))).toEqual([{ 'content-type': 'image/png' }])
})

it('renews a grant that runs out during the transfer, once', async () => {
  const { ask, upload, calls } = await openUploads()
  // One expired grant costs one renewal, and the second PUT gets through.
  await ask('POST', '/dev/expired-grants', { next: 1 })
  await upload(picture)
  const transfers = calls().filter((call) => /PUT|renew/.test(call))
  expect(transfers).toEqual(['PUT /media/uploads/*', 'POST /api/v1/upload-sessions/*/renew', 'PUT /media/uploads/*'])

  // Now the renewed grant has run out as well. The upload does not renew again but passes the 410
  // on.
  await ask('POST', '/dev/expired-grants', { next: 2 })
  await expect(upload(picture)).rejects.toMatchObject({ message: 'part_upload_rejected', status: 410 })
})

it('tells the server when the user cancels the transfer', async () => {
  const { ask, upload, puts, uploads } = await openUploads()
  // The transfer has to hang, or it could be over before it is cancelled.
  await ask('POST', '/dev/faults', { path: '/media/uploads/*', does: 'hang' })
  const cancelling = new AbortController()
  // The expectation is attached before the abort, so the rejection has a handler from the start
  // and is not reported as unhandled.
  const cancelled = expect(upload({ ...picture, signal: cancelling.signal })).rejects.toMatchObject({
    name: 'AbortError',
    message: 'upload_aborted',
  })
  // Once a PUT is out, the session exists on the server and there is something to abort.
  await vi.waitUntil(() => puts().length > 0)
  cancelling.abort()
  await cancelled
  // Asked repeatedly, since the server may hear of the abort only after the upload has rejected.
  await expect.poll(uploads).toMatchObject([{ state: 'aborted', mediaId: null }])
})

it('goes on with an upload from before a restart, and only once with each', async () => {
  const { ask, upload, calls, uploads } = await openUploads()
  // Only the first PUT is lost, so the second attempt can finish.
  await ask('POST', '/dev/faults', { path: '/media/uploads/*', does: 'drop-request', times: 1 })
  let previousSessionId = ''
  // The id arrives by callback while the upload is still going on, so it is known even though the
  // upload fails.
  const remembered = { ...picture, onUploadSessionId: (id: string) => void (previousSessionId = id) }
  await expect(upload(remembered)).rejects.toThrow('part_upload_network')
  const resumed = await upload({ ...picture, previousSessionId })
  expect(resumed.uploadSessionId).toBe(previousSessionId)

  const callsBefore = calls().length
  // With a session that is already complete, the same result comes from two reads: no new session,
  // no PUT.
  expect(await upload({ ...picture, previousSessionId })).toEqual(resumed)
  expect(calls().slice(callsBefore)).toEqual(['GET /api/v1/upload-sessions/*', 'GET /api/v1/media/*'])
  expect(await uploads()).toHaveLength(1)
})

it('takes a large file in ranges and refuses one that arrives damaged', async () => {
  const { client } = await openUploads()
  // The bytes sent and the bytes declared are separate, so the size and hash can describe another
  // file than the one that arrives.
  const send = async (bytes: Uint8Array, declared: Uint8Array) => {
    const file = { purpose: 'promo', filename: 'cut.mp4', mimeType: 'video/mp4', generation: 1 } as const
    const sizes = { sizeBytes: declared.length, partSizeBytes: 20_000, sha256: sha256Hex(declared) }
    const { uploadSessionId, parts } = await openUploadSession(client, { ...file, ...sizes })
    // Part numbers start at 1. For 50,000 bytes the ranges begin at 0, 20,000 and 40,000, and
    // subarray cuts the last one off at the end of the file.
    for (const { partNumber, ...grant } of parts) {
      await uploadPart({ ...grant, bytes: bytes.subarray((partNumber - 1) * 20_000, partNumber * 20_000) })
    }
    return client.request(`/api/v1/upload-sessions/${uploadSessionId}/finalize`, { method: 'POST' })
  }
  const film = crypto.getRandomValues(new Uint8Array(50_000))
  expect((await send(film, film)).data).toMatchObject({ state: 'completed', parts: [] })
  // One byte in the second part changes, say from 100 to 155. 255 - byte can never equal byte, as
  // 255 is odd, and the length stays the same, so only the hash gives the damage away.
  const damaged = film.map((byte, index) => (index === 30_000 ? 255 - byte : byte))
  expect((await send(damaged, film)).data).toMatchObject({ state: 'failed', failureReason: 'checksum_mismatch' })
})
