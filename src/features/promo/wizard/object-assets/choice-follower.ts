/*
 * Turns what the server reports about the use of a picture into state of the page. Reports come in
 * through apply, either from a caller or from the polling loop that watchSync starts and stops.
 * apply records the state and, once a use has ended, fails or closes the matching preview and may
 * keep the choice as a fact of the candidate tiles. The loop and the slowness timer live in the
 * closure and end with the Vue scope, so the follower has to be created inside one.
 */
import { onScopeDispose, shallowRef, watch } from 'vue'
import type { PromoAssetWorkbenchApi } from '../../workbench/api/create-asset-workbench-api'
import type { PromoAssetUse } from '../../workbench/records/asset-use'
import type { PromoOperation } from '../../workbench/records/operation'
import { sameTileMedia, type PromoAssetTile } from '../../workbench/tiles/asset-tile'
import { generationTiles } from '../../workbench/tiles/build-tiles'
import type { PromoStageRequirement } from '../../workbench/tiles/stage-requirement'
import { toPromoWorkbenchError } from '../../workbench/workbench-error'
import type { AssetCards } from './asset-cards'
import type { AssetsCore, AssetsOf } from './assets-core'
import type { PromoAssetWorkbenchOptions } from './asset-options'
import type { CandidateTiles } from './candidate-tiles'
import type { AssetPreview } from './preview'

type Own = 'useStates' | 'confirmationState' | 'unverifiedUseKey'

interface UsesParts {
  tiles: CandidateTiles
  preview: AssetPreview
  cards: AssetCards
}

const SYNC_MS = 3000
const LONGEST_SYNC_MS = 30_000
const SLOW_AFTER_MS = 8000

/**
 * Both outcomes are final for a use, taken or released; an undefined state counts as still open.
 */
const hasEnded = (state: PromoAssetUse['state'] | undefined): boolean => state === 'completed' || state === 'unbound'

export type ChoiceFollower = ReturnType<typeof createChoiceFollower>

/** Follows what becomes of choices at the server. */
export function createChoiceFollower(
  options: PromoAssetWorkbenchOptions,
  core: AssetsCore,
  { tiles, preview, cards }: UsesParts,
) {
  const assets: AssetsOf<Own> = core.assets
  const isSlow = shallowRef(false)

  /** The picture that an operation has drawn for its own use. */
  function drawnTile(operation: PromoOperation, requirement: PromoStageRequirement): PromoAssetTile | undefined {
    // Only a single candidate tells without doubt which picture was drawn. With none or several,
    // drawn stays undefined and so does the result. A listed tile of the same key and media is
    // preferred to the one built here.
    const [drawn] = operation.candidates.length === 1 ? generationTiles([operation], requirement) : []
    const listed = options.prepared()?.context(requirement.id)?.tiles ?? assets.tiles
    return listed.find((tile) => drawn && tile.key === drawn.key && sameTileMedia(tile, drawn)) ?? drawn
  }

  function noteChoice(use: PromoAssetUse, tile: PromoAssetTile, id: string, shownUrl = ''): void {
    const { binding_revision: revision, library_version: version } = use
    const known = Math.max(
      tiles.coverage.value.get(id)?.binding_revision ?? 0,
      assets.selectionFacts.get(id)?.revision ?? 0,
    )
    // An older report must not overwrite a newer choice: with a known revision of 5, a use at 4 is
    // dropped, while 5 or 6 is taken. Without coverage or fact the known revision is 0.
    if (revision === null || !version || revision < known) return
    const selection = { requirement_id: id, binding_revision: revision, library_version: version, media: tile.media }
    tiles.setFact(id, { tile: { ...tile, selection, thumbnail: tile.thumbnail || shownUrl }, revision })
  }

  /** Gives whether it is news. */
  function note(use: PromoAssetUse, isElsewhere: boolean, isOwn: boolean): boolean {
    // An automatic use for an asset that isn't on the screen leaves the confirmation state of the
    // visible one alone.
    if (!isElsewhere) {
      assets.unverifiedUseKey = ''
      assets.confirmationState = use.state
    }
    if (!isOwn) return true
    // Polling brings the same state again and again. Giving false here stops apply, so confirmed()
    // and progress() don't run anew in every round.
    if (assets.useStates.get(use.operation_key) === use.state) return false
    assets.useStates = new Map([...assets.useStates, [use.operation_key, use.state]])
    return true
  }

  function apply(use: PromoAssetUse): void {
    if (!core.isMounted() || !options.active()) return
    const id = use.requirement_id ?? ''
    const kind = options.workspace()?.requirements.find((one) => one.requirement_id === id)?.kind
    const isObject = kind === 'prop' || kind === 'scene'
    const isAutomatic = isObject && tiles.canUseByItself()
    const current = options.requirement()
    const automatic = cards.automatic.value.get(id)
    const operation = automatic?.operation_key === use.operation_key ? automatic : undefined
    // note comes first in the condition because it also records: states that haven't ended must
    // still reach confirmationState and useStates before apply leaves.
    if (!note(use, isAutomatic && current?.id !== id, operation !== undefined) || !hasEnded(use.state)) return

    const shown = assets.preview?.view?.view_ref === use.view_ref ? assets.preview : null
    if (use.state === 'unbound') {
      if (shown) preview.change({ phase: 'failed', message: '' })
    } else {
      // For an asset that isn't on the screen the requirement is looked up only if the use belongs
      // to the automatic operation of its card.
      const listed = current?.id === id ? current : operation && options.prepared()?.context(id)?.requirement
      const requirement = shown?.requirement ?? listed
      const tile = shown?.tile ?? (requirement && operation && drawnTile(operation, requirement))
      if (requirement && tile) noteChoice(use, tile, requirement.id, shown?.images[0]?.url)
      if (shown) preview.close()
      options.confirmed()
      if (!isObject) core.say('已确认使用')
    }
    // Reached for unbound uses as well as completed ones, since both end an automatic step.
    if (isAutomatic) void options.progress()
  }

  function mustSync(): boolean {
    if (!options.active() || !tiles.canUseByItself()) return false
    const isOpen = assets.assetUses.some(({ state, requirementId, intent }) => {
      const operation = cards.automatic.value.get(requirementId)
      const isOwn = operation?.operation_key === intent.command.operation_key
      // A blocked use needs no polling, unless the card already shows its own operation as ended:
      // then the two disagree, and another round is wanted.
      return state !== 'blocked' || (isOwn && hasEnded(operation?.use_state))
    })
    return isOpen || cards.isAnyPending.value
  }

  /** Asks the server until it has settled the uses. Gives the way to stop. */
  function startSync(workbench: PromoAssetWorkbenchApi): () => void {
    let timer: ReturnType<typeof setTimeout>
    let isRunning = true
    let delayMs = SYNC_MS
    // A timeout set after each round, not an interval, so that a slow answer never overlaps with
    // the next request of the same loop.
    const schedule = (): void => void (timer = setTimeout(() => void sync(), delayMs))
    async function sync(): Promise<void> {
      try {
        const uses = await workbench.syncAssetUses()
        // The loop was stopped while the request was under way, so its answer may belong to a
        // former workbench and is dropped.
        if (!isRunning) return
        for (const use of uses) {
          if (cards.automatic.value.get(use.requirement_id ?? '')?.operation_key === use.operation_key) apply(use)
        }
        delayMs = SYNC_MS
      } catch (failure) {
        if (!isRunning) return
        // Leaves without scheduling, which ends the loop. Other failures stay silent and are tried
        // again.
        if (toPromoWorkbenchError(failure).kind === 'forbidden') return core.report(failure)
        // Failures in a row stretch the wait from 3 s to 6, 12, 24 and then 30 s, where it stays;
        // a round that succeeds sets it back to 3 s.
        delayMs = Math.min(delayMs * 2, LONGEST_SYNC_MS)
      }
      if (isRunning) schedule()
    }
    schedule()
    return () => {
      isRunning = false
      clearTimeout(timer)
    }
  }

  let stopSync = (): void => {}
  let slowTimer: ReturnType<typeof setTimeout> | undefined
  onScopeDispose(() => {
    stopSync()
    clearTimeout(slowTimer)
  })

  return {
    apply,
    isSlow,
    watchSync(): void {
      watch(
        [options.controller, mustSync],
        ([workbench, isNeeded]) => {
          stopSync()
          stopSync = workbench && isNeeded ? startSync(workbench) : () => {}
        },
        { immediate: true },
      )
    },
    watchSlowness(): void {
      watch([() => assets.isPending, options.active], ([isPending, isActive]) => {
        // Every change of either value starts the 8 seconds afresh and takes back an earlier
        // verdict of slowness.
        clearTimeout(slowTimer)
        isSlow.value = false
        if (isPending && isActive) slowTimer = setTimeout(() => (isSlow.value = true), SLOW_AFTER_MS)
      })
    },
    /** Forgets what belongs to another production. */
    begin(workbench: PromoAssetWorkbenchApi | null): void {
      const state = workbench?.confirmationSnapshot()?.state
      const isUse = state === 'pending' || state === 'blocked' || state === 'completed' || state === 'unbound'
      assets.confirmationState = isUse ? state : 'idle'
      assets.useStates = new Map()
    },
    async retryCard(): Promise<void> {
      const [workbench, id] = [options.controller(), options.requirement()?.id]
      if (!workbench || !id || cards.current.value === null) return
      const isCurrent = () => options.controller() === workbench && options.active() && options.requirement()?.id === id
      try {
        // Uses are synced first only when none is listed for this asset; the card is checked in
        // either case.
        if (!assets.assetUses.some(({ requirementId }) => requirementId === id)) await workbench.syncAssetUses()
        await workbench.checkCardUse(id, true)
      } catch (failure) {
        if (isCurrent()) core.report(failure)
      }
    },
  }
}
