/*
 * Compares each new state of the page with what is already prepared and decides which contexts
 * survive. A stamp for each requirement settles it: the same stamp keeps the context with its
 * panels and running jobs, a different one gives a new context that still shows the old tiles. A
 * change in the workspace's requirements clears contexts and images alike. The page is told only
 * when a context was added, replaced or removed.
 */
import type { PromoWorkspace } from '../../workbench/records/promo-workspace'
import { carryTileImages } from '../../workbench/tiles/asset-tile'
import { selectedAssetTile } from '../../workbench/tiles/build-tiles'
import type { PromoStageRequirement } from '../../workbench/tiles/stage-requirement'
import type { AssetPreparationCore } from './asset-preparation-core'
import { createStamps } from './preparation-stamp'
import type { PromoConfirmationPanel, PromoPreparationContext, PromoPreparationState } from './preparation-types'

/** They are out of date for good, also when everything is again as it was when they were made. */
const asBrowsed = (previews: Map<string, PromoConfirmationPanel>) =>
  new Map([...previews].map(([key, panel]) => [key, { ...panel, mode: 'browse' as const, fingerprint: '' }]))

/** What was prepared earlier stays in sight until it is prepared anew. */
function createContext(
  { workspace, seedPages }: PromoPreparationState,
  requirement: PromoStageRequirement,
  stamp: string,
  old: PromoPreparationContext | undefined,
  hasCatalogChanged: boolean,
): PromoPreparationContext {
  const selected = selectedAssetTile(workspace, requirement)
  // A changed catalog makes the page and its used cursors worthless, while the old tiles may stay
  // in sight until new ones arrive.
  const kept = hasCatalogChanged ? undefined : old
  return {
    requirement,
    stamp,
    state: 'loading',
    displayState: {
      state: 'loading',
      tiles: old?.displayState.tiles ?? [],
      selected: selected && carryTileImages(selected, old?.displayState.selected),
      more: false,
      moreState: null,
      error: null,
    },
    retainedDisplay: old !== undefined && (old.retainedDisplay || old.displayState.state === 'ready'),
    previews: asBrowsed(old?.previews ?? new Map()),
    error: null,
    page: kept?.page ?? seedPages?.get(requirement.id) ?? null,
    usedCursors: new Set(kept?.usedCursors),
    attempts: 0,
    jobs: new Map(),
  }
}

/**
 * The two kinds of revision sit in different places so that they cannot be mistaken for each
 * other: catalog revision 3 gives `[3,null]`, entry revision 3 gives `[null,3]`. The entry
 * revision counts only when the workspace has no catalog revision.
 */
const catalogOf = ({ catalog_revision: revision }: PromoWorkspace, entryRevision = 0): string =>
  JSON.stringify(revision === undefined ? [null, entryRevision] : [revision, null])

/** Takes over what the page knows, and begins anew with every requirement for which something has changed. */
export function createObserver(core: AssetPreparationCore) {
  const { contexts, images, dependencies } = core
  let identity = ''
  let catalog = ''

  function dropOthers(requirements: readonly PromoStageRequirement[]): void {
    const ids = new Set(requirements.map(({ id }) => id))
    for (const id of contexts.keys()) if (!ids.has(id)) contexts.delete(id)
  }

  function seed(context: PromoPreparationContext, { seedPages }: PromoPreparationState): void {
    // A seed page that comes late is taken only while nothing else has filled the row or is about
    // to.
    const isWaiting = !context.page && !context.displayRequest && context.displayState.state !== 'ready'
    if (isWaiting) context.page = seedPages?.get(context.requirement.id) ?? null
  }

  return {
    /** Differs when other requirements than before are needed. */
    identity: () => identity,
    observe(state: PromoPreparationState): void {
      core.guard()
      const { workspace, requirements, entryRevision } = state
      // Counted before anything is removed, so that going from three contexts to two is reported
      // even if the two are unchanged.
      const before = contexts.size
      const nextIdentity = JSON.stringify(workspace.requirements)
      if (identity && identity !== nextIdentity) {
        images.clear()
        contexts.clear()
      }
      const nextCatalog = catalogOf(workspace, entryRevision)
      const hasCatalogChanged = catalog !== nextCatalog
      ;[identity, catalog] = [nextIdentity, nextCatalog]
      // The core must hold the new state before it is asked about a pending operation for the
      // stamps below.
      core.observe(state)
      dropOthers(requirements)

      let hasChanged = contexts.size < before
      const stampOf = createStamps(state, core.hasPendingOperation())
      for (const requirement of requirements) {
        const old = contexts.get(requirement.id)
        const stamp = stampOf(requirement)
        if (old?.stamp === stamp) {
          seed(old, state)
          continue
        }
        // Replacing the entry also makes running jobs of the old context stale; they check for
        // that before they store a panel.
        contexts.set(requirement.id, createContext(state, requirement, stamp, old, hasCatalogChanged))
        hasChanged = true
      }
      if (hasChanged) dependencies.changed()
    },
  }
}
