/*
 * Runs voice sending against a simulated phone, page and server, and checks the result, the outbox
 * entry, the bubbles and the number of commands that went out. A typical test opens a page,
 * arranges a fault, speaks, then taps retry or looks again until the message has left the outbox.
 * Where waiting matters, the clock is moved by hand, through Date.now or through fake timers.
 */
import { afterEach, expect, it, vi } from 'vitest'
import { createRequestRunner } from '../../requests/request-runner'
import { eventually, openVoicePhone, recordTone } from '../../../../../../tests/support/voice-phone'
import { CHAT, openVoicePage } from '../../../../../../tests/support/voice-page'
import type { VoiceArchive } from '../archive/voice-archives'
import type { RecordedVoiceSegment, VoiceSendContext } from './voice-send-types'

afterEach(() => void vi.useRealTimers())

const COMMANDS = '/api/v1/creation/voice-stream-commands'

async function open() {
  const phone = await openVoicePhone()
  phone.files.set('/tmp/take.wav', recordTone(5))
  const page = await openVoicePage(phone)
  // A fault hits one command unless the test says otherwise, because the test's own fields are
  // spread last. A retry after it therefore gets through.
  const fail = (fault: object) => phone.call('POST', '/dev/faults', { path: COMMANDS, times: 1, ...fault })
  // A command whose answer was dropped is counted too. That lets a test tell a message that was
  // found again from one that was sent twice.
  const countCommands = () => phone.sent.filter((request) => request === `POST ${COMMANDS}`).length
  return { ...page, phone, fail, countCommands }
}
type Page = Awaited<ReturnType<typeof open>>

/** Goes on as the page does until the message has left the outbox. */
const arrives = async ({ lookAgain, entry, spokenMessages }: Page): Promise<void> => {
  // The look is inside the loop, so each try gives the recovery another chance to learn what the
  // server has.
  await eventually(async () => {
    await lookAgain()
    expect(entry()).toBeUndefined()
  })
  // Exactly one message must be there, which catches a duplicate as well as a loss.
  expect(await spokenMessages()).toHaveLength(1)
}

it('offers to send what was spoken without a network once it is back, and sends it once', async () => {
  const chat = await open()
  chat.phone.network.isCut = true
  expect(await chat.speak()).toMatchObject({ ok: false, pending: true, pendingState: 'unknown' })
  await chat.lookAgain()
  // Without a network nobody can say whether the message arrived, so it stays in delivering and no
  // retry is offered yet.
  expect(chat.page.turns).toMatchObject([{ stage: 'delivering', bubble: { state: 'sending', recoveryPending: true } }])

  chat.phone.network.isCut = false
  await chat.lookAgain()
  const failed = { state: 'failed', failureMessage: '未发送，内容已保留', canRetry: true, canDiscard: true }
  expect(chat.page.turns).toMatchObject([{ bubble: failed }])
  // Both taps start before a new attempt is stored and so share one key. The single command
  // counted below is the retry's; speaking without a network adds none.
  await Promise.all([chat.tapRetry(), chat.tapRetry()])
  await arrives(chat)
  expect([chat.countCommands(), chat.page.toasts]).toEqual([1, []])
})

it('says so when a retry finds no network', async () => {
  const chat = await open()
  // Leaving the page before the command goes out makes the entry fail with its recording kept,
  // which gives the tap below something to retry.
  chat.page.isActive = false
  await chat.speak()
  chat.page.isActive = true
  chat.phone.network.isCut = true
  // The probe gets no answer, and the entry has already failed, so the user is told at once. A
  // pending result would promise that it goes on by itself.
  expect(await chat.tapRetry()).toMatchObject({ pending: false, message: '这次讲述没能发出去，请稍后重试' })
  expect(chat.entry()?.stage).toBe('failed')
})

it('finds a message whose answer was lost, and sends nothing again', async () => {
  const chat = await open()
  // The server takes the command, but the phone never hears of it. Looking again must find the
  // message, with the count still at one.
  await chat.fail({ does: 'drop-answer' })
  expect(await chat.speak()).toMatchObject({ ok: false, pending: true })
  await arrives(chat)
  expect([chat.countCommands(), chat.page.toasts]).toEqual([1, []])
})

it('learns nothing from an answer that is older than the message', async () => {
  const chat = await open()
  let answer = (): void => undefined
  const notFound = Object.assign(new Error(), { serverCode: 'creation_voice_not_found' })
  // The lookup stays open until the test calls answer, which then rejects it with the server's
  // not-found code.
  const fetchVoiceMessageState = () => new Promise<never>((_resolve, reject) => (answer = () => reject(notFound)))
  const sent = chat.speak()
  Object.assign(chat.context, { delivery: { ...chat.context.delivery, fetchVoiceMessageState } })
  // The look begins while the message is still being sent, and its answer comes only after the
  // send has returned. Believing that answer would mark a message as never sent although it is
  // being processed.
  const looked = chat.recovery.resume()
  await sent
  answer()
  await looked
  expect(chat.entry()).toMatchObject({ stage: 'delivering', deliveryProgress: 'processing' })
})

it('sends again what the server has refused', async () => {
  const chat = await open()
  await chat.fail({ does: 'refuse', status: 402, code: 'creation_points_required' })
  const message = '积分不足，充值后可继续发送这条讲述'
  expect(await chat.speak()).toMatchObject({ pending: false, message })
  expect(chat.entry()).toMatchObject({ stage: 'failed', failureReason: message })
  await chat.tapRetry()
  await arrives(chat)
})

// In the first case persistRecording hands back the path it was given, so no separate copy exists.
// In the second the stored archive is changed to a failed one before the retry.
it.each<[string, Partial<VoiceSendContext>, Partial<VoiceArchive>]>([
  ['a full phone had no room for a copy', { persistRecording: async ({ filePath }) => filePath }, {}],
  ['the upload of its sound was given up', {}, { state: 'failed', failureCode: 'checksum_mismatch' }],
])('sends a message again after %s', async (_case, changes, archive) => {
  const chat = await open()
  await chat.fail({ does: 'refuse', status: 402, code: 'creation_points_required' })
  // The order of the fields matters: an enqueue in the context's own archive replaces the stub,
  // while the empty wake replaces the archive's own.
  await chat.speak({ ...changes, archive: { enqueue: () => true, ...chat.context.archive, wake: () => undefined } })
  const [known] = chat.readVoiceArchives(chat.userId)
  if (known) chat.putVoiceArchive({ ...known, ...archive })
  await chat.tapRetry()
  await arrives(chat)
  // One command was refused and one was the retry's.
  expect(chat.countCommands()).toBe(2)
})

it('waits while a command may still arrive', async () => {
  const chat = await open()
  // The command is lost before it reaches the server, which the phone can't tell from a lost
  // answer.
  await chat.fail({ does: 'drop-request' })
  await chat.speak()
  const lostAt = Date.now()
  await chat.lookAgain()
  expect(chat.entry()).toMatchObject({ stage: 'delivering', deliveryProgress: 'unknown' })
  // The clock now reads 125 seconds after the loss. The same look that left the entry at unknown
  // before now decides that it was not sent, and the entry fails.
  vi.spyOn(Date, 'now').mockImplementation(() => lostAt + 125_000)
  await chat.lookAgain()
  expect(chat.entry()).toMatchObject({ stage: 'failed', failureCode: 'creation_voice_not_sent' })
})

it('takes a command that was given up for one that may have arrived', async () => {
  const chat = await open()
  vi.useFakeTimers()
  // This promise never settles, so only the runner's time limit can end the send.
  const sendStreamVoiceMessage = () => new Promise<never>(() => undefined)
  // The runner is made after the fake timers are in place, so that its time limit follows them.
  const sent = chat.speak({
    requests: createRequestRunner(),
    delivery: { ...chat.context.delivery, sendStreamVoiceMessage },
  })
  // Time may move only once the command counts as dispatched. Otherwise the send could be given up
  // before that, which is a different case with a different outcome.
  await vi.waitFor(() => expect(chat.entry()?.dispatchAttempted).toBe(true))
  await vi.advanceTimersByTimeAsync(125_000)
  expect(await sent).toMatchObject({ pending: true, pendingState: 'unknown' })
  expect(chat.entry()?.stage).toBe('delivering')
})

it.each<[string, (chat: Page) => void, object]>([
  ['the page is left', ({ page }) => (page.isActive = false), { stage: 'failed', retryAllowed: true }],
  [
    'the user says something else',
    ({ page }) => (page.isForeground = false),
    { stage: 'failed', discardAllowed: true },
  ],
])('keeps the recording when %s before it is sent', async (_case, interrupt, expected) => {
  const chat = await open()
  const sent = chat.speak()
  // Runs right after speak has returned its promise, while the recording is still on its way to
  // being sent.
  interrupt(chat)
  expect(await sent).toMatchObject({ ok: false, pending: true, reason: 'voice-message-failed' })
  expect(chat.entry()).toMatchObject({ ...expected, failureCode: 'creation_voice_not_sent' })
  // With the original gone, the retry can only succeed from the copy that was kept.
  chat.phone.files.delete('/tmp/take.wav')
  Object.assign(chat.page, { isActive: true, isForeground: true })
  await chat.tapRetry()
  await arrives(chat)
})

it('marks nothing as failed that was under way when the page was left', async () => {
  const chat = await open()
  // The page is left at the moment of dispatch. Unlike in the test above, the command may have
  // arrived, so the entry must not fail.
  const sent = chat.speak({ onDispatch: () => (chat.page.isActive = false) })
  expect(await sent).toMatchObject({ pending: true })
  expect(chat.entry()).toMatchObject({ stage: 'delivering', dispatchAttempted: true })
})

it('tells at once when a recording can not be kept', async () => {
  const chat = await open()
  // Nothing could be kept, so there is nothing to go on with: the result is final and the failure
  // stage is save.
  const sent = await chat.speak({ persistRecording: () => Promise.reject(new Error('full')) })
  expect(sent).toMatchObject({ pending: false, message: '这段讲述没能保存到本机，请再讲一次' })
  expect(chat.entry()).toMatchObject({ stage: 'failed', failureStage: 'save' })
})

/**
 * The ids are fixed, so two segments built from it count as the same recording.
 */
const capture = (userId: string) => ({
  ownerId: userId,
  chatId: CHAT,
  clientRequestId: 'r1',
  voiceMessageId: 'v1',
  streamSessionId: 's1',
})

it('sends the same recording once, however often it is handed over', async () => {
  const chat = await open()
  const segment: RecordedVoiceSegment = { ...chat.take, capture: capture(chat.userId) }
  const send = (one: RecordedVoiceSegment) =>
    chat.sendVoiceSegment(chat.context, { userId: chat.userId, chatId: CHAT, segment: one })
  // The first two are the same object and are found by the segment itself. The third is a copy,
  // found by the ids in its capture.
  const sendings = [send(segment), send(segment), send({ ...segment })]
  // A size of one means that all three got the very same result object, not merely equal ones.
  expect(new Set(await Promise.all(sendings)).size).toBe(1)
  // By now no send is running and the object is new, so only the entry in the outbox can show that
  // this recording was already sent.
  await send({ ...segment })
  expect([chat.countCommands(), chat.readVoiceOutbox(chat.userId).length]).toEqual([1, 1])
})

// A capture of another user is refused before anything is stored. A length of 0 gets past that
// check and is stopped when the outbox refuses the entry.
it.each<[string, Partial<RecordedVoiceSegment>, object, string]>([
  ['of somebody else', { capture: capture('somebody') }, { pending: false }, '请重新开始录音'],
  [
    'without length',
    { durationMs: 0 },
    { reason: 'not-persisted', pending: false },
    '这次讲述没能存到本机，请再讲一次',
  ],
])('refuses a recording %s', async (_case, changes, expected, message) => {
  const { take, context, userId, entry, sendVoiceSegment } = await open()
  const segment = { ...take, ...changes }
  expect(await sendVoiceSegment(context, { userId, chatId: CHAT, segment })).toMatchObject({ ...expected, message })
  expect(entry()).toBeUndefined()
})

it('uploads the sound first where it can not follow, and gives a retry its whole time again', async () => {
  const chat = await open()
  const upload = vi.fn<VoiceSendContext['upload']>()
  const delivery = { ...chat.context.delivery, sendVoiceMessage: () => Promise.reject(new Error('network_error')) }
  // Without an archive the sound can't follow the message, so it has to be uploaded before the
  // delivery.
  Object.assign(chat.context, { delivery, upload, archive: undefined })
  upload.mockRejectedValueOnce(new Error('upload_expired'))
  const startedAt = Date.now()
  expect(await chat.speak()).toMatchObject({ pending: false, message: '讲述上传失败，请检查网络后重试' })
  const recordedAt = chat.entry()?.recordedAt
  expect(upload.mock.lastCall?.[1]).toMatchObject({ stoppedAt: recordedAt, allowExpiredSessionReplacement: false })

  vi.spyOn(Date, 'now').mockImplementation(() => startedAt + 90_000)
  // The expectation runs inside the upload: the new session id must be in the outbox as soon as it
  // is reported, not only when the upload has ended.
  upload.mockImplementationOnce(async (_segment, { onUploadSessionId }) => {
    onUploadSessionId('u2')
    expect(chat.entry()).toMatchObject({ stage: 'uploading', uploadSessionId: 'u2' })
    return 'm1'
  })
  expect(await chat.tapRetry()).toMatchObject({ pending: true })
  // The first upload counted its time from the recording. The retry counts from the tap, 90
  // seconds after the start, and may replace an expired session.
  const wholeTimeAgain = { stoppedAt: startedAt + 90_000, allowExpiredSessionReplacement: true }
  expect(upload.mock.lastCall?.[1]).toMatchObject(wholeTimeAgain)
  expect(chat.entry()).toMatchObject({ stage: 'delivering', mediaId: 'm1', dispatchAttempted: true })
  // Only the original is left, so the kept copy was removed once the sound had its media id.
  expect([...chat.phone.files.keys()]).toEqual(['/tmp/take.wav'])
})
