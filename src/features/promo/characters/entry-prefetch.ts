/*
 * Reads the first page of persons and the entry summary side by side, gives both promises to the
 * entry as a seed for its display, and then warms pictures from the same answers. start is the way
 * in; the check it builds for its run guards the steps after the wait and is what isCurrent
 * answers with. Failures reach revoke only while that run still holds.
 */
import { decodePromoSelectedAssets } from '../workbench/records/promo-workspace'
import { latestCompletedGenerations } from './generated-persons'
import { buildPersonLibraryItems } from './library-items'
import { turnsOf } from './operation-turns'
import type { PersonCovers } from './person-covers'
import type { IsCurrent, PersonCurrency } from './person-currency'
import type { PersonEntry } from './person-entry'
import type { PersonEntrySummary, PersonPage } from './person-records'
import { STRIP_STEP } from './person-strip'
import { roleReceiptOf } from './role-binding'
import type { SelectionThumbnails } from './selection-thumbnails'

interface PrefetchOptions {
  currency: PersonCurrency
  entry: PersonEntry
  covers: PersonCovers
  thumbnails: SelectionThumbnails
  /** Persons are read already, or were. */
  isUnderWay(): boolean
  revoke(failure: unknown): boolean
}

/**
 * Without a scope revision in the summary no picture is warmed, though the seeded display stays.
 */
const isNewForm = (summary: PersonEntrySummary): boolean => summary.scope_revision !== undefined
const isCurrentChoice = ({ binding_state: state }: { binding_state?: string }): boolean => state === 'current'

/** Asks for persons while the wizard still reads its own entry, so that it needn't wait for them afterwards. */
export function createEntryPrefetch(options: PrefetchOptions) {
  const { currency, entry, covers, thumbnails } = options
  let isCurrent: IsCurrent | undefined

  async function warmRole(summary: PersonEntrySummary, roleId: string, isWanted: IsCurrent): Promise<void> {
    const use = summary.items.find((one) => isCurrentChoice(one) && roleReceiptOf(one)?.role_id === roleId)
    const receipt = use && roleReceiptOf(use)
    if (!use || !receipt) return
    const assets = decodePromoSelectedAssets(use.current_bindings).filter((asset) => asset.media.length > 0)
    await thumbnails.load({ viewRef: use.view_ref, receipt, assets, priority: 'selected', isCurrent: isWanted })
  }

  async function warmFaces(page: PersonPage, { items, sequence }: PersonEntrySummary): Promise<void> {
    const generations = latestCompletedGenerations(items, turnsOf(sequence))
    // Only the order of the strip matters here, so thumbnails and selection stay empty. It is cut
    // again because drawn persons may add to a page that was already limited.
    const first = buildPersonLibraryItems(page.items, generations, {}, {}, '').slice(0, STRIP_STEP)
    await Promise.all(
      first.map((item) =>
        covers.warm(
          item,
          page.items.find((person) => person.person_id === item.person_id),
          generations.get(item.person_id),
        ),
      ),
    )
  }

  return {
    /** While it holds, persons may be read although nothing is shown yet. */
    isCurrent: (): boolean => isCurrent?.() ?? false,
    // Ends what isCurrent reports; a run under way goes on by its own check.
    drop: (): void => void (isCurrent = undefined),
    start(isWanted: IsCurrent, roleId?: string): void {
      const client = currency.anyClient()
      if (!client || !isWanted() || entry.hasDisplay() || options.isUnderWay()) return
      client.check()
      const holds = currency.captureEarly('active')
      // A new function for each run, so it also serves as the run's identity at the end.
      const own = (): boolean => isWanted() && holds()
      isCurrent = own
      const persons = client.api.persons({ limit: STRIP_STEP })
      const summary = entry.readSummary(client.api)
      // Seeded before either answer is there, so the display can wait for these requests instead
      // of sending its own.
      entry.seedDisplay(persons, summary)

      const warm = async (): Promise<void> => {
        const [page, told] = await Promise.all([persons, summary])
        if (!own() || !isNewForm(told)) return
        // With a role, its chosen pictures and the faces load together. Without one, faces are
        // warmed only if no item has a current binding.
        if (roleId) await Promise.all([warmRole(told, roleId, own), warmFaces(page, told)])
        else if (!told.items.some(isCurrentChoice)) await warmFaces(page, told)
      }
      warm()
        // A missing picture is read again when it is needed.
        .catch((failure: unknown) => void (own() && options.revoke(failure)))
        .finally(() => {
          // Clears only its own mark: an older run that ends late must not wipe out a newer one.
          if (isCurrent === own) isCurrent = undefined
        })
    },
  }
}
