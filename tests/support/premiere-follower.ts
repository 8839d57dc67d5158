import { createPremiereLiveRuntime } from '@/features/launch/live-runtime'
import { createFilmTiming } from '@/features/launch/live/film-timing'
import { createPremiereLiveHttpAdapter } from '@/features/launch/live/live-adapter'
import {
  displayPhaseOf,
  planPlayback,
  sceneOf,
  type DisplayPhase,
  type EveningFacts,
} from '@/features/launch/live/playback-plan'
import { createPremiereServerClock } from '@/features/launch/live/server-clock'
import { monotonicNowMs } from '@/platform/clock'
import type { Chance } from './chance'
import { createPosedFilm } from './posed-film'
import type { openEvening } from './premiere-evening'

type Evening = Awaited<ReturnType<typeof openEvening>>

const REBIND_MS = 5000
const STUCK_MS = 10_000
/** A phone can't know the server's time any better than its line is quick. */
const CLOCK_ERROR_SECONDS = 0.25

/** Somebody who follows an evening with the app's own modules, on a bad line and with a player that takes its time. */
export function openFollower(evening: Evening, chance: Chance) {
  const faults: string[] = []
  let offlineUntilMs = 0
  let slowUntilMs = 0
  let stalledUntilMs = 0
  let calmSinceMs = 0
  let hasLeft = false
  const delays = { startMs: chance.pick([200, 800, 2500]) ?? 0, seekMs: chance.pick([200, 1000, 3000]) ?? 0 }
  const fault = (text: string) => {
    const line = `${evening.premiereId} ${Math.round(evening.secondsLeft())} s before its end: ${text}`
    if (faults.length < 3) faults.push(line)
  }

  const pause = (ms: number) => new Promise((resolve) => setTimeout(resolve, ms))
  const client = {
    async request(path: string) {
      if (hasLeft) fault('asked the server after leaving')
      await pause(monotonicNowMs() < slowUntilMs ? (chance.pick([3000, 8000]) ?? 0) : 60)
      if (monotonicNowMs() < offlineUntilMs) throw new Error('offline')
      const data = await evening.fetchData(path)
      await pause(60)
      return { data, status: 200, requestId: '', headers: { get: () => null } }
    },
  }

  function beginVisit() {
    const adapter = createPremiereLiveHttpAdapter({ client, session: { getAccessToken: () => 'token' } })
    const runtime = createPremiereLiveRuntime(adapter)
    const clock = createPremiereServerClock()
    const heard: number[] = []
    runtime.subscribeEvents(({ sequence }) => heard.push(sequence))
    runtime.subscribe(({ premiereId, programRevision, serverNow, serverTimeObservedAtMs }) => {
      if (serverNow) clock.observe(`${premiereId}:${programRevision}`, serverNow, serverTimeObservedAtMs)
    })
    void runtime.connect({ premiereId: evening.premiereId, requestedRole: 'viewer' })
    return { runtime, clock, heard }
  }

  let visit = beginVisit()
  const film = createPosedFilm(monotonicNowMs, delays)
  const timing = createFilmTiming()
  let phase: DisplayPhase = 'theater'
  let boundAtMs = -Infinity
  let stuckSinceMs: number | null = null
  let awaySinceMs: number | null = null
  let correctedAtMs = -Infinity
  let hadPicture = false
  let secondAtStart = 0

  function endVisit(): void {
    visit.runtime.dispose()
    film.stop()
    timing.forget()
    hadPicture = false
  }

  function disturb(): void {
    const nowMs = monotonicNowMs()
    const acts = [
      () => (offlineUntilMs = nowMs + (chance.pick([3000, 10_000, 20_000]) ?? 0)),
      () => (slowUntilMs = nowMs + 10_000),
      () => {
        const ms = chance.pick([1000, 3000, 5000, 60_000]) ?? 0
        film.stall(ms)
        stalledUntilMs = nowMs + Math.min(ms, STUCK_MS)
      },
      () => {
        endVisit()
        visit = beginVisit()
        phase = 'theater'
      },
    ]
    chance.pick(acts)?.()
    calmSinceMs = Math.max(nowMs, stalledUntilMs, offlineUntilMs, slowUntilMs + 8000)
  }

  function step(): void {
    const nowMs = monotonicNowMs()
    const state = visit.runtime.getSnapshot()
    const serverNowMs = visit.clock.read()
    const told = { ...film.look(evening.loadableSecond()), reportedAtMs: serverNowMs }
    const facts: EveningFacts = { state, canPlayMedia: true, film: told }
    const plan = planPlayback(facts, serverNowMs)
    const isPlaying = told.state === 'playing'
    if (isPlaying) timing.notePicture()
    stuckSinceMs = isPlaying || !plan ? null : (stuckSinceMs ?? nowMs)

    const isStuck = stuckSinceMs !== null && nowMs - stuckSinceMs >= STUCK_MS && nowMs - boundAtMs >= REBIND_MS
    if (!plan) film.stop()
    else if (told.key !== plan.key || isStuck) {
      film.begin(plan.key, timing.beginStart(plan.second))
      hadPicture = false
      boundAtMs = nowMs
      secondAtStart = evening.truth().second ?? 0
    } else if (isPlaying) {
      const target = timing.beginCorrection(plan.second, told.positionSeconds)
      if (target !== null) {
        if (nowMs - correctedAtMs < 10_000) fault('sought twice in ten seconds')
        correctedAtMs = nowMs
        film.seek(target)
      }
    }

    const before = phase
    phase = displayPhaseOf(facts, serverNowMs, before)
    check(facts, plan && isPlaying && told.key === plan.key ? told.positionSeconds : null, before)
  }

  function check(facts: EveningFacts, position: number | null, before: DisplayPhase): void {
    const nowMs = monotonicNowMs()
    const { state } = facts
    const truth = evening.truth()
    if (truth.second === null) awaySinceMs = null
    else if (position !== null) {
      if (!hadPicture && secondAtStart > 8 && position < 2) fault('saw the beginning of a film that runs')
      hadPicture = true
      const isAway = Math.abs(position - truth.second) >= 2 + CLOCK_ERROR_SECONDS
      awaySinceMs = isAway ? (awaySinceMs ?? nowMs) : null
      if (awaySinceMs !== null && nowMs - Math.max(awaySinceMs, calmSinceMs) > 16_000) {
        fault(`${(position - truth.second).toFixed(1)} s from the common second`)
      }
    }
    const { heard } = visit
    if (heard.some((sequence, index) => sequence !== index + 1)) fault('events out of order')
    if (nowMs - evening.changedAtMs() < 30_000) return
    const hasClosed = before === 'interactive' && phase !== 'interactive'
    if (hasClosed && truth.isClip && truth.isSure) fault('lost the words of a clip')
    if (nowMs - calmSinceMs < 30_000) return
    if (truth.isSure && state.currentItem?.programItemId !== truth.itemId) fault(`still at ${state.currentItem?.type}`)
    if (truth.isSure && sceneOf(facts, visit.clock.read()) === 'unavailable') fault('sees no scene')
    if (truth.isSure && truth.second !== null && position === null && stuckSinceMs === null) fault('sees no film')
    if (heard.length !== evening.eventCount()) fault(`heard ${heard.length} events of ${evening.eventCount()}`)
  }

  function leave(): void {
    endVisit()
    hasLeft = true
  }

  return { faults, disturb, step, leave }
}
