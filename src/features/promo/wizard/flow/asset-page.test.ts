/*
 * Checks that the keeper writes an unchanged page once for each workbench, and writes it again
 * when another workbench takes its place.
 */
import { expect, it, vi } from 'vitest'
import { decodePromoCreation } from '../../creations/creation-record'
import { workspace } from '../../workbench/records/test-records'
import { decodePromoWorkspace } from '../../workbench/records/promo-workspace'
import { createAssetPageKeeper } from './asset-page'
import { createFlowCore } from './flow-core'
import { creation } from '../../creations/test-creation'

it('writes the assets down again after access was lost and given back', () => {
  const { flow } = createFlowCore()
  const openWorkbench = () => ({ rememberAssetPage: vi.fn() })
  const [former, next] = [openWorkbench(), openWorkbench()]
  const production = decodePromoCreation(
    creation({ assembly: { state: 'workbench_ready', issue_code: null, can_retry: false } }),
  )
  // A presented flow with a workspace is needed here, or the keeper would find no page to write
  // and return early.
  const seen = { production, workspace: decodePromoWorkspace(workspace()), stage: 'assets', isPresented: true }
  const keep = createAssetPageKeeper(flow, () => production.id)
  Object.assign(flow, { ...seen, workbench: former })
  keep()
  // Same workbench and same text, so this call must write nothing.
  keep()
  Object.assign(flow, { workbench: next })
  keep()
  expect(former.rememberAssetPage).toHaveBeenCalledTimes(1)
  // Equal call lists prove both the single write and the same page.
  expect(next.rememberAssetPage.mock.calls).toEqual(former.rememberAssetPage.mock.calls)
})
