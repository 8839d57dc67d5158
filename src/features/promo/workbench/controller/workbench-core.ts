import type { Listeners } from '@/lib/listeners'
import type { PromoWorkbenchEndpoints } from '../api/endpoints'
import type { PromoAssetUse, PromoUseView } from '../records/asset-use'
import type { WorkbenchInputs } from './inputs'
import type { WorkbenchJournal } from './journal'
import type { ViewCaches } from './view-caches'

/** Some servers don't know these yet. */
type LaterEndpoint =
  | 'preparationSnapshot'
  | 'prepareSnapshot'
  | 'entry'
  | 'confirmAssetSnapshot'
  | 'currentAssetSnapshot'
  | 'assetSnapshotHandoff'

export type PromoWorkbenchApi = Omit<PromoWorkbenchEndpoints, LaterEndpoint> &
  Partial<Pick<PromoWorkbenchEndpoints, LaterEndpoint>>

/** What all parts of the workbench share. */
export interface WorkbenchCore {
  api: PromoWorkbenchApi
  journal: WorkbenchJournal
  inputs: WorkbenchInputs
  caches: ViewCaches
  useListeners: Listeners<[use: PromoAssetUse]>
  /** Whether a view's picture is to be in the library once it is used. */
  savedViews: Map<string, boolean>
  /** Every view that is read or prepared passes here. */
  rememberView(view: PromoUseView, isShown?: boolean): void
}

/** Waits for an answer, which counts only while the workbench is still open. */
export async function whileOpen<T>({ journal }: Pick<WorkbenchCore, 'journal'>, reply: Promise<T>): Promise<T> {
  const answer = await reply
  journal.assertCurrent()
  return answer
}
