/*
 * Tests the worker that uploads recorded sound, using the phone and the server that the test
 * support provides. `speak` puts a recording and its pending record on the phone and usually sends
 * the message; a test then starts the worker and polls until the record, the files or the server
 * show the expected result. Time stands still unless a test moves `now`, which is how a retry
 * falls due. The worker's state is shared by the whole module, so the worker is stopped after each
 * test.
 */
import { afterEach, expect, it, vi } from 'vitest'
import { getAccountState } from '@/features/account/account-state'
import { getConsumerLoginIdentity } from '@/features/account/login-identity'
import { eventually, openVoicePhone, recordTone } from '../../../../../../tests/support/voice-phone'
import { createVoiceMessageApi } from '../delivery/voice-message-api'
import { putVoiceOutboxEntry } from '../outbox/voice-outbox-records'
import { archiveWork } from './archive-work'
import { getVoiceArchive, putVoiceArchive, type VoiceArchive } from './voice-archives'
import { startVoiceOutboxWorker, stopVoiceOutboxWorker } from './voice-outbox-worker'

const PATH = '_doc/lumo-voice-outbox/take.wav'
/**
 * What the mocked `Date.now` returns. Adding to it makes a waiting retry due without any real
 * waiting.
 */
let now = Date.now()

afterEach(() => {
  stopVoiceOutboxWorker()
  vi.restoreAllMocks()
})

/** A message of five seconds whose sound is still on the phone. */
async function speak({ isSent = true } = {}) {
  now = Date.now()
  // Reads `now` at each call, so a later change is seen at once. Only `Date.now` is replaced;
  // timers still run in real time.
  vi.spyOn(Date, 'now').mockImplementation(() => now)
  const phone = await openVoicePhone()
  const owner = getConsumerLoginIdentity()?.userId ?? ''
  const { chats } = await phone.call('GET', '/dev/interviewer')
  // Falls back to an empty chat id when the list is missing or has no entries.
  const [{ chatId } = { chatId: '' }] = (chats as { chatId: string }[]) ?? []
  const archive: VoiceArchive = {
    ownerId: owner,
    voiceMessageId: 'v1',
    chatId,
    filePath: PATH,
    filename: 'take.wav',
    mimeType: 'audio/wav',
    state: 'pending',
    attempts: 0,
    retryAt: 0,
  }
  // The file is there before the record that points to it.
  phone.files.set(PATH, recordTone(5))
  putVoiceArchive(archive)
  const message = { chatId, clientRequestId: 'r1', voiceMessageId: 'v1', streamSessionId: 's1', durationMs: 5000 }
  const api = createVoiceMessageApi()
  // The server takes it, and waits for the sound.
  if (isSent) await api.sendStreamVoiceMessage(message).catch(() => undefined)
  const known = () => getVoiceArchive(owner, 'v1')
  return { ...phone, owner, archive, known, readState: () => api.fetchVoiceMessageState(chatId, 'v1') }
}

async function runOnce(): Promise<void> {
  startVoiceOutboxWorker()
  // Both have to be checked. A run that was asked for first waits as `startingRun`, so looking at
  // the passes alone could succeed before it has begun.
  await eventually(() => expect([archiveWork.startingRun, archiveWork.passes.size]).toEqual([undefined, 0]))
}

it('brings the sound of a message to the server, and deletes it on the phone only then', async () => {
  const { known, files, readState } = await speak()
  startVoiceOutboxWorker()
  await eventually(() => expect(known()).toBeUndefined())
  expect(files.size).toBe(0)
  await eventually(async () => {
    const status = await readState()
    expect(status).toMatchObject({
      state: 'delivered',
      archiveState: 'ready',
      transcript: expect.stringContaining('外婆'),
    })
  })
  // With no record left there is nothing to come back for, so no further run is planned.
  expect(archiveWork.nextRun).toBeUndefined()
})

it.each([
  ['the answer to the sound is lost', { path: '/media/uploads/*', does: 'drop-answer', times: 1 }],
  ['the server is away', { path: '/api/v1/upload-sessions/*', does: 'refuse', status: 503, times: 1 }],
  // Its new token, too.
  ['the session is refused', { path: '/api/v1/upload-sessions/*', does: 'refuse', status: 401, times: 2 }],
  ['the sound never arrives', { path: '/media/uploads/*', does: 'drop-request', times: 1 }],
])('goes on when %s', async (_name, fault) => {
  const { known, files, call } = await speak()
  await call('POST', '/dev/faults', fault)
  startVoiceOutboxWorker()
  await eventually(() => {
    // Each poll moves the clock by 2000 ms, the wait after a first failure, so that the retry is
    // due. The worker is started again only while the record is still there.
    now += 2000
    if (known()) startVoiceOutboxWorker()
    expect(known()).toBeUndefined()
  })
  expect(files.size).toBe(0)
  const uploads = (await call('GET', '/dev/uploads')) as unknown as { state: string }[]
  // The retry must not leave a second finished upload, which matters most when the first one
  // arrived and only its answer was lost.
  expect(uploads.filter(({ state }) => state === 'completed')).toHaveLength(1)
})

it.each<Partial<VoiceArchive>>([{}, { state: 'failed', failureCode: 'upload_expired' }])(
  'begins an upload anew that the server has forgotten, with %j',
  async (changes) => {
    const { known, archive } = await speak()
    // Covers two starting points with a session id the server doesn't know: a record that is still
    // pending, and one already marked as failed because its upload expired.
    putVoiceArchive({ ...archive, ...changes, sessionId: 'forgotten' })
    startVoiceOutboxWorker()
    await eventually(() => expect(known()).toBeUndefined())
  },
)

it('waits for the network, and goes on when it is back', async () => {
  const { known, files, network } = await speak()
  network.isCut = true
  startVoiceOutboxWorker()
  // A cut network counts as an attempt, and the recording stays on the phone meanwhile.
  await eventually(() => expect(known()?.attempts).toBe(1))
  expect(files.size).toBe(1)
  network.isCut = false
  // Brings the clock to the time of the retry; with the network back, starting the worker again is
  // enough.
  now += 2000
  startVoiceOutboxWorker()
  await eventually(() => expect(known()).toBeUndefined())
})

it('brings no sound again that the server refuses for good', async () => {
  const { known, files, call } = await speak()
  const fault = { path: '/api/v1/upload-sessions/*', does: 'refuse', status: 451, code: 'unheard_of', times: 1 }
  await call('POST', '/dev/faults', { ...fault, isFinal: true })
  startVoiceOutboxWorker()
  await eventually(() => expect(known()).toMatchObject({ state: 'failed', failureCode: 'unheard_of' }))
  await runOnce()
  // The fault strikes only once, so another upload would get through and delete the file. That the
  // file is still there after a second run shows that the failed record was left alone.
  expect([archiveWork.nextRun, files.size]).toEqual([undefined, 1])
})

it('keeps the recording of a message that was never sent', async () => {
  const { known, files } = await speak({ isSent: false })
  startVoiceOutboxWorker()
  await eventually(() => expect(known()).toMatchObject({ attempts: 1, failureCode: 'creation_voice_not_found' }))
  // `now` hasn't moved since `speak`, so the wait after the first attempt can be checked exactly:
  // 2000 ms.
  expect(known()?.retryAt).toBe(now + 2000)
  expect(files.size).toBe(1)
})

it('stops a transfer when somebody else signs in', async () => {
  const { known, call, signIn, sent } = await speak()
  await call('POST', '/dev/faults', { path: '/media/uploads/*', does: 'hang' })
  startVoiceOutboxWorker()
  await eventually(() => expect(archiveWork.transfers.size).toBe(1))
  // Waits until the upload itself is on its way. The fault keeps it hanging, so the change of
  // account falls in the middle of the transfer.
  await eventually(() => expect(sent.at(-1)).toContain('PUT /media/uploads/'))
  await signIn('chenmo')
  getAccountState().login('chenmo')
  await eventually(() => expect(archiveWork.passes.size).toBe(0))
  // The stopped transfer isn't marked as failed, and the record keeps its session id.
  expect(known()).toMatchObject({ state: 'pending', sessionId: expect.any(String) })
})

it('sends nothing of a recording that has to be made anew, and rests then', async () => {
  const { owner, archive, known, sent } = await speak()
  // An outbox entry for the same message that failed as empty is what makes the worker cancel the
  // archive.
  putVoiceOutboxEntry(owner, {
    ...archive,
    clientRequestId: archive.voiceMessageId,
    stage: 'failed',
    failureCode: 'creation_voice_empty',
    durationMs: 5000,
    recordedAt: 1,
    updatedAt: 1,
  })
  // Counted after the setup, so that only requests made by the worker would show. The second run
  // has to stay silent too.
  const before = sent.length
  startVoiceOutboxWorker()
  await eventually(() => expect(known()?.failureCode).toBe('voice_archive_cancelled'))
  await runOnce()
  expect(sent.length).toBe(before)
  expect(archiveWork.nextRun).toBeUndefined()
})
