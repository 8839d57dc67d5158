/*
 * Builds a workbench for tests on top of a scripted server and a phone held in memory, along with
 * sample replies to script it with. Each call goes through one proxy, which records it and then
 * looks up the answer under the call's name. Handing the same phone to openWorkbench twice plays a
 * restart, because the journal record and the inputs live on the phone and not in the workbench.
 */
import { digest, medium, version } from '../records/test-records'
import { createPromoProductionWorkbench, type PromoWorkbenchDependencies } from './create-production-workbench'

/**
 * Without a serverCode the property is absent, not undefined.
 */
export const refusalError = (status: number, serverCode?: string) =>
  Object.assign(new Error('refused'), { status, ...(serverCode && { serverCode }) })

/** What the phone keeps, through every restart. */
export const createPhone = () => ({ record: null as unknown, inputs: null as unknown, isFull: false })

/** A workbench whose server says what a test lets it say; everything else is lost on the way. */
export function openWorkbench(answers: object = {}, phone = createPhone()) {
  const sent: { call: string; body: unknown }[] = []
  const api = new Proxy({} as Record<string, (...args: unknown[]) => Promise<unknown>>, {
    // Every name yields a function, so endpoints that are optional in the real API always look
    // present here.
    get:
      (_, call: string) =>
      async (...args: unknown[]) => {
        // Recorded before the answer is chosen, so sentTo also lists calls that failed.
        sent.push({ call, body: args[0] })
        const answer = (answers as Record<string, unknown>)[call]
        // Only a missing script entry counts as a lost connection; a scripted function may still
        // resolve to undefined.
        if (answer === undefined) throw new Error('Network request failed')
        const reply: unknown = typeof answer === 'function' ? answer(...args) : answer
        // A test rejects a call by scripting an Error, either directly or as what its function
        // returns.
        if (reply instanceof Error) throw reply
        return reply
      },
  })
  let keys = 0
  const write = (name: 'record' | 'inputs') => (value: unknown) => {
    if (phone.isFull) throw new Error('QuotaExceededError')
    // The copy keeps later changes to the caller's object from reaching what the phone has stored.
    phone[name] = structuredClone(value)
  }
  const workbench = createPromoProductionWorkbench('production', {
    api: api as unknown as PromoWorkbenchDependencies['api'],
    // Counts key-1, key-2 and so on, starting over for each opened workbench, even on the same
    // phone.
    key: () => `key-${(keys += 1)}`,
    check: () => undefined,
    restore: () => phone.record,
    remember: write('record'),
    restoreInputs: () => phone.inputs,
    rememberInputs: write('inputs'),
  })
  return { workbench, phone, sentTo: (call: string) => sent.filter((one) => one.call === call).map(({ body }) => body) }
}

export const operationReply = (more: object = {}) => ({
  operation_key: 'draw',
  requirement_id: 'umbrella',
  description: '一把旧伞',
  state: 'running',
  task: null,
  run: { id: 'run', revision: 1, state: 'running' },
  candidates: [],
  ...more,
})

export const assetUse = (more: object = {}) => ({
  operation_key: 'use',
  view_ref: 'view-1',
  state: 'pending',
  requirement_id: 'umbrella',
  phase: 'binding',
  saved_to_library: false,
  library_version: null,
  asset_version: null,
  binding_revision: null,
  issue_code: null,
  ...more,
})
export const completedUse = (more: object = {}) =>
  assetUse({
    state: 'completed',
    phase: 'completed',
    binding_revision: 1,
    library_version: version('lib'),
    asset_version: version('asset'),
    ...more,
  })

/**
 * The binding revision is 2 for 'umbrella' and 0 for any other requirement, unless more replaces
 * it.
 */
export const stagedProp = (requirementId: string, more: object = {}) => ({
  kind: 'object' as const,
  operationKey: `confirm-${requirementId}`,
  requirementId,
  name: '旧伞',
  tileKey: 'tile',
  bindingRevisions: { [requirementId]: requirementId === 'umbrella' ? 2 : 0 },
  imageFingerprint: digest('a'),
  sourceImage: medium('main'),
  view: { view_ref: 'view-1', view_digest: digest('c') },
  ...more,
})
