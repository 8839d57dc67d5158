/*
 * Checks what `saveAndLeave` does when saving the draft meets a conflict because the production
 * has moved on. A place that was merely looked at is given up and the page is left, while a typed
 * remark keeps the page open with an error. The flow core and the production part are real; the
 * client and the other parts are stubs.
 */
import { expect, it, vi } from 'vitest'
import { decodePromoCreation } from '../../creations/creation-record'
import { PromoServiceError } from '../../creations/promo-service-error'
import { creation } from '../../creations/test-creation'
import { createFlowExit } from './exit'
import { createFlowCore } from './flow-core'
import { createFlowProduction } from './production'

it.each([
  ['was only looked at', '', true],
  ['has a remark', '红一点', false],
])('leaves while the production goes on, unless an asset %s', async (_case, comment, hasLeft) => {
  const core = createFlowCore()
  const { flow } = core
  const ignore = async (): Promise<void> => undefined
  const told = { noteDenied: ignore, notePolicyChange: ignore, noteShortage: ignore, settled: ignore }
  core.show()
  const production = createFlowProduction({ core, flow, ...told })
  production.apply(decodePromoCreation(creation()))
  const save = async () => Promise.reject(new PromoServiceError('制作进度已在其他位置更新', 'conflict'))
  flow.client = { save, pending: () => false, pendingDraft: () => null, snapshot: () => null } as never
  Object.assign(flow, { itemRef: 'an asset that was looked at', comment })
  // Shared by `entry` and `polling`, which `leave` stops, so a call shows that leaving was
  // reached.
  const stop = vi.fn()
  const idle = { stop, isReading: () => false, hasOpenOperation: () => false, show: ignore }
  const parts = {
    core,
    production,
    sheets: { overlay: 'exit' },
    steps: idle,
    entry: idle,
    polling: idle,
    lifecycle: idle,
  }
  await createFlowExit(parts as never).saveAndLeave()
  expect([stop.mock.calls.length > 0, flow.pageError !== '']).toEqual([hasLeft, !hasLeft])
})
