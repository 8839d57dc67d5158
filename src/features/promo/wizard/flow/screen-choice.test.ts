/*
 * Checks the two choosers, for the screen to show and for the step back, against tables of
 * expected answers. Each row names only the facts that differ from a base set, which is spread
 * first so that the row wins. Both choosers take the first rule that fits, so the rows that set
 * several facts at once pin down which rule comes before which.
 */
import { expect, it } from 'vitest'
import {
  chooseBack,
  chooseScreen,
  type BackFacts,
  type BackStep,
  type FlowScreen,
  type ScreenFacts,
} from './screen-choice'

const nothing: ScreenFacts = {
  hasProduction: false,
  isEntering: false,
  isReady: false,
  delivery: undefined,
  isTimedOut: false,
  isRecovering: false,
  stage: 'unplaced',
  hasBackedToIntro: false,
  isPresented: false,
  isFormOpen: false,
}
/**
 * Not presented yet, so on its own it still gives `preparing`. The rows add `isPresented` to reach
 * the assets or the form.
 */
const ready: Partial<ScreenFacts> = { hasProduction: true, isReady: true, stage: 'assets' }

const SCREENS: [FlowScreen, Partial<ScreenFacts>][] = [
  ['intro', {}],
  ['preparing', { isEntering: true }],
  ['preparing', { hasProduction: true }],
  ['preparing', ready],
  ['assets', { ...ready, isPresented: true }],
  ['form', { ...ready, isPresented: true, isFormOpen: true }],
  ['intro', { ...ready, isPresented: true, hasBackedToIntro: true }],
  ['language', { ...ready, stage: 'language' }],
  ['generation', { ...ready, stage: 'generation' }],
  ['delivery', { ...ready, stage: 'generation', delivery: 'awaiting-content' }],
  ['timed-out', { ...ready, stage: 'generation', delivery: 'awaiting-content', isTimedOut: true }],
  ['delivery', { ...ready, stage: 'generation', delivery: 'stored', isTimedOut: true }],
  ['preparing', { isRecovering: true }],
]
it.each(SCREENS)('shows "%s" for %o', (screen, facts) => {
  expect(chooseScreen({ ...nothing, ...facts })).toBe(screen)
})

/**
 * Nothing stands in the way here, so on its own it gives `previous-asset`, as the last row shows.
 */
const calm: BackFacts = {
  isTimedOut: false,
  hasDelivery: false,
  isStartingVideo: false,
  stage: 'assets',
  hasNoAssets: false,
  hasBackedToIntro: false,
  isInteractive: true,
  isFormOpen: false,
  isRecovering: false,
  isBusy: false,
  hasProduction: true,
}
/**
 * Rules out `previous-asset`, so a row with it has to be answered by another rule.
 */
const covered = { isInteractive: false }

/**
 * The order matters: a timeout outranks a video that is being started, and an open form is closed
 * before work that goes on is asked about.
 */
const STEPS: [BackStep, Partial<BackFacts>][] = [
  ['leave', { isTimedOut: true, isStartingVideo: true }],
  ['stay', { isStartingVideo: true, stage: 'language' }],
  ['leave', { stage: 'generation', ...covered }],
  ['leave', { hasDelivery: true, ...covered }],
  ['stage-before', { stage: 'language', ...covered }],
  ['leave', { stage: 'language', hasNoAssets: true, ...covered }],
  ['leave', { hasBackedToIntro: true, ...covered }],
  ['close-form', { isFormOpen: true, isBusy: true, ...covered }],
  ['ask-to-exit', { isBusy: true }],
  ['leave', { isRecovering: true, hasProduction: false, ...covered }],
  ['ask-to-exit', covered],
  ['leave', { hasProduction: false, ...covered }],
  ['previous-asset', {}],
]
it.each(STEPS)('takes the step "%s" back for %o', (step, facts) => {
  expect(chooseBack({ ...calm, ...facts })).toBe(step)
})
