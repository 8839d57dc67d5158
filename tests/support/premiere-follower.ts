/*
 * Follows an evening as a viewer would: the app's live controller, stage controller and scene
 * transitions run against the local back end, while line, screen and sounds are posed. Each `step`
 * hands the room's surface and command to the screen, then compares what is seen with
 * `evening.truth()` and notes differences in `faults`. `disturb` breaks something at random and
 * may move `calmSinceMs` ahead, which gives the page time to recover before the slower checks
 * count. `leave` comes last, since a request after it is a fault.
 */
import { effectScope, shallowRef, watch } from 'vue'
import { createPremiereLiveHttpAdapter } from '@/features/launch/live/live-adapter'
import { createPremiereLiveController } from '@/features/launch/live/live-controller'
import { decodeStageAudio } from '@/features/launch/live/live-decode'
import { createCeremonyStageController } from '@/features/launch/room/ceremony/ceremony-stage'
import { useSceneTransitions } from '@/features/launch/room/transitions/scene-transitions'
import { monotonicNowMs, noteServerTime } from '@/platform/clock'
import type { Chance } from './chance'
import { createPosedScreen } from './posed-screen'
import { createPosedSounds } from './posed-sound'
import type { openEvening } from './premiere-evening'

type Evening = Awaited<ReturnType<typeof openEvening>>

const STUCK_MS = 10_000
/** A phone can't know the server's time any better than its line is quick. */
const CLOCK_ERROR_SECONDS = 0.25
/** It closes during the last 2.1 s of the opening, and then waits 10 s for the film. */
const LONGEST_CLOSED_MS = 12_400
/**
 * Nothing here sends these words, so they must stay in the field until the page is reloaded.
 */
const WORDS = '这一句还没写完'
let followerCount = 0

/** Somebody who follows an evening with the app's own controllers, on a bad line and with a player that takes its time. */
export function openFollower(evening: Evening, chance: Chance) {
  const faults: string[] = []
  const account = `guest-${(followerCount += 1)}`
  let offlineUntilMs = 0
  let slowUntilMs = 0
  let calmSinceMs = 0
  let hasLeft = false
  const delays = { startMs: chance.pick([200, 800, 2500]) ?? 0, seekMs: chance.pick([200, 1000, 3000]) ?? 0 }
  // Keeps the first three faults only, since a page that has gone wrong can report the same thing
  // at each step.
  const fault = (text: string) => {
    const line = `${evening.premiereId} ${Math.round(evening.secondsLeft())} s before its end: ${text}`
    if (faults.length < 3) faults.push(line)
  }

  const pause = (ms: number) => new Promise((resolve) => setTimeout(resolve, ms))
  const client = {
    async request(path: string, init: { body?: string } = {}) {
      if (hasLeft) fault('asked the server after leaving')
      const sentAtMs = monotonicNowMs()
      await pause(monotonicNowMs() < slowUntilMs ? (chance.pick([3000, 8000]) ?? 0) : 60)
      // Checked after the wait, so a request sent just before the line broke is lost too, and one
      // sent shortly before it is back gets through.
      if (monotonicNowMs() < offlineUntilMs) throw new Error('offline')
      const body = init.body ? (JSON.parse(init.body) as object) : undefined
      const data = path.includes('stitched.m3u8') ? null : await evening.fetchData(path, body)
      await pause(60)
      // `sentAtMs` was taken before the first wait, so the clock is told of the whole round trip.
      // `Object` lets null data pass: the time is then NaN instead of an exception.
      noteServerTime(Date.parse(Object(data).serverNow), sentAtMs)
      return { data, status: 200, requestId: '', headers: { get: () => null } }
    },
  }

  // Offline, an address has a length of 0, which makes the posed sound report `failed` when it
  // would start.
  const secondsOf = (url: string): number => (monotonicNowMs() < offlineUntilMs ? 0 : evening.speechSeconds(url))
  const sounds = createPosedSounds(secondsOf)

  function openPage() {
    const adapter = createPremiereLiveHttpAdapter({ client, session: { getAccessToken: () => 'token' } })
    const room = createPremiereLiveController({
      requestedRole: 'viewer',
      surfaceIdPrefix: 'room',
      getAdapter: () => adapter,
      // Room and stage need each other. `stage` is read only when this is called, and calling it
      // before the constant below is set would throw.
      canPlayMedia: () => stage.canPlayMedia.value,
    })
    const stage = createCeremonyStageController({
      readAccount: () => account,
      async resume(premiereId, token) {
        const path = `/api/v1/premieres/${premiereId}/ceremony-audio/resume`
        return decodeStageAudio((await client.request(path, { body: JSON.stringify({ token }) })).data)
      },
      refresh: room.refreshPresentation,
      createContext: sounds.createContext,
    })
    const look = effectScope()
    look.run(() => {
      // With `sync` the stage follows within the state change itself. Otherwise the checks of a
      // step could read a stage that still waits for Vue's next flush.
      watch(room.state, stage.reconcile, { flush: 'sync' })
      watch(stage.canPlayMedia, room.syncPresentationPlayback)
    })
    void room.bootstrap({ premiereId: evening.premiereId, role: 'viewer' })
    const isShown = shallowRef(true)
    const transitions = look.run(() =>
      useSceneTransitions(
        () => {
          const { state, scene, displayPhase, playerSnapshot } = room
          return {
            isShown: isShown.value,
            scene: scene.value,
            hasStage: state.value.stagePresentation === true,
            ceremony: stage.active.value && { kind: stage.active.value.kind, motion: stage.active.value.motion },
            isClipOn: scene.value === 'live-viewer' && state.value.currentItem?.type === 'episode_clip',
            hasPicture: displayPhase.value === 'interactive' && playerSnapshot.value.firstFrameObserved,
          }
        },
        () => false,
      ),
    )
    const screen = createPosedScreen(delays, evening.loadableSecond)
    return { room, stage, isShown, look, curtain: transitions?.curtain, screen, shownAtMs: monotonicNowMs() }
  }

  let page = openPage()
  let hiddenUntilMs = 0
  let awaySinceMs: number | null = null
  let pictureAtMs = 0
  let soughtAtMs = -Infinity
  let soughtBefore = 0
  let surfaceId = ''
  let secondAtStart = 0
  let hasWritten = false
  let isOpen = false
  let closedSinceMs = 0
  let saidBetweenClips = new Set<string>()
  /** When the room was last given to a speech: everybody hears it to its end, and joins the film later. */
  let spokenAtMs = 0

  // Moves the mark only ahead: a break of 3 s that falls into one of 20 s doesn't shorten the
  // longer excuse.
  function calmAfter(ms: number): void {
    calmSinceMs = Math.max(calmSinceMs, monotonicNowMs() + ms)
  }

  function close(): void {
    page.look.stop()
    page.stage.dispose()
    page.room.dispose()
  }

  function reload(): void {
    close()
    saidBetweenClips.clear()
    page = openPage()
    hiddenUntilMs = 0
    hasWritten = false
    // The new screen counts its seeks from 0. With the old count kept here, its first seeks would
    // go unnoticed.
    soughtBefore = 0
    soughtAtMs = -Infinity
  }

  const disturbances = [
    () => {
      const ms = chance.pick([3000, 10_000, 20_000]) ?? 0
      offlineUntilMs = monotonicNowMs() + ms
      calmAfter(ms)
    },
    () => {
      slowUntilMs = monotonicNowMs() + 10_000
      // The 10 s of slow line, plus the 8 s that a request sent at their very end may still have
      // to wait.
      calmAfter(18_000)
    },
    () => {
      const ms = chance.pick([1000, 3000, 5000, 60_000]) ?? 0
      page.screen.stall(ms)
      // A stall of 60 s excuses the page for 10 s only; after that it should have got over the
      // stuck player by itself.
      calmAfter(Math.min(ms, STUCK_MS))
    },
    () => {
      page.screen.fail()
      calmAfter(0)
    },
    reload,
    () => {
      if (hiddenUntilMs) return
      hiddenUntilMs = monotonicNowMs() + (chance.pick([500, 5000, 20_000]) ?? 0)
      page.isShown.value = false
      page.stage.suspend()
      page.room.suspend()
      calmAfter(hiddenUntilMs - monotonicNowMs())
    },
  ]

  function comeBack(): void {
    hiddenUntilMs = 0
    // `checkRoom` compares the field with the step before. What was open before the page was
    // hidden must not count as closed by it during a clip.
    isOpen = false
    page.shownAtMs = monotonicNowMs()
    page.isShown.value = true
    // No step has looked at the curtain while the page was hidden, so its closed time starts anew.
    closedSinceMs = monotonicNowMs()
    page.stage.show()
    void page.room.bootstrap()
  }

  function write(): void {
    const { displayPhase, danmakuState } = page.room
    if (displayPhase.value !== 'interactive' || hasWritten) return
    hasWritten = true
    page.room.danmakuCompose()
    page.room.danmakuUpdateDraft(WORDS)
    isOpen = danmakuState.value.composerOpen
  }

  function step(): void {
    const { room, screen } = page
    if (hiddenUntilMs && monotonicNowMs() >= hiddenUntilMs) comeBack()
    screen.step(room.surface.value, room.surfaceCommand.value)
    if (hiddenUntilMs) {
      if (room.surface.value) fault('plays while nobody looks')
      return
    }
    // Must come before `checkFilm`, which excuses a missing picture by the `spokenAtMs` that is
    // set here in the same step.
    hear()
    write()
    checkFilm(room.playerSnapshot.value.firstFrameObserved ? screen.second() : null)
    checkRoom()
  }

  function hear(): void {
    if (page.stage.canPlayMedia.value) return
    spokenAtMs = monotonicNowMs()
    if (page.room.playerSnapshot.value.state === 'playing') fault('sees the film during a speech')
  }

  function checkFilm(position: number | null): void {
    const nowMs = monotonicNowMs()
    const { surface } = page.room
    const truth = evening.truth()
    if (surface.value && surface.value.surfaceId !== surfaceId) secondAtStart = truth.second ?? 0
    surfaceId = surface.value?.surfaceId ?? ''
    if (page.screen.sought() > soughtBefore) {
      if (nowMs - soughtAtMs < 10_000) fault('sought twice in ten seconds')
      soughtAtMs = nowMs
      soughtBefore = page.screen.sought()
    }
    if (truth.second === null) awaySinceMs = null
    // The mark also moves while no film is due or a speech has the room. The two times are equal
    // only if the clock stands still between `hear` and here, as a test's clock does.
    if (truth.second === null || position !== null || spokenAtMs === nowMs) pictureAtMs = nowMs
    if (truth.second === null || position === null) return
    const isClockSure = nowMs - evening.changedAtMs() > 5000
    // If the common second was 14 when this surface appeared and the picture is at 1, the player
    // has begun from the start instead of joining. Shortly after a change this proves nothing, for
    // the film itself may have begun anew.
    if (secondAtStart > 8 && position < 2 && isClockSure) fault('saw the beginning of a film that runs')
    // With the clock's error added, 2.1 s apart is still together and 2.25 s is away. One step
    // back together clears the mark, so only an unbroken distance adds up.
    const isAway = Math.abs(position - truth.second) >= 2 + CLOCK_ERROR_SECONDS
    awaySinceMs = isAway ? (awaySinceMs ?? nowMs) : null
    // The 16 s count from the latest of these marks: somebody away for 20 s whose line came back
    // 10 s ago is still excused.
    if (
      awaySinceMs !== null &&
      nowMs - Math.max(awaySinceMs, calmSinceMs, spokenAtMs, evening.changedAtMs()) > 16_000
    ) {
      fault(`${(position - truth.second).toFixed(1)} s from the common second`)
    }
  }

  function checkRoom(): void {
    const nowMs = monotonicNowMs()
    const { state, scene, danmakuState, commentStream, displayPhase } = page.room
    const truth = evening.truth()
    if (hasWritten && danmakuState.value.draft !== WORDS) fault('lost the words that were written')
    const sequences = commentStream.value.map(({ sequence }) => sequence)
    // The order must rise strictly: 4, 4 is as much a fault as 5, 4, so a comment taken in twice
    // shows here too.
    if (sequences.some((sequence, index) => index > 0 && sequence <= (sequences[index - 1] ?? 0))) {
      fault('comments out of order')
    }
    // No curtain counts as open, so the closed time grows only while there is a motion other than
    // `reveal`.
    if ((page.curtain?.value?.motion ?? 'reveal') === 'reveal') closedSinceMs = nowMs
    if (nowMs - closedSinceMs > LONGEST_CLOSED_MS) fault('looks at a closed curtain')
    const flying = danmakuState.value.items.map(({ renderId }) => renderId)
    const isOverClip = displayPhase.value === 'interactive'
    // Who is offline may still be at the clip before.
    if (truth.isSure && !truth.isClip && !isOverClip) saidBetweenClips = new Set(flying)
    else if (isOverClip && flying.some((id) => saidBetweenClips.has(id))) {
      fault('reads over a clip what was said before it')
    }
    // Taken before the next line overwrites it, and before the returns below, so that the
    // comparison stays one of neighbouring steps.
    const wasOpen = isOpen
    isOpen = danmakuState.value.composerOpen
    // The checks above hold at all times, those below only once things have settled. After a break
    // of 20 s that began at second 100, the page is calm from 120 and is held to them from 150 on.
    if (nowMs - Math.max(calmSinceMs, spokenAtMs, evening.changedAtMs(), page.shownAtMs) < 30_000) return
    if (wasOpen && !isOpen && truth.isClip && truth.isSure) fault('closed the field during a clip')
    if (state.value.message) fault(`still reads "${state.value.message}"`)
    if (!truth.isSure) return
    if (state.value.currentItem?.programItemId !== truth.itemId) fault(`still at ${state.value.currentItem?.type}`)
    if (scene.value === 'unavailable') fault('sees no scene')
    if (nowMs - pictureAtMs > 5000) fault('sees no film')
    if (truth.isClip && displayPhase.value !== 'interactive') fault('can send nothing')
    // The page may lag by 200 events: with 500 at the server, a last sequence of 300 passes and
    // 299 is a fault.
    if (state.value.lastSequence < evening.eventCount() - 200) fault('hears of nothing any more')
  }

  function leave(): void {
    close()
    // Set after closing, so that a request made by the closing itself is allowed, while one from a
    // timer left behind is a fault.
    hasLeft = true
    if (page.room.surface.value) fault('plays on after leaving')
  }

  return { faults, disturb: () => chance.pick(disturbances)?.(), step, leave }
}
