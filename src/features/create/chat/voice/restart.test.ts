/*
 * Checks that a voice message is neither lost nor doubled when the app is killed. startApp loads
 * the voice modules anew, while the phone object, with its files and storage, is carried from one
 * start to the next. The restart test runs the first few stages in one app and then all of them in
 * another, so a stage has to put up with having been done before.
 */
import { afterEach, expect, it, vi } from 'vitest'
import { getConsumerLoginIdentity } from '@/features/account/login-identity'
import { eventually, openVoicePhone, recordTone } from '../../../../../tests/support/voice-phone'

afterEach(() => void vi.resetModules())

type Phone = Awaited<ReturnType<typeof openVoicePhone>>

/** The app as it is after a start: nothing is left in memory. */
async function startApp(phone: Phone) {
  // Has to come before the imports, the one for signing in included, or they would hand back
  // cached modules with their old state.
  vi.resetModules()
  await phone.signIn('linwan', await import('@/api/consumer-auth'))
  const [files, outbox, archives, api, worker] = await Promise.all([
    import('./outbox/voice-outbox-files'),
    import('./outbox/voice-outbox-records'),
    import('./archive/voice-archives'),
    import('./delivery/voice-message-api'),
    import('./archive/voice-outbox-worker'),
  ])
  return { ...files, ...outbox, ...archives, ...api, ...worker }
}
type App = Awaited<ReturnType<typeof startApp>>

const CHAT = 'chat-grandma-1'
const ids = { chatId: CHAT, clientRequestId: 'r1', voiceMessageId: 'v1' }
const take = { filename: 'take.wav', mimeType: 'audio/wav', durationMs: 5000 }

/** The stages of a message, each of which may be the last one before the app is killed. */
const stages: Array<(app: App, owner: string) => unknown> = [
  async (app, owner) => {
    const filePath = (await app.resolveVoiceOutboxFile('/tmp/take.wav', 'ana-v1.wav')) ?? ''
    const entry = { ...ids, ...take, filePath, stage: 'recorded', attempts: 0, recordedAt: 1, updatedAt: 1 } as const
    expect(app.putVoiceOutboxEntry(owner, entry)).toBe(true)
  },
  (app, owner) => {
    const { filePath = '' } = app.getVoiceOutboxEntry(owner, 'r1') ?? {}
    const archive = { ...ids, ...take, ownerId: owner, filePath, state: 'pending', attempts: 0, retryAt: 0 } as const
    // After a restart the archive entry may still be there, and then it isn't put a second time.
    expect(app.getVoiceArchive(owner, 'v1') !== undefined || app.putVoiceArchive(archive)).toBe(true)
  },
  (app) =>
    app
      .createVoiceMessageApi()
      .sendStreamVoiceMessage({ ...ids, streamSessionId: 's1', durationMs: 5000 })
      .catch((error: Error) => expect(error.message).toBe('creation_voice_processing')),
]

it('keeps a message while the phone refuses to store anything, and stores it once there is room', async () => {
  const phone = await openVoicePhone()
  phone.files.set('/tmp/take.wav', recordTone(5))
  const owner = getConsumerLoginIdentity()?.userId ?? ''
  const first = await startApp(phone)
  phone.stored.isFull = true
  await stages[0]?.(first, owner)
  expect(first.readVoiceOutbox(owner)).toHaveLength(1)
  phone.stored.isFull = false
  // This write is the first with room again, so the attempts value that a fresh app reads below
  // shows that the message has reached the storage.
  expect(first.updateVoiceOutboxRecord(owner, 'r1', { attempts: 1 })).not.toBeNull()
  expect((await startApp(phone)).readVoiceOutbox(owner)).toMatchObject([{ attempts: 1 }])
})

it.each([
  ['was recorded', 0],
  ['was kept', 1],
  ['was registered for its sound', 2],
  ['was sent', 3],
])('has one message in the chat when the app was killed after it %s', async (_name, killedAfter) => {
  const phone = await openVoicePhone()
  phone.files.set('/tmp/take.wav', recordTone(5))
  const owner = getConsumerLoginIdentity()?.userId ?? ''
  const first = await startApp(phone)
  // With 0 no stage runs and only the file in /tmp exists; with 2 the message is in outbox and
  // archive but not yet sent. The stages run one after the other, because the second reads the
  // path that the first has stored.
  for (const stage of stages.slice(0, killedAfter)) await stage(first, owner)

  const second = await startApp(phone)
  for (const stage of stages) await stage(second, owner)
  second.startVoiceOutboxWorker()
  // The worker may be stopped only once the archive entry is gone, which is the sign that it has
  // finished with the sound.
  await eventually(() => expect(second.getVoiceArchive(owner, 'v1')).toBeUndefined())
  second.stopVoiceOutboxWorker()
  await eventually(async () => {
    const { chats } = (await phone.call('GET', '/dev/interviewer')) as { chats: { messages: { kind?: string }[] }[] }
    // Counts over all chats, so that a double would be noticed in another chat too.
    expect(chats.flatMap(({ messages }) => messages).filter(({ kind }) => kind === 'voice')).toHaveLength(1)
  })
  expect(second.readVoiceOutbox(owner)).toHaveLength(1)
  // A copy that a stage made of the take has to be gone by now.
  expect([...phone.files.keys()]).toEqual(['/tmp/take.wav'])
})
