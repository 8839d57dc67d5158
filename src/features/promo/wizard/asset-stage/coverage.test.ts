/*
 * Checks when the creator may go on. `isDisabledOn` sends one set of staged ids through
 * `shownCoverage`, `isStepIncomplete` and `isConfirmationReady` into `isNextDisabled`, so a staged
 * choice counts in the step and in the final confirmation alike. The last test calls
 * `isStepIncomplete` alone.
 */
import { expect, it } from 'vitest'
import { readWorkspace, stageItem } from '../../workbench/tiles/test-stage'
import { isConfirmationReady, isNextDisabled, isStepIncomplete, shownCoverage } from './coverage'

const items = [stageItem('umbrella'), stageItem('station', { kind: 'scene' })]

/** The umbrella is chosen, the station is open, and the creator looks at one of them. */
function isDisabledOn(id: string, { staged = [] as string[], hasNextStep = false, isWaiting = false } = {}): boolean {
  // With this capability `isConfirmationReady` judges the visible items by their coverage; the
  // handoff and `hasNewBindings` play no part.
  const workspace = readWorkspace({ capabilities: { asset_confirmation_snapshot: true } })
  const stagedIds = new Set(staged)
  const isBeingConfirmed = () => false
  const coverage = shownCoverage({ workspace, persons: {}, isBeingConfirmed, isChosen: () => false, staged: stagedIds })
  const current = items.find((item) => item.id === id) ?? null
  const facts = { items, tab: 1, current, coverage, confirmedRoles: [], isBeingConfirmed, charactersPreparing: '' }
  return isNextDisabled({
    hasWorkspace: true,
    isBlocked: false,
    hasPendingSnapshot: false,
    hasNextStep,
    isWaiting,
    isStepIncomplete: isStepIncomplete(facts),
    isConfirmationReady: () =>
      isConfirmationReady({
        visible: items,
        workspace,
        coverage,
        staged: stagedIds,
        hasNewBindings: false,
        isAllBound: false,
      }),
  })
}

// In the third row the umbrella's own step is complete, but there is no next step and the open
// station keeps `isConfirmationReady` false. In the last row both are fine, and only `isWaiting`
// holds the creator back.
it.each([
  ['on the step of an open scene', 'station', {}, true],
  ['on a finished step before it', 'umbrella', { hasNextStep: true }, false],
  ['on the last step while the scene is open', 'umbrella', {}, true],
  ['once the scene was chosen on this phone', 'station', { staged: ['station'] }, false],
  ['at the end while a picture is being confirmed', 'station', { staged: ['station'], isWaiting: true }, true],
])('lets nobody go on too early: %s', (_, id, more, isDisabled) => {
  expect(isDisabledOn(id, more)).toBe(isDisabled)
})

it('asks for one choice for all ages of a character', () => {
  const ages = ['young', 'old'].map((id) => stageItem(id, { kind: 'character', entityRef: 'lin' }))
  const facts = {
    items: ages,
    tab: 0,
    current: ages[0] ?? null,
    isBeingConfirmed: () => false,
    charactersPreparing: '',
  }
  // One unsettled age, here `old`, keeps the step incomplete. Naming `lin` in `confirmedRoles`
  // completes it for both ages with the coverage unchanged.
  const coverage = { young: 'registered_bindable', old: 'missing_candidate' } as const
  expect(isStepIncomplete({ ...facts, coverage, confirmedRoles: [] })).toBe(true)
  expect(isStepIncomplete({ ...facts, coverage, confirmedRoles: ['lin'] })).toBe(false)
})
