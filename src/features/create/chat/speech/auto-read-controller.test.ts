/*
 * Takes readings from request to end through the controller and the player it is given, on a posed
 * phone and a faked clock. `open` builds the controller with ports that write down what they are
 * told. A test then delivers sound as a stream or an announcement, lets the phone report what
 * becomes of it, and compares the phase, the sounds played and the messages. `pass` has to stand
 * between such steps, because the controller goes on in promise callbacks.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { poseSpeakingPhone } from '../../../../../tests/support/speaking-phone'
import { createAutoReadController, READ_ALOUD_FAILED_MESSAGE, type AutoReadPorts } from './auto-read-controller'
import type { ReadAloudCallbacks } from './read-aloud-events'
import { createReadAloudPlayer } from './read-aloud-player'

const REPLY = { kind: 'message', seq: 4 } as const
const OTHER = { kind: 'message', seq: 6 } as const
/**
 * Even 0 ms lets waiting promise callbacks run; 1000 ms also brings the timer of a second try due.
 */
const pass = (ms = 0) => vi.advanceTimersByTimeAsync(ms)

let phone: ReturnType<typeof poseSpeakingPhone>

beforeEach(() => {
  vi.useFakeTimers()
  phone = poseSpeakingPhone()
})
afterEach(() => void vi.useRealTimers())

function open(ports: Partial<AutoReadPorts> = {}) {
  // One entry for each reading that asks for a stream. The signal is kept to show which readings
  // were aborted.
  const streams: (ReadAloudCallbacks & { signal: AbortSignal })[] = []
  const told: string[] = []
  const controller = createAutoReadController({
    playback: createReadAloudPlayer(),
    readPreference: () => true,
    // Preference writes, errors and ends share one list, so expecting it to be empty rules out all
    // three.
    writePreference: (isWanted) => told.push(`keeps ${isWanted}`),
    isPageActive: () => true,
    notifyError: (message) => told.push(message),
    onPlaybackEnded: () => told.push('ended'),
    streamAudio: (_target, _requestId, callbacks, signal) => streams.push({ ...callbacks, signal }),
    refreshAudioUrl: async (mediaId) => `https://media.test/${mediaId}?fresh`,
    ...ports,
  })
  controller.setCapability('ready')
  // Speaks through the newest stream and does nothing before there is one. Each call numbers from
  // 0: `send('a', 'b')` gives 0 and 1 of 2, a later `send('c')` gives 0 of 1.
  const send = (...names: string[]): void =>
    names.forEach((mediaId, index) =>
      streams.at(-1)?.onSegment({
        index,
        total: names.length,
        mediaId,
        mimeType: 'audio/wav',
        audioUrl: `https://media.test/${mediaId}`,
      }),
    )
  return { controller, streams, told, send }
}

it('plays the first sentence while the others are made, and then rests', async () => {
  const { controller, streams, told, send } = open()
  controller.readMessage(REPLY)
  expect([controller.phase.value, controller.activeKey.value]).toEqual(['waiting_audio', 'message:4'])
  send('a')
  await pass()
  expect(controller.phase.value).toBe('playing')
  phone.say('ended')
  await pass()
  expect(controller.phase.value).toBe('waiting_audio')
  send('b')
  // Tells that no more sounds follow. Without it the reading would wait again after b, as it did
  // after a, and never report its end.
  streams[0]?.onComplete()
  await pass()
  phone.say('ended')
  await pass()
  expect([controller.phase.value, controller.activeKey.value, told]).toEqual(['idle', null, ['ended']])
  expect([phone.played, phone.kept.size]).toEqual([['a 0', 'b 0'], 0])
})

// The statuses answer successive tries. With [403] the second try succeeds; [503, 503] uses up
// both, and 404 gets no second one. Where a plays, nothing is told, because the phone never says
// that it ended.
it.each<[what: string, statuses: number[], played: string[], told: string[]]>([
  ['an address that has expired', [403], ['a 0'], []],
  ['a server that is busy', [503], ['a 0'], []],
  ['a server that stays busy', [503, 503], [], [READ_ALOUD_FAILED_MESSAGE]],
  ['a sound that is gone', [404], [], [READ_ALOUD_FAILED_MESSAGE]],
])('tries once more where that helps: %s', async (_what, statuses, played, told) => {
  const page = open()
  phone.statuses = statuses
  page.controller.readMessage(REPLY)
  page.send('a')
  await pass(1000)
  expect([phone.played, page.told]).toEqual([played, told])
})

it('is silent at a second tap, and reads another message instead of the first', async () => {
  const { controller, streams, send } = open()
  controller.readMessage(REPLY)
  send('a', 'b')
  await pass()
  controller.readMessage(OTHER)
  // Reading another message aborts the first before the new stream opens, so b is dropped although
  // it had been delivered.
  expect(streams.map(({ signal }) => signal.aborted)).toEqual([true, false])
  phone.statuses = [503]
  send('c')
  await pass()
  // The same key again means stop. It comes while c waits for its second try, and the second that
  // passes below would be enough for that try to play.
  controller.readMessage(OTHER)
  // Neither what the first stream still says nor the second try of the other is heard.
  streams[0]?.onError({ code: 'late', stage: 'request' })
  await pass(1000)
  expect([controller.phase.value, phone.played, phone.kept.size]).toEqual(['idle', ['a 0'], 0])
})

it('reads the reply to a turn by itself, unless something has come between', async () => {
  const { controller, streams, told } = open()
  const request = controller.captureRequest()
  expect(request).toMatchObject({ autoRead: true, deferAudio: true })
  // Raises the generation, so the reply that comes back with the captured one is ignored and no
  // stream opens.
  controller.interrupt()
  controller.expectRef(REPLY, request.generation)
  expect(streams).toHaveLength(0)
  controller.expectTurn(3, controller.captureRequest().generation)
  expect(controller.activeKey.value).toBe('turn:3')

  // Switching off stops this reading because it began by itself. The one below was asked for by
  // hand, so it starts while the preference is off and outlives switching on and off again.
  controller.toggleEnabled()
  expect([controller.phase.value, controller.captureRequest().autoRead, told]).toEqual(['idle', false, ['keeps false']])
  controller.readMessage(REPLY)
  controller.toggleEnabled()
  controller.toggleEnabled()
  expect(controller.activeKey.value).toBe('message:4')
})

it('says nothing when a call comes in', async () => {
  const { controller, told, send } = open()
  controller.readMessage(REPLY)
  send('a', 'b')
  await pass()
  // The controller interrupts itself here instead of failing: b isn't played, and neither an error
  // nor an end is reported.
  phone.say('interrupted')
  await pass()
  expect([controller.phase.value, phone.played, told]).toEqual(['idle', ['a 0'], []])
})

it('has a message spoken anew when its only sound has expired', async () => {
  // Numbers its answers by call: 401 rejects whole1, so hearing whole2 proves that the message was
  // asked for a second time.
  const asked = vi.fn(async () => `https://media.test/whole${asked.mock.calls.length}`)
  const { controller, told } = open({ streamAudio: undefined, resolveAudio: asked })
  phone.statuses = [401]
  controller.readMessage(REPLY)
  await pass()
  phone.say('ended')
  await pass()
  expect([phone.played, told]).toEqual([['whole2 0'], ['ended']])
})

it('plays what the stream of a reply announces, where it fetches no sound itself', async () => {
  // With neither `streamAudio` nor `resolveAudio` the controller has no source of its own, hence
  // `deferAudio` is false and the reading waits for `onReady`.
  const { controller, told } = open({ streamAudio: undefined })
  const { generation, deferAudio } = controller.captureRequest()
  const audioUrl = 'https://media.test/told'
  controller.expectRef(REPLY, generation)
  // Message 6 isn't the awaited message 4, so its sound is left alone. The id is text here and is
  // turned into a number before the keys are compared.
  controller.onReady({ sourceKind: 'message', sourceId: '6', audioUrl }, generation)
  await pass()
  expect([deferAudio, phone.played]).toEqual([false, []])
  controller.onReady({ sourceKind: 'message', sourceId: '4', audioUrl }, generation)
  await pass()
  phone.say('ended')
  await pass()
  expect([phone.played, told]).toEqual([['told 0'], ['ended']])

  // The first reading raised the generation when it began, so `expectRef` would ignore the old
  // one.
  const next = controller.captureRequest().generation
  controller.expectRef(REPLY, next)
  // This code ends the reading quietly; another one would add the failure message to `told`.
  controller.onError({ ref: REPLY, code: 'creation_tts_in_progress' }, next)
  expect([controller.phase.value, told]).toEqual(['idle', ['ended']])
})
