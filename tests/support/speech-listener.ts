/*
 * Plays one listener through an evening and gathers what went wrong with the speeches they heard.
 * A live runtime gets its data through a client that answers from the evening, and hands each
 * state to the stage, which plays through posed sounds that note what was heard. The test calls
 * `disturb` and `step` as time passes; `disturb` may begin an absence, and only `step` ends it.
 * `check` belongs at the end and is called once, because it adds to the same list of faults as
 * `step`.
 */
import { createPremiereLiveRuntime } from '@/features/launch/live-runtime'
import { createPremiereLiveHttpAdapter } from '@/features/launch/live/live-adapter'
import { decodeStageAudio } from '@/features/launch/live/live-decode'
import { createCeremonyStageController } from '@/features/launch/room/ceremony/ceremony-stage'
import { monotonicNowMs } from '@/platform/clock'
import type { Chance } from './chance'
import { createPosedSounds } from './posed-sound'
import type { openEvening } from './premiere-evening'

type Evening = Awaited<ReturnType<typeof openEvening>>

/** What was heard is noted once a second. */
const REPEATED_SECONDS = 1.3

/** Somebody who hears the speeches of an evening, leaves, comes back, reloads, and presses nothing when one fails. */
export function openSpeechListener(evening: Evening, chance: Chance) {
  // `offlineUntilMs` is declared further down, so this may only be called once that line has run.
  const isOffline = (): boolean => monotonicNowMs() < offlineUntilMs
  const secondsOf = (url: string): number => (isOffline() ? 0 : evening.speechSeconds(url))
  const sounds = createPosedSounds(secondsOf, chance.pick([100, 900, 2500]))
  const faults: string[] = []
  const begun = new Set<string>()
  /** They were cut off or went away, and had heard nothing of it yet. */
  const mayBeMissed = new Set<string>()
  let offlineUntilMs = 0
  let awayUntilMs: number | null = null

  const client = {
    async request(path: string, init: { body?: string } = {}) {
      // The wait comes before the look at the connection, so a request that was sent online still
      // fails if the connection goes meanwhile.
      await new Promise((resolve) => setTimeout(resolve, chance.pick([40, 40, 900])))
      if (isOffline()) throw new Error('offline')
      const body = init.body ? (JSON.parse(init.body) as object) : undefined
      return { data: await evening.fetchData(path, body), status: 200, requestId: '', headers: { get: () => null } }
    },
  }

  function open() {
    const stage = createCeremonyStageController({
      readAccount: () => 'somebody',
      async resume(premiereId, token) {
        const path = `/api/v1/premieres/${premiereId}/ceremony-audio/resume`
        return decodeStageAudio((await client.request(path, { body: JSON.stringify({ token }) })).data)
      },
      // Reads `runtime` when it is called, so after `show` it refreshes the new one and not the
      // one that was disposed of.
      refresh: () => runtime.refreshSnapshotNow(),
      createContext: sounds.createContext,
    })
    let runtime = follow()
    function follow() {
      const next = createPremiereLiveRuntime(
        createPremiereLiveHttpAdapter({ client, session: { getAccessToken: () => 'token' } }),
      )
      // Subscribed before connecting, so that the stage misses nothing the runtime tells from then
      // on.
      next.subscribe(stage.reconcile)
      void next.connect({ premiereId: evening.premiereId })
      return next
    }
    return {
      stage,
      // The stage outlives this and keeps its state; only the runtime is given up, and `show`
      // makes another one.
      hide(): void {
        stage.suspend()
        runtime.dispose()
      },
      show(): void {
        stage.show()
        runtime = follow()
      },
      close(): void {
        stage.dispose()
        runtime.dispose()
      },
    }
  }
  let page = open()

  // Only a speech that still stands at 0 may be missed. One that was cut off at second 3 has to be
  // heard to its end.
  function noteMissed(): void {
    const { value: speech } = page.stage.active
    if (speech?.positionSeconds === 0) mayBeMissed.add(speech.kind)
  }

  function disturb(): void {
    const acts = [
      () => {
        // A new cut replaces the end of an earlier one, so it can also shorten it: 40 seconds from
        // second 0, then 2 seconds from second 10, end at second 12.
        offlineUntilMs = monotonicNowMs() + (chance.pick([2000, 8000, 40_000]) ?? 0)
        sounds.interrupt('failed')
      },
      () => {
        noteMissed()
        sounds.interrupt(chance.pick(['stopped', 'failed']) ?? 'failed')
      },
      () => {
        // Has to come before the page is closed, since the next page has a stage of its own that
        // knows nothing of this speech yet.
        noteMissed()
        page.close()
        page = open()
      },
      () => {
        noteMissed()
        page.hide()
        awayUntilMs = monotonicNowMs() + (chance.pick([300, 4000, 15_000]) ?? 0)
      },
    ]
    if (awayUntilMs === null) chance.pick(acts)?.()
  }

  function step(): void {
    if (awayUntilMs !== null && monotonicNowMs() > awayUntilMs) {
      page.show()
      awayUntilMs = null
    }
    const { active, audioState, canPlayMedia } = page.stage
    if (active.value) begun.add(active.value.kind)
    if (active.value?.positionSeconds === 0 && isOffline()) mayBeMissed.add(active.value.kind)
    if (audioState.value.status === 'playing' && canPlayMedia.value) faults.push('heard a speech during the film')
  }

  /** Each speech as it was heard, in seconds. */
  function check(): string[] {
    const heard = sounds.heard.filter(({ to }) => to > 0)
    // The query is cut off, so a speech fetched again under another query counts as the same one.
    const ids = new Set(heard.map(({ url }) => url.replace(/\?.*/, '')))
    for (const id of ids) {
      const pieces = heard.filter(({ url }) => url.startsWith(id))
      let reached = 0
      for (const { from, to } of pieces) {
        // With 5 seconds reached, going on from 4 is fine, 5.2 has skipped something (more than
        // 5.1), and 3 repeats too much (less than 3.7).
        if (from > reached + 0.1) faults.push(`skipped ${reached} to ${from}`)
        if (from < reached - REPEATED_SECONDS) faults.push(`heard ${from} to ${reached} twice`)
        reached = to
      }
      const seconds = evening.speechSeconds(pieces[0]?.url ?? '')
      if (reached < seconds) faults.push(`heard ${reached} of ${seconds} seconds`)
    }
    // The thanks wait for everybody; who was away during all of the opening has missed it.
    const isComplete = ids.size <= begun.size && ids.size >= begun.size - mayBeMissed.size
    // With three begun and one that may be missed, two or three heard are fine, one or four are
    // not. Asking for the curtain keeps an evening on which nothing began from passing with 0 of
    // 0.
    if (!begun.has('curtain') || !isComplete) faults.push(`heard ${ids.size} of ${[...begun].join()}`)
    return faults
  }

  return { disturb, step, check, close: () => page.close() }
}
