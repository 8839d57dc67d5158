/*
 * Plays whole stories of the voice room against a simulated phone: sending again, another window
 * finishing a message, a sound that comes late, a reply before the history, and a server that
 * never tells. Each test runs its page in an effect scope, restores the room first, and then puts
 * outbox entries or faults in place by hand. Fake timers come in only after the restore, which
 * runs on real ones.
 */
import { afterEach, expect, it, vi } from 'vitest'
import { effectScope } from 'vue'
import { openCreationPhone } from '../../../../../tests/support/creation-phone'
import { openVoicePhone, recordTone } from '../../../../../tests/support/voice-phone'
import { putVoiceArchive } from '../../chat/voice/archive/voice-archives'
import { startVoiceOutboxWorker, stopVoiceOutboxWorker } from '../../chat/voice/archive/voice-outbox-worker'
import { createVoiceMessageApi } from '../../chat/voice/delivery/voice-message-api'
import {
  putVoiceOutboxEntry,
  updateVoiceOutboxRecord,
  voiceOutboxStore,
} from '../../chat/voice/outbox/voice-outbox-records'
import { createConversationRoom } from '../conversation/conversation-room'
import { createOneAtATime } from '../story/one-at-a-time'
import { createTextTurns } from '../turns/text-turns'
import { createVisit } from '../visit/visit'
import { createSpokenTurns } from './spoken-turns'
import { createVoiceRoom } from './voice-room'

// Runs after failed tests too, so neither a fake clock nor a mocked `Date.now` reaches the next
// one.
afterEach(() => {
  vi.useRealTimers()
  vi.restoreAllMocks()
})

/**
 * The part of an outbox entry that the tests share. Each adds its own chat, stage and times.
 */
const told = {
  clientRequestId: 'r1',
  voiceMessageId: 'v1',
  filePath: '/own/v1.wav',
  filename: 'v1.wav',
  mimeType: 'audio/wav',
  durationMs: 1200,
  deliveryMode: 'stream-first',
  attempts: 1,
} as const

/**
 * The order matters: the room takes its row source from `spoken`, and the voice room needs both.
 * The visit is shown before the restore.
 */
async function openTalk() {
  const visit = createVisit()
  const spoken = createSpokenTurns()
  const room = createConversationRoom(visit, { rowSources: [spoken.addRows] })
  const voice = createVoiceRoom(visit, room, { spoken, turns: createTextTurns(visit, room) })
  visit.activity.show()
  await room.restore()
  return { visit, spoken, room, voice }
}

it('holds nobody up any more with what belongs to earlier words, once a told story is sent again', async () => {
  const phone = await openCreationPhone()
  // Collects the watchers and cleanups made inside `run`, so that `page.stop()` ends them
  // together.
  const page = effectScope()
  await page.run(async () => {
    const visit = createVisit()
    const room = createConversationRoom(visit)
    const { conversation } = room
    const work = createOneAtATime()
    const turns = createTextTurns(visit, room)
    const voice = createVoiceRoom(visit, room, { spoken: createSpokenTurns(), turns, onTurn: work.releaseStale })
    visit.activity.show()
    await room.restore()
    const chatId = conversation.currentChatId.value ?? ''
    putVoiceOutboxEntry(conversation.principalUserId.value, {
      ...told,
      chatId,
      stage: 'failed',
      failureCode: 'network_error',
      recordedAt: Date.now(),
      updatedAt: Date.now(),
    })
    // The work counts as current only as long as this token does. It can come free here only if
    // the retry makes the token stale and `onTurn` then lets the work go.
    const token = conversation.beginInputIntent()
    work.begin(() => conversation.isInputIntentCurrent(token))
    // Not awaited, because the work should come free without waiting for the end of the sending.
    void voice.sending.retryVoice('v1')
    await vi.waitFor(() => expect(work.isBusy.value).toBe(false))
  })
  page.stop()
  phone.close()
})

it('shows no message as under way any more that another window has brought to its end', async () => {
  const phone = await openCreationPhone()
  const page = effectScope()
  await page.run(async () => {
    const visit = createVisit()
    const room = createConversationRoom(visit)
    const spoken = createSpokenTurns()
    const voice = createVoiceRoom(visit, room, { spoken, turns: createTextTurns(visit, room) })
    visit.activity.show()
    await room.restore()
    const owner = room.conversation.principalUserId.value
    const chatId = room.conversation.currentChatId.value ?? ''
    // Only timeouts are faked, so `Date.now` goes on telling the real time for the entry below.
    vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
    // The other window is about to send it.
    const now = Date.now()
    const sending = { stage: 'delivering', dispatchAttempted: false, recordedAt: now, updatedAt: now } as const
    putVoiceOutboxEntry(owner, { ...told, ...sending, chatId })
    voice.showWaiting()
    expect(spoken.turns.value).toHaveLength(1)
    // Goes straight to the store without a word to the voice room, as another window would. The
    // page has to find out by its own timed look.
    voiceOutboxStore.remove(owner, 'r1')
    await vi.advanceTimersByTimeAsync(2000)
    await vi.waitFor(() => expect(spoken.turns.value).toEqual([]))
  })
  page.stop()
  phone.close()
})

// The second value is how many looks at the message the server refuses before it answers: none, or
// the first one.
it.each([
  ['at once', 0],
  ['only after a while', 1],
])('shows the answer to a message whose sound came too late, when the server tells of it %s', async (_when, times) => {
  const phone = await openVoicePhone()
  const page = effectScope()
  await page.run(async () => {
    const { room, voice } = await openTalk()
    const ownerId = room.conversation.principalUserId.value
    const chatId = room.conversation.currentChatId.value ?? ''
    const { clientRequestId, voiceMessageId, filePath, filename, mimeType, durationMs } = told
    const message = { chatId, clientRequestId, voiceMessageId, streamSessionId: 's1', durationMs }
    // Makes the message known to the server before its sound exists. Whether this call fails
    // doesn't matter.
    await createVoiceMessageApi()
      .sendStreamVoiceMessage(message)
      .catch(() => undefined)
    // Worked out before the mock is set, which then returns this fixed moment: from here on
    // `Date.now` stands still, one minute ahead.
    const now = Date.now() + 60_000
    vi.spyOn(Date, 'now').mockImplementation(() => now)
    const hasFailed = { stage: 'failed', failureCode: 'creation_voice_input_timeout' } as const
    putVoiceOutboxEntry(ownerId, { ...told, ...hasFailed, chatId, recordedAt: now, updatedAt: now })
    await voice.recover()
    // Searched anew at each call, as the row can move when the list changes.
    const findRow = () => room.rows.value.findIndex((row) => row.voice?.voiceMessageId === voiceMessageId)
    expect(room.rows.value[findRow()]?.voice).toMatchObject({ state: 'failed', canRetry: true, canDiscard: true })

    vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
    const look = { path: `/api/v1/creation/chats/*/voice-messages/${voiceMessageId}`, method: 'GET' }
    // Refuses only the reading of this message's state, in whatever chat, so the upload of the
    // sound isn't touched.
    if (times > 0) await phone.call('POST', '/dev/faults', { ...look, does: 'refuse', status: 503, times })
    // The file appears only now, after the message has been shown as failed, which is what makes
    // its sound late.
    phone.files.set(filePath, recordTone(5))
    const recording = { ownerId, voiceMessageId, chatId, filePath, filename, mimeType }
    putVoiceArchive({ ...recording, state: 'pending', attempts: 0, retryAt: 0 })
    startVoiceOutboxWorker()
    // The timeouts are faked, so time has to be pushed on by hand with each try. If the first look
    // is refused, the next comes only after `LISTENING_MS`, 5000 on that clock.
    await vi.waitFor(async () => {
      await vi.advanceTimersByTimeAsync(1000)
      const [said, answer] = room.rows.value.slice(findRow())
      expect([said?.voice?.state, answer?.role]).toEqual(['ready', 'assistant'])
    })
  })
  // The worker is stopped by its own call, apart from the scope of the page.
  stopVoiceOutboxWorker()
  page.stop()
})

it('lets people go on talking once a reply stands there, though the history is read later', async () => {
  const phone = await openVoicePhone()
  const page = effectScope()
  await page.run(async () => {
    const { visit, spoken, room, voice } = await openTalk()
    const { principalUserId, currentChatId, beginInputIntent } = room.conversation
    const names = { ownerId: principalUserId.value, chatId: currentChatId.value ?? '', token: beginInputIntent() }
    // `captureVisit` gives a function that tells whether the visit is still the same, which is
    // just what `isHere` asks for.
    const origin = { ...names, isHere: visit.captureVisit() }
    phone.files.set(told.filePath, recordTone(2))
    await voice.sending.sendTake({ filePath: told.filePath, durationMs: 2000, recordedAt: Date.now() }, origin)
    // The take has been sent, but no reply can be read yet, so people are still held up.
    expect(voice.isHolding()).toBe(true)
    const [turn] = spoken.turns.value
    const { clientRequestId = '' } = turn ?? {}
    // Sets the entry by hand to a message that has arrived and whose reply hasn't been presented,
    // without any read of the history.
    const hasArrived = { stage: 'awaiting-history', replyPresentation: 'pending' } as const
    updateVoiceOutboxRecord(names.ownerId, clientRequestId, hasArrived)
    const reply = { id: 'reply', role: 'assistant', content: '那把伞是什么颜色？', timestamp: Date.now() } as const
    // `place` keeps the rest of the turn and adds the reply. `showWaiting` must then let go on the
    // strength of that reply alone.
    if (turn) spoken.place({ ...turn, reply })
    voice.showWaiting()
    expect(voice.isHolding()).toBe(false)
  })
  page.stop()
})

it('asks less and less often what became of a message that the server never tells of', async () => {
  const phone = await openVoicePhone()
  const page = effectScope()
  await page.run(async () => {
    const { room, voice } = await openTalk()
    // Here `Date` is faked as well, so the times of the entry and the pauses move together when
    // the clock is pushed on.
    vi.useFakeTimers()
    const now = Date.now()
    const sending = { stage: 'delivering', recordedAt: now, updatedAt: now } as const
    const chatId = room.conversation.currentChatId.value ?? ''
    putVoiceOutboxEntry(room.conversation.principalUserId.value, { ...told, ...sending, chatId })
    // Without `times` the refusals have no set number. The call itself goes to a path outside
    // `/api/`, which the pattern doesn't match.
    await phone.call('POST', '/dev/faults', { does: 'refuse', status: 503, path: '/api/*' })
    await voice.recover()
    // The first ten minutes let the pauses grow; only the second ten are counted.
    await vi.advanceTimersByTimeAsync(10 * 60_000)
    const before = phone.sent.length
    await vi.advanceTimersByTimeAsync(10 * 60_000)
    // What became of its sending is looked for every ten seconds.
    expect((phone.sent.length - before) / 10).toBeLessThan(6 + 3)
  })
  page.stop()
})
