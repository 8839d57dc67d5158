/*
 * Loads and looks up the small pictures for roles that have a selection, on top of a thumbnail
 * store that it is given. A load is tied to the selection held when it began, so a failure that
 * arrives after the role has changed is dropped. Background loading hands failures to revoke, and
 * preparing one role turns them into a boolean as well. Finding a face and building the tiles
 * start no reads and use what has arrived so far.
 */
import { requirementAgeStage } from '../workbench/requirement-rules'
import type { PromoAssetTile } from '../workbench/tiles/asset-tile'
import type { PersonCatalogue } from './person-catalogue'
import type { IsCurrent, PersonCurrency } from './person-currency'
import { looksOfRole } from './person-periods'
import type { ReadPriority } from './read-queue'
import { isSameSelection, selectedLooks, type RoleSelections } from './role-selections'
import type { SelectionThumbnails } from './selection-thumbnails'

interface RoleThumbnailOptions {
  currency: PersonCurrency
  selections: RoleSelections
  thumbnails: SelectionThumbnails
  catalogue: PersonCatalogue
  role(): { entityRef: string } | null
  isPresented(): boolean
  revoke(failure: unknown): boolean
}

/** The faces of those who have a role already. */
export function createRoleThumbnails(options: RoleThumbnailOptions) {
  const { currency, selections, thumbnails, catalogue, revoke } = options

  // The selection is taken at the time of the call, so this has to run before anything is awaited.
  // A recomputed entry with the same view and bindings still counts, and a role that had nobody
  // stops being current once it gets somebody.
  function follow(roleId: string, isWanted: IsCurrent): IsCurrent {
    const selection = selections.of(roleId)
    return () => isWanted() && isSameSelection(selections.of(roleId), selection)
  }

  async function load(roleId: string, priority: ReadPriority, isWanted: IsCurrent): Promise<void> {
    const selection = selections.of(roleId)
    if (!selection) return
    const { use, receipt } = selection
    const isCurrent = follow(roleId, isWanted)
    try {
      await thumbnails.load({ viewRef: use.view_ref, receipt, assets: selectedLooks(selection), priority, isCurrent })
    } catch (failure) {
      // A failure of a stale load is swallowed, and the promise then resolves as if all went well.
      // Callers must ask isCurrent themselves afterwards, as prepare does.
      if (isCurrent()) throw failure
    }
  }

  return {
    load,
    /** The face of a role at one age. */
    find(roleId: string, label: string): string | undefined {
      const selection = selections.of(roleId)
      const look = looksOfRole(selection?.workspace.requirements ?? [], roleId).find(
        (one) => requirementAgeStage(one) === label,
      )
      const asset = selection && selectedLooks(selection).find((one) => one.requirement_id === look?.requirement_id)
      // Undefined means that no look was chosen for this age, while an empty string means that its
      // picture hasn't been read.
      return selection && asset && thumbnails.find(selection.use.view_ref, asset)
    },
    /** Those of the character on the screen come first. */
    loadAll(): void {
      if (!currency.client() || !options.isPresented()) return
      const isCurrent = currency.capture('active')
      const shown = options.role()?.entityRef
      for (const roleId of Object.keys(selections.selections.value)) {
        // The loads aren't awaited, and each has its own catch, so one failing role doesn't stop
        // the others.
        load(roleId, roleId === shown ? 'selected' : 'background', isCurrent).catch(
          (failure: unknown) => void (isCurrent() && revoke(failure)),
        )
      }
    },
    /** False when something else is shown by now, or a picture can't be read. */
    async prepare(roleId: string, isWanted: IsCurrent = () => true): Promise<boolean> {
      const isActive = currency.capture('active')
      const isCurrent = follow(roleId, () => isActive() && isWanted())
      try {
        await load(roleId, 'selected', isCurrent)
        // A role without a selection reads nothing and still gives true here, as long as that
        // hasn't changed meanwhile.
        return isCurrent()
      } catch (failure) {
        if (isActive()) revoke(failure)
        return false
      }
    },
    /** The chosen person for each requirement, as the wizard shows them. */
    tiles(): Record<string, PromoAssetTile> {
      const tiles = Object.values(selections.selections.value).flatMap((selection) => {
        const { use, receipt } = selection
        const { person_id: personId } = receipt
        // The pairs are keyed by requirement, so one person gives as many tiles as there are
        // chosen looks, and these share a key.
        return selectedLooks(selection).map((asset): [string, PromoAssetTile] => [
          asset.requirement_id,
          {
            key: `person-${personId}`,
            requirementId: asset.requirement_id,
            origin: 'library',
            state: 'ready',
            name: catalogue.find(personId)?.display_name ?? '人物',
            thumbnail: thumbnails.find(use.view_ref, asset),
            media: asset.media,
            selection: asset,
          },
        ])
      })
      return Object.fromEntries(tiles)
    },
  }
}
