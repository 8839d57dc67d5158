/*
 * Runs steps through createFlowProduction with a stubbed client, to pin what a successful read
 * leaves in pageError and how silent and requested steps queue up. openProduction supplies a shown
 * flow and callbacks that do nothing; each test then sets flow.client, without which run answers
 * "failed" at once.
 */
import { expect, it, vi } from 'vitest'
import { decodePromoCreation } from '../../creations/creation-record'
import { createFlowCore } from './flow-core'
import { createFlowProduction } from './production'
import { creation } from '../../creations/test-creation'

function openProduction() {
  const core = createFlowCore()
  const { flow } = core
  const ignore = async (): Promise<void> => undefined
  const parts = { noteDenied: ignore, notePolicyChange: ignore, noteShortage: ignore, settled: vi.fn() }
  core.show()
  return { flow, production: createFlowProduction({ core, flow, ...parts }) }
}

it('keeps asking about a remark that may not have arrived, though everything else can be read', async () => {
  const { flow, production } = openProduction()
  let pending: object | null = { action: 'feedback' }
  flow.client = { pending: () => pending !== null, pendingDraft: () => ({ pending }) } as unknown as typeof flow.client
  const read = () => production.run(async () => decodePromoCreation(creation()), { isSilent: true })
  await read()
  // The read itself succeeds. The message comes from the draft that is still pending, so even a
  // silent read has to put it there.
  expect(flow.pageError).toBe('请求结果暂未确认，请重试核对原操作')
  pending = null
  await read()
  expect(flow.pageError).toBe('')
})

it('keeps nobody waiting for what is read by itself, and takes what they ask for right after it', async () => {
  const { flow, production } = openProduction()
  const answers: (() => void)[] = []
  // Each step hangs until its entry in answers is called, so the length of that list tells how
  // many steps have really started.
  const step = (revision: number) => async () => {
    await new Promise<void>((answer) => answers.push(answer))
    return decodePromoCreation(creation({ revision }))
  }
  flow.client = { pending: () => false, pendingDraft: () => null } as unknown as typeof flow.client

  const read = production.run(step(2), { isSilent: true })
  expect(production.isAwaited()).toBe(false)
  const asked = production.run(step(3))
  expect(production.isAwaited()).toBe(true)
  // A silent step is refused while anything runs, a requested one only while another requested one
  // does. So step 3 may queue behind step 2, and step 4 is turned away without starting.
  expect(await production.run(step(4))).toBe('failed')
  // Step 3 waits for the answer to step 2, so there is one entry here and a second only after the
  // first is answered.
  await vi.waitFor(() => expect(answers).toHaveLength(1))
  answers[0]?.()
  expect(await read).toBe('done')
  await vi.waitFor(() => expect(answers).toHaveLength(2))
  answers[1]?.()
  expect(await asked).toBe('done')
  expect([flow.production?.revision, production.isRunning()]).toEqual([3, false])
})
