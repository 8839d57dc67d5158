/*
 * Drives whole uploads through runUploadSession against a scripted server and looks at the calls
 * made, the session ids reported and the final result or error. openUpload builds the client, the
 * storage step, the file and a sleep that takes no time, so a case states just the answers that
 * differ from a smooth run. One case uses the account app instead, because it is about a change of
 * the signed-in person. The guard for purposes lives in a module that all cases share and is
 * removed after each.
 */
import { afterEach, expect, it, vi } from 'vitest'
import { openAccountApp, signInAs } from '../../../tests/support/account-app'
import { ApiClientError } from '../api-client-error'
import type { ApiRequestOptions } from '../request-types'
import { uploadConnections } from './upload-connections'
import { runUploadSession, type UploadDeclaration } from './upload-session'

const voice: UploadDeclaration = {
  purpose: 'creation_voice_message',
  filePath: '_doc/take.wav',
  filename: 'take.wav',
  mimeType: 'audio/wav',
}
const part = { partNumber: 1, uploadUrl: 'https://storage.test/1', headers: {} }
/**
 * These three stand for the ways a call can fail: 410 means the session or grant has run out, 500
 * leaves the session as it is, and a lost answer leaves open whether the server did the work.
 */
const expired = new ApiClientError('unknown_error', 'gone', { status: 410 })
const broken = new ApiClientError('unknown_error', 'down', { status: 500 })
const lost = new ApiClientError('network_error', 'lost')

type Answer = object | Error

/** A server that answers each call with the next of its answers; the last one stays. */
function openUpload(answers: Record<string, Answer[]>, file = new Uint8Array([1, 2, 3])) {
  const session = (uploadSessionId: string, state: string, more = {}) => ({ uploadSessionId, state, ...more })
  const script: Record<string, Answer[]> = {
    'POST ': [session('new', 'uploading', { parts: [part] })],
    'POST /new/parts': [{}],
    'POST /new/finalize': [session('new', 'completed', { mediaId: 'm1' })],
    'GET /new': [session('new', 'completed', { mediaId: 'm1' })],
    'GET m1': [{ state: 'ready' }],
    ...answers,
  }
  const calls: string[] = []
  const client = {
    async request(path: string, { method = 'GET' }: ApiRequestOptions = {}) {
      // Shortens the path to a script key: "/api/v1/upload-sessions/new/parts" becomes "POST
      // /new/parts", opening a session becomes "POST " with a space at the end, and
      // "/api/v1/media/m1" becomes "GET m1".
      const call = `${method} ${path.replace(/^\/api\/v1\/(upload-sessions|media\/)/, '')}`
      calls.push(call)
      // A call that no script names fails with the 500, so an unexpected request shows up as an
      // error.
      const [answer, ...rest] = script[call] ?? [broken]
      // The rest is written back just when something is left; that is why the last answer stays
      // for all later calls.
      if (rest.length > 0) script[call] = rest
      if (answer instanceof Error) throw answer
      return { data: answer, status: 200, requestId: 'r', headers: new Headers() }
    },
  }
  const putPart = vi.fn(async () => ({ etag: 'e1' }))
  const ids: string[] = []
  const run = runUploadSession({ client, putPart, readBytes: async () => file, sleep: async () => undefined })
  const upload = (changes: Partial<UploadDeclaration> = {}) =>
    run({ ...voice, onUploadSessionId: (id) => ids.push(id), ...changes })
  return { upload, calls, ids, putPart }
}

afterEach(() => void delete uploadConnections.guardPurpose)

// The three rows reach a new session by different ways: a dead state, a 410 turned into null, and
// a record without an id that doesn't decode. The old id is never adopted, so the callback hears
// "new" alone.
it.each<[string, Answer]>([
  ['has run out', { uploadSessionId: 'old', state: 'expired' }],
  ['is not known any more', expired],
  ["can't be read", { state: 'uploading' }],
])('begins anew when the earlier session %s', async (_what, answer) => {
  const { upload, ids } = openUpload({ 'GET /old': [answer] })
  expect(await upload({ previousSessionId: 'old' })).toEqual({ uploadSessionId: 'new', mediaId: 'm1' })
  expect(ids).toEqual(['new'])
})

it('keeps the earlier session when the server only has a bad moment', async () => {
  const { upload, calls } = openUpload({ 'GET /old': [broken] })
  await expect(upload({ previousSessionId: 'old' })).rejects.toBe(broken)
  // No "POST " follows: a 500 doesn't prove the session gone, and a new one would throw away what
  // the earlier one holds.
  expect(calls).toEqual(['GET /old'])
})

it('replaces an earlier session that gives no grant any more', async () => {
  const old = { uploadSessionId: 'old', state: 'uploading' }
  const { upload, ids } = openUpload({ 'GET /old': [old], 'POST /old/renew': [expired] })
  expect((await upload({ previousSessionId: 'old' })).uploadSessionId).toBe('new')
  // The old session is alive but lists no parts, so it is adopted first. Its renewal then answers
  // 410 and the new one takes over, hence both ids in this order.
  expect(ids).toEqual(['old', 'new'])
})

it('sends a call again whose answer was lost, but only once', async () => {
  // The second answer to finalize has no readable session, so it decodes to null and the result m1
  // comes from "GET /new".
  const patient = openUpload({ 'POST /new/parts': [lost, {}], 'POST /new/finalize': [lost, { state: '' }] })
  expect((await patient.upload()).mediaId).toBe('m1')
  const cutOff = openUpload({ 'POST /new/parts': [lost] })
  await expect(cutOff.upload()).rejects.toBe(lost)
  // The error of the second try reaches the caller unchanged, and there is no third.
  expect(cutOff.calls.filter((call) => call === 'POST /new/parts')).toHaveLength(2)
})

it('waits for the verification, though not for ever', async () => {
  const slow = openUpload({ 'GET m1': [{ state: 'verifying' }] })
  await expect(slow.upload()).rejects.toThrow('media_verification_timeout')
  // Twenty is the default of maxPollAttempts, which this run leaves alone.
  expect(slow.calls.filter((call) => call === 'GET m1')).toHaveLength(20)

  const verifying = { uploadSessionId: 'new', state: 'verifying' }
  const refused = { uploadSessionId: 'new', state: 'failed', failureReason: '文件已损坏' }
  // Finalize still says "verifying", and so does the first read; the second read brings the
  // failure, whose reason becomes the message.
  const bad = openUpload({ 'POST /new/finalize': [verifying], 'GET /new': [verifying, refused] })
  await expect(bad.upload()).rejects.toThrow('文件已损坏')
})

// A mimeType of one space counts as missing because the fields are trimmed before the check. No
// session may be opened for a file that can't be sent.
it.each([
  ['upload_declaration_incomplete', { mimeType: ' ' }, new Uint8Array([1])],
  ['file_empty', {}, new Uint8Array()],
])('says "%s" before it asks the server', async (message, changes, file) => {
  const { upload, calls } = openUpload({}, file)
  await expect(upload(changes)).rejects.toThrow(message)
  expect(calls).toEqual([])
})

it("keeps a file out of the account of whoever signs in while it's read", async () => {
  const app = openAccountApp()
  signInAs('ana')
  const readBytes = async () => {
    // The account changes after the client took its lease and before the first request, so that
    // request must already be refused.
    signInAs('ben')
    return new Uint8Array([1])
  }
  await expect(runUploadSession({ readBytes })(voice)).rejects.toThrow('consumer_session_changed')
  expect(app.sent).toEqual([])
  app.close()
})

it('sends no byte of a voice once the consent is gone', async () => {
  const { upload, putPart } = openUpload({})
  const refusal = new ApiClientError('forbidden', '请先同意 AI 数据使用说明')
  let checks = 0
  uploadConnections.guardPurpose = () => {
    checks += 1
    // The first check comes at the start of the upload and passes; the second comes right before
    // the bytes go out and refuses.
    if (checks > 1) throw refusal
  }
  await expect(upload()).rejects.toBe(refusal)
  expect(putPart).not.toHaveBeenCalled()
})
