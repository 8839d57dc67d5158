/*
 * Plays lists of actions through the reducer and checks the whole walk as well as the actions it
 * must ignore. The states at the top build on one another, so a changed rule early in the walk
 * also shows in the tests of later views.
 */
import { expect, it } from 'vitest'
import { createRedCarpetState, redCarpetReducer, type RedCarpetAction, type RedCarpetState } from './red-carpet-state'

const walk = (actions: RedCarpetAction[], from = createRedCarpetState()): RedCarpetState =>
  actions.reduce(redCarpetReducer, from)

const portrait = walk([{ type: 'select-role', role: 'guest' }, { type: 'enter' }])
const chosen = walk([{ type: 'select-portrait', portraitId: 'local-photo' }], portrait)
const styling = walk([{ type: 'set-consent', consent: true }, { type: 'start-styling' }], chosen)
/**
 * Goes from step 0 straight to 2: steps may be skipped.
 */
const carpet = walk([{ type: 'styling-step', step: 2 }, { type: 'styling-complete' }], styling)

it('leads from the arrival over three cameras to the souvenirs', () => {
  expect(carpet).toMatchObject({ view: 'red-carpet', role: 'guest', cueIndex: 0, capturedCount: 0 })
  const second = walk([{ type: 'capture' }, { type: 'capture-complete' }], carpet)
  expect(second).toMatchObject({ cueIndex: 1, capturedCount: 1, capturing: false })
  // One `advance` does what `capture` and `capture-complete` do together.
  expect(walk([{ type: 'advance' }], carpet)).toEqual(second)
  // The `advance` takes the second photo and moves to the last camera; the `capture` then counts
  // the third before it is complete.
  const third = walk([{ type: 'advance' }, { type: 'capture' }], second)
  expect(third).toMatchObject({ cueIndex: 2, capturedCount: 3, capturing: true })
  // During a capture `advance` only completes it, so the count stays 3. The cue stays 2, as there
  // is no fourth.
  const end = walk([{ type: 'advance' }], third)
  expect(end).toMatchObject({ view: 'finale', cueIndex: 2, capturedCount: 3, capturing: false })
  expect(walk([{ type: 'reset' }], end)).toEqual(createRedCarpetState())
})

it('asks for a new consent to another photo', () => {
  const agreed = walk([{ type: 'set-consent', consent: true }], chosen)
  expect(walk([{ type: 'select-portrait', portraitId: 'young-woman' }], agreed).consent).toBe(false)
})

it.each<[string, RedCarpetState, RedCarpetAction]>([
  ['a consent to no photo', portrait, { type: 'set-consent', consent: true }],
  ['a start without consent', chosen, { type: 'start-styling' }],
  ['an unknown portrait', portrait, { type: 'select-portrait', portraitId: 'nobody' as 'local-photo' }],
  ['a portrait on the carpet', carpet, { type: 'select-portrait', portraitId: 'young-woman' }],
  ['a step back', walk([{ type: 'styling-step', step: 2 }], styling), { type: 'styling-step', step: 1 }],
  ['half a step', styling, { type: 'styling-step', step: 1.5 }],
  ['a step beyond the last', styling, { type: 'styling-step', step: 3 }],
  ['a second photo at once', walk([{ type: 'capture' }], carpet), { type: 'capture' }],
])('ignores %s', (_, state, action) => {
  // Asks for the very same object; an equal copy would fail.
  expect(redCarpetReducer(state, action)).toBe(state)
})
