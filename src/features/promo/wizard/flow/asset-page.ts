import * as v from 'valibot'
import { decodePromoCreation, type PromoCreationRecord } from '../../creations/creation-record'
import { promoPreparationStatus } from '../../creations/preparation'
import { decodePromoWorkspace, type PromoWorkspace } from '../../workbench/records/promo-workspace'
import { isRoundTimedOut } from './billing-texts'
import type { FlowRecord } from './flow-core'
import { phaseOf } from './flow-stages'

const tab = v.picklist([0, 1, 2])
const pageSchema = v.object({
  production: v.unknown(),
  workspace: v.record(v.string(), v.unknown()),
  tab,
  itemRef: v.nullable(v.string()),
  furthestTab: tab,
})

/** The assets as they were last seen on this phone, shown until the server has answered. */
export interface PromoAssetPage {
  production: PromoCreationRecord
  workspace: PromoWorkspace
  tab: number
  itemRef: string | null
  furthestTab: number
}

/** Null when it was never written, or can't be read any more. */
export function readAssetPage(stored: unknown): PromoAssetPage | null {
  const page = v.safeParse(pageSchema, stored)
  if (!page.success) return null
  try {
    return {
      ...page.output,
      production: decodePromoCreation(page.output.production),
      // What was being drawn then is of no interest any more.
      workspace: decodePromoWorkspace({ ...page.output.workspace, operations: [] }),
    }
  } catch {
    return null
  }
}

/** Undefined as long as the last one holds, null when there is nothing to come back to. */
function assetPageOf(flow: Readonly<FlowRecord>): object | null | undefined {
  const { production, workspace, stage, tab: shownTab, itemRef, furthestTab } = flow
  if (!production) return undefined
  const isPast = production.final_delivery !== undefined || phaseOf(stage) !== 'assets'
  if (isPast || promoPreparationStatus(production) !== 'ready' || isRoundTimedOut(production)) return null
  if (!flow.isPresented || stage === 'unplaced' || !workspace) return undefined
  const { requirements, coverage, selected_assets, capabilities, catalog_revision } = workspace
  return {
    production,
    workspace: { requirements, coverage, selected_assets, capabilities, ...(catalog_revision && { catalog_revision }) },
    tab: shownTab,
    itemRef,
    furthestTab,
  }
}

/** Writes it down whenever it has changed, for the production that the workbench belongs to. */
export function createAssetPageKeeper(flow: Readonly<FlowRecord>, boundId: () => string): () => void {
  let kept: { workbench: FlowRecord['workbench']; text: string } | undefined

  return () => {
    const { workbench, production } = flow
    const page = assetPageOf(flow)
    if (!workbench || production?.id !== boundId() || page === undefined) return
    const text = JSON.stringify(page)
    // Another workbench may have been told to forget it.
    if (kept?.workbench === workbench && kept.text === text) return
    kept = { workbench, text }
    workbench.rememberAssetPage(page)
  }
}
