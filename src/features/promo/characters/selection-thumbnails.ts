/*
 * Keeps picture URLs by view and asset, and fills them by reading the periods of a person view. A
 * load takes the view on the screen if it is the right one or reads it, checks it against the
 * receipt, and then reads its periods side by side. Whether the order is still current is asked
 * again after each wait, so a stale one writes nothing.
 */
import { shallowRef } from 'vue'
import { isAccessDenied } from '../workbench/workbench-error'
import type { PromoSelectedAsset } from '../workbench/records/promo-workspace'
import type { IsCurrent } from './person-currency'
import type { PersonReads } from './person-reads'
import type { PersonRoleReceipt, PersonUseView, PersonViewPeriod } from './person-records'
import { viewAssetKey, viewPeriodMatchesAsset } from './role-binding'
import type { ReadPriority } from './read-queue'

export interface ThumbnailOrder {
  viewRef: string
  receipt: PersonRoleReceipt
  assets: readonly PromoSelectedAsset[]
  priority: ReadPriority
  isCurrent: IsCurrent
}

export type SelectionThumbnails = ReturnType<typeof createSelectionThumbnails>

/** The small pictures of the persons who were chosen for roles. */
export function createSelectionThumbnails(reads: PersonReads, shownView: () => PersonUseView | undefined) {
  const thumbnails = shallowRef<Readonly<Record<string, string>>>({})

  const find = (viewRef: string, asset: PromoSelectedAsset): string =>
    thumbnails.value[viewAssetKey(viewRef, asset)] ?? ''

  async function readPeriod(view: PersonUseView, period: PersonViewPeriod, order: ThumbnailOrder): Promise<void> {
    const [medium] = period.media
    // Assets that have a picture already are skipped. One period may match several assets, and
    // then a single read of its first medium fills them all.
    const assets = order.assets.filter((asset) => !find(view.view_ref, asset) && viewPeriodMatchesAsset(asset, period))
    if (!medium || assets.length === 0) return
    const reading = reads.viewImage(view.view_ref, period.period_id, medium, 'thumbnail', order.priority)
    const url = await orNothing(reading)
    // An unreadable picture isn't stored, so a later load tries it again.
    if (!url || !order.isCurrent()) return
    const found = assets.map((asset) => [viewAssetKey(view.view_ref, asset), url] as const)
    // The current value is spread after the wait, so periods that finish side by side keep each
    // other's entries. A shallow ref needs the new object to notice the change.
    thumbnails.value = { ...thumbnails.value, ...Object.fromEntries(found) }
  }

  return {
    find,
    async load(order: ThumbnailOrder): Promise<void> {
      const { viewRef, receipt, assets, priority, isCurrent } = order
      // An empty list of assets ends here too, since every is true for it.
      if (!isCurrent() || assets.every((asset) => find(viewRef, asset))) return
      const shown = shownView()
      const view = shown?.view_ref === viewRef ? shown : await reads.view(viewRef, priority, true)
      if (!isCurrent()) return
      const isOfRole =
        view.view_ref === viewRef && view.person_id === receipt.person_id && view.role_id === receipt.role_id
      // A view that belongs to another person or role fails the whole load before a picture of it
      // can be stored.
      if (!isOfRole) throw new Error('person view of another role')
      await Promise.all(view.periods.map((period) => readPeriod(view, period, order)))
    },
    reset: (): void => void (thumbnails.value = {}),
  }
}

/** A picture that can't be read costs only itself. */
export async function orNothing(reading: Promise<string>): Promise<string> {
  try {
    return await reading
  } catch (failure) {
    // A denied access goes through and rejects the whole load, unlike other failures, which become
    // an empty string.
    if (isAccessDenied(failure)) throw failure
    return ''
  }
}
