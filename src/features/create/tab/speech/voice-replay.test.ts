/*
 * Checks the replay controller against a posed phone. Tests tap messages with `toggle`, let the
 * phone `say` progress, an end or an error, and compare the view with what was played, downloaded
 * and kept. An entry in `phone.played` gives the file and the second it started at, such as `fresh
 * 4`.
 */
import { effectScope, nextTick, type EffectScope } from 'vue'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { poseSpeakingPhone } from '../../../../../tests/support/speaking-phone'
import { takeVoice } from '@/platform/one-voice'
import { createVoiceReplayController } from './voice-replay'

const url = (name: string): string => `https://media.test/${name}`
const told = { voiceMessageId: 'v1', audioUrl: url('a'), durationMs: 10_000 }
const later = { voiceMessageId: 'v2', audioUrl: url('b'), durationMs: 10_000 }
/**
 * Advancing by zero still lets waiting promises and due timers run, so no fake time passes between
 * a tap and its result.
 */
const settle = () => vi.advanceTimersByTimeAsync(0)

let phone: ReturnType<typeof poseSpeakingPhone>
let scope: EffectScope
let isRecording: boolean

beforeEach(() => {
  vi.useFakeTimers()
  phone = poseSpeakingPhone()
  scope = effectScope()
  isRecording = false
})
afterEach(() => {
  // Stops the effects that a test's controller has set up, so they can't react during the next
  // test.
  scope.stop()
  vi.useRealTimers()
})

/**
 * A test passes its own `refreshUrl` when it matters which address comes, or when it comes.
 */
function open(refreshUrl = vi.fn(async () => url('fresh'))) {
  const interruptOthers = vi.fn()
  const replay = scope.run(() =>
    createVoiceReplayController({ isRecording: () => isRecording, interruptOthers, refreshUrl }),
  )
  // `scope.run` gives undefined once its scope has been stopped.
  if (!replay) throw new Error('The scope is closed')
  return { ...replay, refreshUrl, interruptOthers }
}

it('pauses, and goes on where it was, without another download', async () => {
  const { view, toggle } = open()
  toggle(told)
  await settle()
  // 2500 of 10,000 ms makes the progress 0.25 that is expected below.
  phone.say('progress', 2500)
  toggle(told)
  expect(view.value).toMatchObject({ state: 'paused', progress: 0.25, positionSeconds: 2.5 })
  toggle(told)
  expect([view.value.state, phone.downloads]).toEqual(['playing', 1])
  phone.say('ended')
  expect([view.value.state, view.value.progress, phone.kept.size]).toEqual(['ended', 1, 0])
  // After the end a tap begins anew at second 0. The resume above went on with the kept file and
  // isn't a start, so `played` holds two entries, not three.
  toggle(told)
  await settle()
  expect(phone.played).toEqual(['a 0', 'a 0'])
})

it('goes on at the same second with a fresh address, once', async () => {
  const { view, toggle, refreshUrl } = open()
  toggle(told)
  await settle()
  phone.say('progress', 4000)
  phone.say('error')
  await settle()
  expect([phone.played, view.value.state]).toEqual([['a 0', 'fresh 4'], 'playing'])
  // The first error has used up the refresh, so this one ends in `failed` and the address is still
  // asked for once only.
  phone.say('error')
  await settle()
  expect([refreshUrl.mock.calls.length, phone.kept.size]).toEqual([1, 0])
  expect(view.value).toMatchObject({ state: 'failed', errorCode: 'playback_failed' })
})

it('goes on after a call, also when the address has expired meanwhile', async () => {
  const { view, toggle } = open()
  toggle(told)
  await settle()
  phone.say('progress', 2800)
  phone.say('interrupted', 3000)
  expect(view.value.state).toBe('paused')
  // After the call no file is kept, so the tap loads the old address again. The 403 makes the
  // controller fetch a fresh one, which goes on at second 3, where the call broke in.
  phone.statuses = [403]
  toggle(told)
  await settle()
  expect([phone.played, view.value.state]).toEqual([['a 0', 'fresh 3'], 'playing'])
})

it('plays the message that was tapped last, however late an address comes', async () => {
  let answer = (_url: string): void => undefined
  const { view, toggle } = open(vi.fn(() => new Promise<string>((resolve) => (answer = resolve))))
  toggle({ ...told, audioUrl: '' })
  expect(view.value).toMatchObject({ voiceMessageId: 'v1', state: 'loading' })
  toggle(later)
  // By now `later` is current, so the address for `v1` is dropped and `b 0` stays the only start.
  answer(url('late'))
  await settle()
  expect([phone.played, view.value.voiceMessageId]).toEqual([['b 0'], 'v2'])
})

it.each<[what: string, statuses: number[], address: string, errorCode: string, asked: number]>([
  ['there is no address', [], '', 'download_expired', 1],
  ['the server has lost it', [404, 404], url('fresh'), 'download_invalid', 1],
])('says that it has failed when %s', async (_what, statuses, address, errorCode, asked) => {
  const { view, toggle, refreshUrl } = open(vi.fn(async () => address))
  phone.statuses = statuses
  // An empty status list marks the case that starts without an address. In the other, the first
  // 404 meets the given address and the second the fresh one, after which no refresh is left.
  toggle({ ...told, audioUrl: statuses.length > 0 ? told.audioUrl : null })
  await settle()
  expect([view.value.state, view.value.errorCode, refreshUrl.mock.calls.length]).toEqual(['failed', errorCode, asked])
})

it('gives up when the player never begins', async () => {
  const { view, toggle } = open()
  phone.plays = false
  toggle(told)
  // A timeout isn't among the errors that a fresh address may help, so it fails without asking for
  // one.
  await vi.advanceTimersByTimeAsync(10_000)
  expect(view.value).toMatchObject({ state: 'failed', errorCode: 'playback_timeout' })
  expect(phone.kept.size).toBe(0)
})

it('isn’t played into a recording', async () => {
  const { view, toggle } = open()
  isRecording = true
  toggle(told)
  await settle()
  // The tap is turned away before the view or the phone is touched.
  expect([view.value.state, phone.played]).toEqual(['idle', []])
})

it('is silenced by whoever speaks next', async () => {
  const { view, toggle } = open()
  toggle(told)
  await settle()
  await nextTick()
  takeVoice(() => undefined)()
  // Silenced means `idle`, not `paused`: the position is forgotten and the next tap starts over.
  expect([view.value.state, phone.kept.size]).toEqual(['idle', 0])
})
