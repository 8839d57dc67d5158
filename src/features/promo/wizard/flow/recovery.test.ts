/*
 * Plays the recovery of unconfirmed choices from end to end, with a fake workbench and a mounted
 * recovery component. openRecovery joins createUsesCheck and createFlowRecovery on one flow; the
 * component appears while flow.isRecovering is true and reports back through recovery.resolve. The
 * list called checked records each query, so the tests can tell which choices were asked about, in
 * what order and how often.
 */
import { mount } from '@vue/test-utils'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { h } from 'vue'
import { getConsumerSession } from '@/api/consumer-auth'
import { decodePromoCreation } from '../../creations/creation-record'
import { PromoPreparationRecovery } from '../preparation/preparation-recovery'
import { createFlowCore } from './flow-core'
import { createFlowRecovery } from './recovery'
import { creation } from '../../creations/test-creation'
import { createUsesCheck } from './uses-check'

/**
 * The claim names the same owner that flow.ownerId is given further down.
 */
const token = `${btoa(JSON.stringify({ sub: 'owner' })).replace(/=+$/, '')}.signature`
beforeEach(() => {
  getConsumerSession().setSession({ accessToken: token })
  vi.stubGlobal('fetch', async () => new Response(JSON.stringify(creation())))
})
afterEach(() => getConsumerSession().clearSession({ notify: false }))

/** A production whose workbench waits for these choices, one after the other. */
function openRecovery(choices: string[]) {
  const intentOf = (key: string) => ({ action: 'use', command: { operation_key: key } })
  const checked: unknown[] = []
  // One choice is open at a time. A query records and clears it, and restoreUses brings up the
  // next: "first" is taken here, "second" after one restore, and a further restore leaves nothing,
  // so pending() returns null.
  let pending = choices.shift()
  const workbench = {
    pending: () => (pending ? intentOf(pending) : null),
    async queryConfirmation() {
      checked.push(pending)
      // Keeps the choice pending for a moment after it was recorded. A second query begun in that
      // gap would record it again, which is what the last test looks for.
      await Promise.resolve()
      pending = undefined
      return { state: 'completed' }
    },
    restoreUses: async () => void (pending = choices.shift()),
    assertCurrent: () => undefined,
    inputWarning: () => '',
  }
  const core = createFlowCore()
  const { flow } = core
  const ignore = vi.fn()
  const uses = createUsesCheck({ core, flow, noteFailure: ignore, finishHandoff: async () => undefined })
  const recovery = createFlowRecovery({
    core,
    flow,
    uses,
    boundId: () => 'creation',
    invalidate: ignore,
    noteFailure: ignore,
    closeAll: ignore,
    production: { apply: (production) => void (flow.production = production), drop: ignore },
    applyWorkspace: ignore,
    stopPolls: ignore,
    forgetFailures: ignore,
    refreshCharacterReview: ignore,
    settled: ignore,
  })
  core.open({ source: { workId: 'work', versionId: 'version', origin: 'mine' }, creationId: '', newCreationKey: '' })
  core.show()
  Object.assign(flow, { ownerId: 'owner', workbench, production: decodePromoCreation(creation()) })
  // A new round changes the key, so Vue mounts the component afresh instead of reusing the one
  // whose check has ended.
  const page = () =>
    flow.isRecovering
      ? h(PromoPreparationRecovery, {
          key: recovery.shown.round,
          controller: workbench as never,
          active: flow.isActive,
          continuing: recovery.shown.isContinuing,
          continuationError: recovery.shown.error,
          takeInitialRead: uses.takeInitialRead as never,
          onResolved: () => void recovery.resolve(),
        })
      : null
  // Rendering is what brings the recovery component to life: enter() alone doesn't mount it, the
  // change of flow.isRecovering does.
  mount({ render: page })
  return { core, flow, uses, recovery, checked }
}

it('finds out about one choice after the other before it goes on', async () => {
  const { flow, recovery, checked } = openRecovery(['first', 'second'])
  recovery.enter()
  // The recovery goes on across several promises and renders, so the test waits for its end and
  // only then looks at the list.
  await vi.waitFor(() => expect(flow.isRecovering).toBe(false))
  expect(checked).toEqual(['first', 'second'])
  expect(flow.production?.id).toBe('creation')
})

it('asks only once about a choice that is being looked after already', async () => {
  const { core, flow, uses, recovery, checked } = openRecovery(['first'])
  // Not awaited yet, so that the recovery begins while this check is still under way.
  const asked = uses.check({} as never, core.capture('productionId', 'entry', 'workbench'))
  recovery.enter()
  await asked
  await vi.waitFor(() => expect(flow.isRecovering).toBe(false))
  // A recovery that asked for itself, instead of joining the check under way, could leave "first"
  // here twice.
  expect(checked).toEqual(['first'])
})
