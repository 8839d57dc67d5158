/*
 * Drives the recovery of pending voice messages on a page with a single outbox entry, and checks
 * what the page shows, what the outbox keeps and which timers are left. open writes the entry,
 * changes to fake timers and creates the recovery with a recover function that leaves the message
 * undecided. The tests then move the clock or await resume, and replace just the options they are
 * about.
 */
import { afterEach, expect, it, vi } from 'vitest'
import { openVoicePhone } from '../../../../../../tests/support/voice-phone'
import type { VoiceOutboxEntry } from '../outbox/voice-outbox-entry'
import { CHAT, openVoicePage } from '../../../../../../tests/support/voice-page'
import type { PendingVoiceRecoveryOptions, VoiceSendResult } from './voice-send-types'

afterEach(() => void vi.useRealTimers())

const ids = { chatId: CHAT, clientRequestId: 'r1', voiceMessageId: 'v1' }
const stillSending: VoiceSendResult = {
  ok: false,
  pending: true,
  clientRequestId: 'r1',
  voiceMessageId: 'v1',
  reason: 'voice-message-failed',
  message: '',
}
/**
 * Besides the stage, both the event id and the reply presentation are needed before the recovery
 * notes an entry as presented.
 */
const arrived = { stage: 'awaiting-history', userMessageEventId: 'e1', replyPresentation: 'pending' } as const

/** A page with one entry in its outbox, and a clock that the test moves. */
async function open(changes: Partial<VoiceOutboxEntry>, more: Partial<PendingVoiceRecoveryOptions> = {}) {
  const phone = await openVoicePhone()
  const chat = await openVoicePage(phone)
  chat.putVoiceOutboxEntry(chat.userId, {
    ...ids,
    filePath: 'a.wav',
    filename: 'a.wav',
    mimeType: 'audio/wav',
    durationMs: 5000,
    attempts: 1,
    recordedAt: 1,
    updatedAt: 1,
    dispatchAttempted: true,
    stage: 'delivering',
    ...changes,
  })
  // Comes after phone and page are open, so that nothing they wait for is held up, and before the
  // recovery exists, whose clock and timers are to be the fake ones.
  vi.useFakeTimers()
  const recover = vi.fn(async () => stillSending)
  const options: PendingVoiceRecoveryOptions = {
    ...chat.options,
    recover,
    // Null means that the history can't tell what it shows, and then settle removes nothing.
    historyVoiceEventIds: () => null,
    onRecovered: undefined,
    ...more,
  }
  const recovery = chat.createPendingVoiceRecovery(options)
  // The next look is set only after the last one has been awaited, so promises have to get their
  // turn between the timers.
  const seconds = (count: number) => vi.advanceTimersByTimeAsync(count * 1000)
  return { ...chat, phone, recover, recovery, seconds, turn: () => chat.page.turns[0] }
}

it('looks every two seconds at first, every ten after five minutes, and rests when all is decided', async () => {
  const { recovery, recover, seconds, updateVoiceOutboxRecord, userId, turn } = await open({})
  recovery.watch()
  // Finds a look already planned and adds none. A second chain would double the ten calls expected
  // below.
  recovery.watch()
  const shown = turn()
  await seconds(20)
  expect(recover).toHaveBeenCalledTimes(10)
  // Looks without news have to leave the very same object in place, not just an equal one.
  expect(turn()).toBe(shown)
  // Now 320 seconds have passed since the first watch, more than the window of 300, so the next 60
  // seconds hold 60 / 10 = 6 looks.
  await seconds(300)
  recover.mockClear()
  await seconds(60)
  expect(recover).toHaveBeenCalledTimes(6)
  updateVoiceOutboxRecord(userId, 'r1', { stage: 'failed', deliveryProgress: undefined })
  // Longer than the longest pause of ten seconds, so the planned look still runs, finds nothing
  // open and plans no other.
  await seconds(20)
  expect(vi.getTimerCount()).toBe(0)
})

it('looks again after a look that somebody asked for, until another window has brought the message to its end', async () => {
  const { recovery, seconds, turn, updateVoiceOutboxRecord, pruneDeliveredVoiceEntries, userId } = await open({})
  await recovery.resume({ clientRequestId: 'r1' })
  expect(turn()).toMatchObject({ stage: 'delivering' })
  // Both changes go straight to the outbox, past the recovery, which has to find them out at its
  // next look.
  updateVoiceOutboxRecord(userId, 'r1', { stage: 'awaiting-history', userMessageEventId: 'e1' })
  pruneDeliveredVoiceEntries(userId, ['e1'])
  await seconds(2)
  expect(turn()).toBeUndefined()
  expect(vi.getTimerCount()).toBe(0)
})

it('begins with what may have arrived although it was called failed', async () => {
  // A media id, an uncertain code and no confirmation together let arm turn a failure back into a
  // delivery.
  const failed = { stage: 'failed', failureCode: 'network_error', mediaId: 'm1', failureReason: '…' } as const
  const { recovery, phone, userId, turn } = await open(failed)
  const olderKey = `lumo.createChat.pendingVoice.v1:${userId}`
  phone.stored.storage.setItem(olderKey, '{}')
  expect(recovery.arm()).toMatchObject({ clientRequestId: 'r1', stage: 'delivering' })
  expect(phone.stored.storage.getItem(olderKey)).toBeNull()
  expect(turn()).toMatchObject({ stage: 'delivering', bubble: { state: 'sending' } })
})

it('offers to look again after a look that took too long', async () => {
  const { recovery, seconds, turn, entry } = await open(
    { deliveryProgress: 'processing' },
    { recover: () => new Promise(() => undefined) },
  )
  // The rejection is caught at once, because it comes while the clock is being moved and nobody
  // awaits it yet.
  const looked = recovery.resume({ clientRequestId: 'r1' }).catch((error: Error) => error.message)
  void recovery.resume({ clientRequestId: 'r1' }).catch(() => undefined)
  expect(turn()).toMatchObject({ bubble: { recoveryBusy: true } })
  await seconds(60)
  expect(await looked).toBe('voice_recovery_timeout')
  expect(turn()).toMatchObject({ readState: 'failed', bubble: { recoveryPending: true, recoveryBusy: false } })
  expect(entry()?.deliveryProgress).toBe('unknown')
})

it('keeps a message until the history shows it with its reply', async () => {
  // Null is a history that wasn't read, an empty list is one without the message, and 'e1' is the
  // message itself. Only the last lets the entry go.
  let shown: string[] | null = null
  const { recovery, turn, entry } = await open(arrived, {
    historyVoiceEventIds: () => shown,
    onRecovered: async () => ({ historyReadSucceeded: shown !== null }),
  })
  await recovery.resume()
  expect(turn()).toMatchObject({ readState: 'failed', bubble: { state: 'ready', replyReadFailed: true } })
  shown = []
  await recovery.resume()
  expect(entry()).toBeDefined()
  shown = ['e1']
  await recovery.resume()
  expect([entry(), turn()]).toEqual([undefined, undefined])
})

it('keeps a message that the history shows while something that follows from it is open', async () => {
  let preserveClientRequestIds = ['r1']
  const { recovery, entry, turn } = await open(arrived, {
    historyVoiceEventIds: () => ['e1'],
    onRecovered: async (_result, { acknowledgePresented }) => {
      // The entry belongs to 'e1', so another event must not count as its presentation.
      expect(acknowledgePresented('e2')).toBe(false)
      acknowledgePresented('e1')
      return { preserveClientRequestIds }
    },
  })
  await recovery.resume({ background: true })
  expect(entry()).toMatchObject({ deliveryProgress: 'unknown' })
  expect(turn()?.readState).toBe('idle')
  // The history stays the same; the empty list alone now lets the entry be removed.
  preserveClientRequestIds = []
  await recovery.resume({ background: true })
  expect(entry()).toBeUndefined()
})

it('changes nothing after it was interrupted', async () => {
  // Replaced by the promise's own resolver once recover is called, so that the test can answer
  // after the interruption.
  let answer = (_result: VoiceSendResult): void => undefined
  const toasts: string[] = []
  const { recovery, seconds, entry } = await open(
    {},
    {
      recover: () => new Promise((resolve) => (answer = resolve)),
      notify: (message) => void toasts.push(message),
    },
  )
  recovery.watch()
  await seconds(2)
  recovery.interrupt()
  // Taken after the interruption, so that the comparison shows just what the late answer and the
  // following 30 seconds do.
  const before = entry()
  answer({ ...stillSending, pending: false, message: '没能送达' } as VoiceSendResult)
  await seconds(30)
  expect([entry(), toasts, vi.getTimerCount()]).toEqual([before, [], 0])
})

it('goes on showing what it knows while the outbox can not be read', async () => {
  let isBroken = false
  const { recovery, turn, readVoiceOutbox } = await open(
    {},
    {
      readOutbox: (owner) => {
        if (isBroken) throw new Error('voice_outbox_unavailable')
        return readVoiceOutbox(owner)
      },
    },
  )
  // Has to succeed once before reading breaks, or there would be nothing known to go on showing.
  recovery.sync()
  isBroken = true
  expect(recovery.arm()).toBeUndefined()
  expect(turn()).toMatchObject({ clientRequestId: 'r1', readState: 'failed' })
})
