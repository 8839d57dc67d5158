/*
 * Plays whole evenings through the live controller, with a fake clock, a posed screen and a local
 * back end in place of the server. Each test opens a room, enters it, lets time pass and compares
 * what the room shows with the evening's own truth. Time moves only through `pass`, apart from one
 * test that turns the clock by hand, so an expectation without a `pass` before it sees what the
 * controller did at once. Several tests break something on the way, such as the connection, the
 * film or the clock.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { createPosedScreen } from '../../../../tests/support/posed-screen'
import { openEvening } from '../../../../tests/support/premiere-evening'
import { START_MS } from '../../../../tests/support/sample-evening'
import { emitAppVisibility } from '@/platform/app-visibility'
import { createPremiereLiveHttpAdapter } from './live-adapter'
import { createPremiereLiveController } from './live-controller'
import type { PremiereLiveControllerOptions } from './live-controller-types'

const closers: (() => void)[] = []
beforeEach(() => void vi.useFakeTimers({ now: START_MS }))
afterEach(() => {
  // `splice(0)` empties the list as it reads it, so no room is closed twice. It runs before the
  // real timers return, because the intervals to be cleared belong to the fake clock.
  closers.splice(0).forEach((close) => close())
  vi.useRealTimers()
})

type Begin = Parameters<typeof openEvening>[0]

/** A phone before an evening of the local back end. `server.isDown` loses all that is asked. */
async function openRoom(begin: Begin, options: Partial<PremiereLiveControllerOptions> = {}) {
  const evening = await openEvening(begin)
  const server = { isDown: false, asked: [] as string[] }
  const client = {
    async request(path: string) {
      // Keeps only what follows the premiere's id, for instance
      // "program-items/item-1/playback-descriptor". It is noted before the failure below, so
      // requests that are lost count as asked too.
      server.asked.push(path.replace(/^.*premieres\/[^/]*\//, ''))
      if (server.isDown) throw new Error('offline')
      const data = path.includes('.m3u8') ? null : await evening.fetchData(path)
      return { data, status: 200, requestId: '', headers: { get: () => null } }
    },
  }
  const session = { getAccessToken: () => 'token' }
  const adapter = createPremiereLiveHttpAdapter({ client, session })
  const base = { requestedRole: 'viewer', surfaceIdPrefix: 'room', getAdapter: () => adapter } as const
  const room = createPremiereLiveController({ ...base, ...options })
  const screen = createPosedScreen({ startMs: 300, seekMs: 300 }, evening.loadableSecond)
  // The screen carries out the room's surface and command four times a second of fake time;
  // without this no film would start or move on.
  const timer = setInterval(() => screen.step(room.surface.value, room.surfaceCommand.value), 250)
  closers.push(() => {
    clearInterval(timer)
    room.dispose()
  })
  const enter = () => room.bootstrap({ premiereId: evening.premiereId })
  return { evening, server, room, screen, enter, adapter }
}
/**
 * The async form also lets promises settle between timers, which the room's requests need in order
 * to be answered.
 */
const pass = (seconds: number) => vi.advanceTimersByTimeAsync(seconds * 1000)

it('goes on with a new address when a film has failed, but not more often than every five seconds', async () => {
  const { room, screen, enter, evening } = await openRoom({ kind: 'items', inSeconds: 0 })
  await enter()
  await pass(8)
  const addresses = new Set([room.surface.value?.sourceUrl])
  screen.fail()
  await pass(1)
  // The second film fails one second after the first. Two seconds later it is still "failed", as
  // only three of the five seconds are over; after 2.5 more, at 5.5, the third address is there.
  screen.fail()
  addresses.add(room.surface.value?.sourceUrl)
  await pass(2)
  expect(room.playerSnapshot.value.state).toBe('failed')
  await pass(2.5)
  addresses.add(room.surface.value?.sourceUrl)
  // A set drops equal values, so three entries mean that each film had an address of its own.
  expect(addresses.size).toBe(3)
  expect(Math.abs((screen.second() ?? 0) - (evening.truth().second ?? 0))).toBeLessThan(1.5)
})

it('waits for the tap that the phone wants, and then begins where all others are', async () => {
  const { room, screen, enter, evening } = await openRoom({ kind: 'stitched', inSeconds: 0 })
  screen.savePower()
  await enter()
  await pass(8)
  // Remembered before the long wait: while the tap is missing, the room must not keep giving the
  // screen new films or orders.
  const [surface, command] = [room.surface.value, room.surfaceCommand.value]
  await pass(15)
  expect(room.playerSnapshot.value).toMatchObject({ state: 'paused', isTapAwaited: true })
  expect([room.surface.value, room.surfaceCommand.value]).toEqual([surface, command])
  room.takeTap()
  await pass(1)
  expect(room.playerSnapshot.value).toMatchObject({ state: 'playing', isTapAwaited: false })
  // The film stood still for over 20 seconds, so being this near to the common second means that
  // it jumped ahead and didn't go on from where it stopped.
  expect(Math.abs((screen.second() ?? 0) - (evening.truth().second ?? 0))).toBeLessThan(1.5)
})

it('has the address of the next film before it begins', async () => {
  const { server, enter, room } = await openRoom({ kind: 'items', inSeconds: 20 })
  await enter()
  await pass(1)
  expect(server.asked).toContain('program-items/item-1/playback-descriptor')
  await pass(28)
  // The first film is still the current one, which shows that the second was asked for ahead of
  // its time.
  expect(room.state.value.currentItem?.programItemId).toBe('item-1')
  expect(server.asked).toContain('program-items/item-2/playback-descriptor')
})

it('shows that it is trying again, and no longer why it failed before', async () => {
  const { server, enter, room } = await openRoom({ kind: 'items', inSeconds: 0 })
  server.isDown = true
  await enter()
  expect(room.state.value.message).toBe('首映礼服务暂不可用，未建立连接')
  server.isDown = false
  // Not awaited, so that the next line sees the state between the call and the server's answer:
  // the old message is gone, but nothing is connected yet.
  const entering = room.bootstrap()
  expect(room.state.value).toMatchObject({ connected: false, message: null })
  await entering
  expect(room.state.value.connected).toBe(true)
})

it('is silent under a speech, and shows the common second after it', async () => {
  let hasSpeech = false
  const { room, enter, screen, evening } = await openRoom(
    { kind: 'stitched', inSeconds: 0 },
    { canPlayMedia: () => !hasSpeech },
  )
  await enter()
  await pass(10)
  hasSpeech = true
  // The room can't notice that `hasSpeech` has changed; it has to be told after each change.
  room.syncPresentationPlayback()
  await pass(0.1)
  expect(room.surface.value).toBeNull()
  await pass(10)
  hasSpeech = false
  room.syncPresentationPlayback()
  await pass(2)
  // The evening went on during the ten seconds of speech, so a film that resumed at its old place
  // would be far outside the 1.5 seconds.
  expect(Math.abs((screen.second() ?? 0) - (evening.truth().second ?? 0))).toBeLessThan(1.5)
})

it('shows at once what another page has read, and keeps it until the server is heard', async () => {
  const before = await openRoom({ kind: 'stage', inSeconds: 60 })
  await before.enter()
  const known = before.room.state.value
  // Without an adapter this room can't ask a server, so whatever it shows must come from the
  // primed state.
  const { room } = await openRoom({ kind: 'stage' }, { getAdapter: () => null })
  // A state read for another role is refused, and so is one whose refresh epoch is 0; a refusal is
  // told by false.
  expect(room.primeAuthoritativeState({ ...known, requestedRole: 'creator' })).toBe(false)
  expect(room.primeAuthoritativeState({ ...known, authoritativeRefreshEpoch: 0 })).toBe(false)
  expect(room.primeAuthoritativeState(known)).toBe(true)
  await room.bootstrap({ premiereId: known.premiereId })
  expect([room.scene.value, room.connected.value]).toEqual(['theater', true])
  // After signing out, nothing of it is shown any more.
  room.suspend()
  await room.bootstrap()
  expect([room.connected.value, room.state.value.message]).toEqual([false, '等待认证身份与服务端首映礼确认'])
})

it('ends no scene for who sets their clock right meanwhile, before the server was heard', async () => {
  const { room, enter, evening } = await openRoom({ kind: 'stage', inSeconds: 0 })
  await enter()
  // Waits until the evening has a film second, since the scene checked below exists only once the
  // film runs.
  while (evening.truth().second === null) await pass(1)
  await pass(3)
  expect(room.scene.value).toBe('live-viewer')
  room.suspend()
  emitAppVisibility('hidden')
  // Moves the date on by an hour without running the timers in between, as a changed clock does
  // and a real hour would not.
  vi.setSystemTime(Date.now() + 3_600_000)
  emitAppVisibility('visible')
  const entering = room.bootstrap()
  // Checked before the answer arrives: the scene must not be reckoned from the changed clock in
  // the meantime.
  expect(room.scene.value).toBe('live-viewer')
  await entering
  await pass(1)
  expect(room.scene.value).toBe('live-viewer')
})

it('keeps film and comments of who looks away for a moment, and nothing of who signs out', async () => {
  const { room, enter, evening, server } = await openRoom({ kind: 'stitched', inSeconds: 0 })
  await enter()
  await evening.change({ eventsPerSecond: 4 })
  // Ten seconds at four events each make about 40, fewer than the 50 comments that are kept, so
  // the first one isn't pushed out before it is compared below.
  await pass(10)
  const [first] = room.commentStream.value
  expect(first).toBeDefined()
  room.suspend()
  const asked = server.asked.length
  await pass(10)
  // The same number of requests after ten seconds shows that a suspended room asks for nothing.
  expect([server.asked.length, room.surface.value]).toEqual([asked, null])
  // With the server away, the comment and the scene can only be those that the room has kept. The
  // film stays away until the server is heard.
  server.isDown = true
  void room.bootstrap()
  await pass(1)
  expect([room.commentStream.value[0]?.id, room.scene.value, room.surface.value]).toEqual([
    first?.id,
    'live-viewer',
    null,
  ])
  server.isDown = false
  // Nobody calls `bootstrap` again here: the room finds its way back by itself.
  await pass(5)
  expect(room.playerSnapshot.value.firstFrameObserved).toBe(true)
  room.resetAccount()
  // No time passes after `resetAccount`, so everything must be gone when the call returns, the
  // comments too, which `suspend` had left in place.
  expect([room.commentStream.value, room.connected.value, room.scene.value]).toEqual([[], false, 'unavailable'])
})
