/*
 * Checks the timing of the walk and the way a photo job moves it on. The first two tests run the
 * composable in an effect scope under fake timers and count milliseconds against its pose, capture
 * and flash times. The last two call followGeneration directly, feeding each result into the next
 * call, as the page's state would grow.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { effectScope, shallowRef } from 'vue'
import { followGeneration } from './follow-generation'
import { createGenerationState, withJob } from './generation-state'
import type { RedCarpetJob } from './red-carpet-records'
import { createRedCarpetState, type RedCarpetState } from './red-carpet-state'
import { useRedCarpetWalk } from './use-red-carpet-walk'

const photo = { source: 'album', filePath: 'me.jpg', width: 900, height: 1200, sizeBytes: 1, format: 'jpeg' } as const
const job: RedCarpetJob = {
  jobId: 'job-1',
  status: 'running',
  stage: 'front',
  look: null,
  outputs: [],
  payer: 'platform',
  failureMessage: null,
  errorCode: null,
}
const nobody = { role: 'family', walkedJobId: null } as const
const chosen = { ...createGenerationState(), phase: 'selected', photo, consent: true } as const
const ready = withJob(chosen, { ...job, status: 'succeeded', stage: 'completed' })

let scope = effectScope()
beforeEach(() => {
  scope = effectScope()
  vi.useFakeTimers()
})
afterEach(() => {
  // Stopping the scope disposes the walk's scheduler, and it happens while the fake timers it was
  // built on are still in place.
  scope.stop()
  vi.useRealTimers()
})

it('gives each camera its time, none of which passes while nobody looks', () => {
  const isActive = shallowRef(true)
  const first: RedCarpetState = { ...createRedCarpetState(), view: 'red-carpet', portraitId: 'local-photo' }
  const walk = scope.run(() =>
    useRedCarpetWalk({
      first,
      role: () => 'family',
      isActive: () => isActive.value,
      clockRate: () => 1,
      onChange: () => undefined,
    }),
  )
  // A pose takes 1800 ms. 1700 pass here, the minute spent inactive adds nothing, and the 100
  // after it complete the pose and set off the flash.
  vi.advanceTimersByTime(1700)
  isActive.value = false
  vi.advanceTimersByTime(60_000)
  expect(walk?.state.value.capturedCount).toBe(0)
  isActive.value = true
  vi.advanceTimersByTime(100)
  expect([walk?.state.value.capturedCount, walk?.isFlashing.value]).toEqual([1, true])
  // Refused, because the flash of the first picture is still on: the cue stays at 0 and capturing
  // goes on.
  walk?.captureNow()
  expect(walk?.state.value).toMatchObject({ cueIndex: 0, capturing: true })
  // Longer than the flash of 250 ms but shorter than the capture of 1400, so the tap now cuts the
  // first camera short.
  vi.advanceTimersByTime(300)
  walk?.captureNow()
  expect(walk?.state.value).toMatchObject({ cueIndex: 1, capturing: false })
  // Two cameras are left, each with 1800 ms to pose and 1400 to capture.
  vi.advanceTimersByTime(2 * 3200)
  expect(walk?.state.value.view).toBe('finale')
})

it('shows by a sample what the carpet is like, twice as fast if asked to', () => {
  const isActive = shallowRef(true)
  const first: RedCarpetState = { ...createRedCarpetState(), view: 'portrait', portraitId: 'mature-woman' }
  const seen: string[] = []
  const walk = scope.run(() =>
    useRedCarpetWalk({
      first,
      role: () => 'family',
      isActive: () => isActive.value,
      clockRate: () => 2,
      onChange: ({ view, stylingStep }) => seen.push(`${view} ${stylingStep}`),
    }),
  )
  walk?.dispatch({ type: 'start-styling' })
  // Without consent the reducer changes nothing, so onChange isn't called either.
  expect(seen).toEqual([])
  walk?.dispatch({ type: 'set-consent', consent: true })
  walk?.dispatch({ type: 'start-styling' })
  // At double rate the 4000 ms of a sample's styling last 2000, so the last step still shows one
  // millisecond before the end.
  vi.advanceTimersByTime(1999)
  expect(seen).toEqual(['portrait 0', 'styling 0', 'styling 1', 'styling 2'])
  vi.advanceTimersByTime(1)
  expect(walk?.state.value.view).toBe('red-carpet')
  // Three cameras of 3200 ms make 9600, or 4800 at double rate.
  vi.advanceTimersByTime(4799)
  expect(walk?.state.value.view).toBe('red-carpet')
  vi.advanceTimersByTime(1)
  expect(walk?.state.value.view).toBe('finale')
})

it('follows the photo from the arrival to the cameras, and walks with it once', () => {
  const arrival = followGeneration(createRedCarpetState(), chosen, nobody)
  expect(arrival).toMatchObject({ view: 'portrait', portraitId: 'local-photo', consent: true })
  const styling = followGeneration(arrival, withJob(chosen, job), nobody)
  expect(styling).toMatchObject({ view: 'styling', stylingStep: 2 })
  // The very same object has to come back when nothing is new. The walk compares by identity, and
  // a copy would restart its timers.
  expect(followGeneration(styling, withJob(chosen, job), nobody)).toBe(styling)
  expect(followGeneration(styling, ready, nobody).view).toBe('red-carpet')
  const finale: RedCarpetState = { ...styling, view: 'finale' }
  // The finished job is the one already walked with, so the finale stays instead of leading back
  // to the cameras.
  expect(followGeneration(finale, ready, { ...nobody, walkedJobId: 'job-1' })).toBe(finale)
})

it('shows nothing of a photo once somebody else is here', () => {
  const styling = followGeneration(createRedCarpetState(), withJob(chosen, job), nobody)
  const next = followGeneration(styling, createGenerationState(), { role: 'audience', walkedJobId: null })
  // Portrait, consent and styling step are all gone; the new role is the one thing that differs
  // from a fresh state.
  expect(next).toEqual({ ...createRedCarpetState(), role: 'audience' })
})
