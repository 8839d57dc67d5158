/*
 * Tests the two things that outlive a single call: the port kept for one owner and mode, and the
 * memory of drawings whose outcome is unknown. Both are tried on the mock port, which answers from
 * memory.
 */
import { afterEach, expect, it } from 'vitest'
import { getConsumerSession } from '@/api/consumer-auth'
import { signInAs } from '../../../../tests/support/account-app'
import { createAssetLibraryPort, resetAssetLibraryPort } from './create-asset-library-port'
import type { AssetLibraryRecord } from './asset-records'
import { reconcileUnknownGeneration, rememberUnknownOperation, unknownOperationKeyOf } from './unknown-operations'

// The kept port is module state, so without this the next test could be handed a port from this
// one.
afterEach(resetAssetLibraryPort)

it('keeps one port for one person, and ends it with the session', async () => {
  const port = createAssetLibraryPort('lin', 'mock')
  expect(createAssetLibraryPort('lin', 'mock')).toBe(port)
  const next = createAssetLibraryPort('chen', 'mock')
  // Asking for another owner has disposed the first port, so the old reference rejects.
  await expect(port.get('sample-prop')).rejects.toThrow('预览已结束')
  signInAs('chen')
  getConsumerSession().clearSession()
  await expect(next.get('sample-prop')).rejects.toThrow('预览已结束')
  expect(createAssetLibraryPort('chen').preview).toBe(false)
})

it('shows a drawing as unknown until the asset tells of it', async () => {
  const port = createAssetLibraryPort('lin', 'mock')
  const asset = await port.get('sample-prop')
  const drawnWith = (generation: Partial<AssetLibraryRecord['generation']>): AssetLibraryRecord => ({
    ...asset,
    generation: { operationKey: 'g1', taskId: 't1', state: 'running', ...generation },
  })
  rememberUnknownOperation(port, asset.assetId, 'g1')
  const show = (read: AssetLibraryRecord) => reconcileUnknownGeneration(port, read).generation
  const unknown = { operationKey: 'g1', state: 'unknown', message: '结果待确认' }
  expect(show(asset)).toEqual({ ...unknown, taskId: null })
  // "g0" is another drawing. That it is completed says nothing about "g1", and its task id is not
  // taken over.
  expect(show(drawnWith({ operationKey: 'g0', state: 'completed' }))).toEqual({ ...unknown, taskId: null })
  expect(show(drawnWith({ state: 'unknown' }))).toEqual({ ...unknown, taskId: 't1' })
  expect(show(drawnWith({}))).toMatchObject({ state: 'running' })
  // Has to come last: the running state just shown made the port forget the key.
  expect(unknownOperationKeyOf(port, asset.assetId)).toBeUndefined()
})
