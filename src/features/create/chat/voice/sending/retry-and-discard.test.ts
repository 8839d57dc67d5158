/*
 * Covers what a user can do with a failed message: retry it or delete it. Each test opens a page
 * with one failed entry and a delivery whose answers are set by hand, then checks the returned
 * result together with what the outbox, the archive and the phone's files hold afterwards. Both
 * sending functions are mocks, so a test can prove that nothing was sent.
 */
import { expect, it, vi } from 'vitest'
import { openVoicePhone } from '../../../../../../tests/support/voice-phone'
import type { VoiceMessageStatus } from '../delivery/voice-message-records'
import type { VoiceOutboxEntry } from '../outbox/voice-outbox-entry'
import { CHAT, openVoicePage } from '../../../../../../tests/support/voice-page'
import type { VoiceSendContext } from './voice-send-types'

const ids = { chatId: CHAT, clientRequestId: 'r1', voiceMessageId: 'v1' }
const FILE = '_doc/lumo-voice-outbox/take.wav'

/**
 * The base is an attempted delivery that failed at revision 2 and says nothing on retryAllowed.
 * Each case changes only the fields it is about.
 */
const status = (changes: Partial<VoiceMessageStatus>): VoiceMessageStatus => ({
  ...ids,
  state: 'failed',
  deliveryOutcome: 'failed',
  deliveryRevision: 2,
  deliveryAttempted: true,
  mediaId: 'm1',
  archiveFailureCode: null,
  durationMs: 5000,
  waveform: null,
  waveformState: 'absent',
  transcript: '',
  userMessageEventId: null,
  createdAt: null,
  updatedAt: null,
  failureCode: null,
  failureStage: null,
  ...changes,
})

/** A message that has failed, and what the server says of it now. */
async function open(told: VoiceMessageStatus | Error, changes: Partial<VoiceOutboxEntry> = {}) {
  const phone = await openVoicePhone()
  const chat = await openVoicePage(phone)
  const entry: VoiceOutboxEntry = {
    ...ids,
    filePath: FILE,
    filename: 'take.wav',
    mimeType: 'audio/wav',
    durationMs: 5000,
    attempts: 1,
    recordedAt: Date.now(),
    updatedAt: 1,
    dispatchAttempted: true,
    deliveryMode: 'stream-first',
    stage: 'failed',
    failureCode: 'creation_voice_delivery_rejected',
    ...changes,
  }
  // The recording has to exist on the phone, as the deletion tests count the files that are left.
  phone.files.set(FILE, new Uint8Array(10))
  chat.putVoiceOutboxEntry(chat.userId, entry)
  const delivery = {
    ...chat.context.delivery,
    // An Error given as told makes the state request fail, which is how a server that doesn't know
    // the message is played.
    fetchVoiceMessageState: async () => (told instanceof Error ? Promise.reject(told) : told),
    reserveInputIntent: undefined,
    retryVoiceMessage: vi.fn<NonNullable<VoiceSendContext['delivery']['retryVoiceMessage']>>(),
    sendStreamVoiceMessage: vi.fn<NonNullable<VoiceSendContext['delivery']['sendStreamVoiceMessage']>>(),
    discardVoiceMessage: vi.fn(async () => undefined),
  } satisfies VoiceSendContext['delivery']
  const arrived = status({ state: 'delivered', deliveryOutcome: 'succeeded', userMessageEventId: 'e1' })
  const answered = { voiceMessage: arrived, chat: { reply: '后来呢？', messageSeq: 3, userMessageEventId: 'e1' } }
  // The server's answer names the new attempt by echoing the request id it was given. Its revision
  // is 3, above the 2 of the failed status, so it counts as newer.
  delivery.retryVoiceMessage.mockImplementation(async ({ clientRequestId }) => ({
    ...answered,
    replayed: false,
    voiceMessage: { ...arrived, deliveryRequestId: clientRequestId, deliveryRevision: 3 },
  }))
  const context: VoiceSendContext = { ...chat.context, delivery }
  const order = { userId: chat.userId, entry }
  return { ...chat, phone, delivery, context, order, retry: () => chat.retryVoiceMessage(context, order) }
}

const notFound = Object.assign(new Error(), { serverCode: 'creation_voice_not_found' })

it('has the server deliver again what it holds, once', async () => {
  const { retry, delivery, entry } = await open(
    status({ retryAllowed: true, failureCode: 'creation_voice_delivery_failed' }),
  )
  // Two taps at once must share one run: both calls give the very same result object, and the
  // server is asked to deliver only once.
  const [first, second] = await Promise.all([retry(), retry()])
  expect(first).toBe(second)
  expect(delivery.retryVoiceMessage).toHaveBeenCalledOnce()
  // The attempt id in the result has to be the one stored in the entry, or the reply couldn't be
  // matched to its attempt.
  expect(first).toMatchObject({ ok: true, attemptId: entry()?.retryAttemptId, result: { chat: { reply: '后来呢？' } } })
  expect(entry()).toMatchObject({
    stage: 'awaiting-history',
    attempts: 2,
    userMessageEventId: 'e1',
    deliveryRevision: 3,
  })
  // expect.anything() matches neither null nor undefined, so this holds whether the key is gone or
  // was set to undefined.
  expect(entry()).not.toHaveProperty('failureCode', expect.anything())
})

// Each row gives the name, what the server says, changes to the stored entry, the expected result
// and the expected record. The server's word beats the local one: with dispatchAttempted false but
// a state of 'received', the entry goes back to delivering and the flag becomes true. The reverse
// holds for a missing transcript, where retryAllowed ends as false although the server allows a
// retry, since sending the same sound again wouldn't help.
it.each<[string, VoiceMessageStatus | Error, Partial<VoiceOutboxEntry>, object, Partial<VoiceOutboxEntry>]>([
  [
    'shows a message that has arrived',
    status({ state: 'delivered', userMessageEventId: 'e1' }),
    {},
    { ok: true },
    { stage: 'awaiting-history', replyPresentation: 'pending' },
  ],
  [
    'goes on looking after a message that the server works on',
    status({ state: 'received', deliveryOutcome: 'pending' }),
    { dispatchAttempted: false },
    { pending: true, pendingState: 'processing' },
    { stage: 'delivering', deliveryProgress: 'agent-processing', dispatchAttempted: true },
  ],
  [
    'tells that the server allows no other try',
    status({ retryAllowed: false, failureCode: 'creation_voice_delivery_terminal_failure' }),
    {},
    { pending: false, message: '这轮回复未完成，可以继续讲述' },
    { stage: 'failed', failureConfirmed: true, retryAllowed: false },
  ],
  [
    'tells of a later attempt that has failed',
    status({ deliveryRequestId: 'r7', deliveryRevision: 5, retryAllowed: true }),
    { deliveryRevision: 2 },
    { pending: false },
    { failureConfirmed: true, retryAllowed: true, retryAttemptId: 'r7' },
  ],
  [
    'asks for a new recording when nothing was heard',
    status({ retryAllowed: true, failureCode: 'creation_voice_transcript_missing' }),
    {},
    { pending: false, message: '未识别到内容，请重新说一次' },
    { failureConfirmed: true, retryAllowed: false },
  ],
  [
    'waits for a command that may still arrive',
    notFound,
    { dispatchedAt: Date.now() },
    { pending: true, message: '这段讲述还在发送中，稍后会自动继续' },
    { stage: 'failed', attempts: 1 },
  ],
])('%s, and sends nothing', async (_case, told, changes, expected, stored) => {
  // Neither way of sending may be used in these cases, neither the retry of what the server holds
  // nor a new stream.
  const { retry, delivery, entry } = await open(told, changes)
  expect(await retry()).toMatchObject(expected)
  expect(entry()).toMatchObject(stored)
  expect(delivery.retryVoiceMessage).not.toHaveBeenCalled()
  expect(delivery.sendStreamVoiceMessage).not.toHaveBeenCalled()
})

// An empty recording can't be saved by a retry. The archive is queued first so that there is
// something to cancel, and the unchanged length of phone.sent shows that the retry caused no
// further request.
it('drops the sound of what can only be recorded again', async () => {
  const { retry, context, order, getVoiceArchive, userId, phone } = await open(status({}), {
    failureCode: 'creation_voice_empty',
  })
  context.archive?.enqueue(order.entry)
  const asked = phone.sent.length
  expect(await retry()).toMatchObject({ pending: false, message: '录音未成功，请重新录音' })
  expect(getVoiceArchive(userId, 'v1')).toMatchObject({ state: 'failed', failureCode: 'voice_archive_cancelled' })
  expect(phone.sent).toHaveLength(asked)
})

// An error without a status or server code leaves open whether the command got through, so the
// entry stays in delivering and the result is pending. A 409 with a code is a definite no, and the
// entry fails with a message that offers another try.
it.each([
  ['the message may have been delivered again', new Error('network_error'), { pending: true }, 'delivering'],
  [
    'the server refuses',
    Object.assign(new Error(), { status: 409, serverCode: 'creation_voice_delivery_rejected' }),
    { pending: false, message: '这条讲述没能送达创作助手，可以重试' },
    'failed',
  ],
])('tells them apart when %s', async (_case, error, expected, stage) => {
  const { retry, delivery, entry } = await open(status({ retryAllowed: true }))
  delivery.retryVoiceMessage.mockRejectedValue(error)
  expect(await retry()).toMatchObject({ ok: false, ...expected })
  expect(entry()?.stage).toBe(stage)
})

// The first try gets past the server's 'not found' but stops at the busy file, so the entry must
// survive it. The second has the real releaseRecording back, meets the same server answer and
// finishes: entry, archive record and file are all gone.
it('deletes a message and its recording, also when the server has forgotten it', async () => {
  const { discardVoiceMessage, context, delivery, order, entry, phone, getVoiceArchive, userId } = await open(notFound)
  context.archive?.enqueue(order.entry)
  delivery.discardVoiceMessage.mockRejectedValue(notFound)
  const { releaseRecording } = context
  context.releaseRecording = () => Promise.reject(new Error('busy'))
  const message = '录音文件暂时没能清理，请再次点击删除'
  expect(await discardVoiceMessage(context, order)).toEqual({ ok: false, message })
  expect(entry()).toBeDefined()
  expect(await discardVoiceMessage({ ...context, releaseRecording }, order)).toEqual({ ok: true })
  expect([entry(), getVoiceArchive(userId, 'v1'), phone.files.size]).toEqual([undefined, undefined, 0])
})

// The first row is refused before the server is asked, because the entry already has an event id.
// The second gets as far as the server, whose error isn't 'not found' and so doesn't count as
// deleted.
it.each([
  [{ userMessageEventId: 'e1' }, undefined, '这条讲述已经进入对话，不能删除了'],
  [{}, new Error('network_error'), '这条讲述暂时没能删除，请稍后重试'],
])('keeps a message with %j that can not be deleted', async (changes, error, message) => {
  const { discardVoiceMessage, context, delivery, order, entry, phone } = await open(status({}), changes)
  if (error) delivery.discardVoiceMessage.mockRejectedValue(error)
  expect(await discardVoiceMessage(context, order)).toEqual({ ok: false, message })
  // One file left means that the recording was kept along with its entry.
  expect([entry()?.clientRequestId, phone.files.size]).toEqual(['r1', 1])
})
