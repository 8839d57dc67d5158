/*
 * Wires the parts of the asset stage together and offers them to the page as one object. The parts
 * share the core, whose assets hold the state, and get each other passed in where they work
 * together. Creation order matters, since most parts take earlier ones as arguments; the one
 * circle, between tiles and preview, is closed by a callback. The part that follows the page comes
 * last, when those it drives exist. State is handed out through refs and computed values, so the
 * page reads plain values that stay reactive.
 */
import { computed, proxyRefs, toRefs, type ShallowUnwrapRef } from 'vue'
import type { PromoAssetTile } from '../../workbench/tiles/asset-tile'
import { createAssetCards } from './asset-cards'
import { createAssetDrafts } from './asset-drafts'
import { createAssetsCore } from './assets-core'
import type { PromoAssetWorkbenchOptions } from './asset-options'
import { createChoiceFollower } from './choice-follower'
import { createCandidateTiles } from './candidate-tiles'
import { createAssetConfirmation } from './confirmation'
import { followPage } from './follow-page'
import { createObjectGeneration } from './generation'
import { createAssetPreview } from './preview'
import { createPreviewFlags } from './preview-flags'
import { createAssetRecovery } from './asset-recovery'
import { restoreConfirmedTile, type AssetConfirmation } from './restored-tile'
import { createUseViewPreview } from './use-view'

/**
 * Unwraps the refs at the top level: a page reads busy, not busy.value. Read members from the
 * object when they are needed, because destructuring takes the value of that moment. Readonly
 * binds the types only and doesn't freeze anything at run time.
 */
const readable = <Members extends object>(members: Members): Readonly<ShallowUnwrapRef<Members>> => proxyRefs(members)

export type PromoAssetWorkbench = ReturnType<typeof usePromoAssetWorkbench>

/**
 * Works on one prop or scene at a time: shows its candidates, has others drawn, and lets one of them be chosen. Choices stay on
 * the phone until the page sends them all together.
 */
export function usePromoAssetWorkbench(options: PromoAssetWorkbenchOptions) {
  const core = createAssetsCore(options)
  const { assets } = core
  // The tiles need the preview, which in turn needs the tiles. The arrow looks preview up when it
  // is called, so createCandidateTiles must not call it while it is still setting up: the constant
  // has no value yet and reading it would throw.
  const tiles = createCandidateTiles(options, core, { reconcilePreview: (context) => preview.reconcile(context) })
  const preview = createAssetPreview(options, core, tiles)
  const flags = createPreviewFlags(options, core, tiles)
  const cards = createAssetCards(options, core, tiles)
  // Passed as a function, so that the generation sees the card state of the moment it asks, not
  // that of its creation.
  const hasCardState = (): boolean => cards.current.value !== null
  const generation = createObjectGeneration(options, core, { tiles, preview, hasCardState })
  // Taken from the generation for the confirmation, which is why the generation has to be created
  // first.
  const { prepareCandidates } = generation
  const confirmation = createAssetConfirmation(options, core, { tiles, preview, flags, cards, prepareCandidates })
  const uses = createChoiceFollower(options, core, { tiles, preview, cards })
  // The recovery is given the function that shows an earlier view, so it can bring that view back
  // without knowing how its images are read.
  const recovery = createAssetRecovery(options, core, preview, createUseViewPreview(options, core, preview))
  const drafts = createAssetDrafts(options, core)
  followPage(options, core, { tiles, preview, generation, uses, drafts, followDrawing: confirmation.followDrawing })

  // Makes a ref for each field that stays tied to the assets. Passing assets.tiles itself would
  // hand out the value of this moment, and later changes would not reach the page.
  const shown = toRefs(assets)
  return readable({
    tiles: shown.tiles,
    listState: shown.listState,
    moreState: shown.moreState,
    cursor: shown.cursor,
    busy: shown.isBusy,
    pending: shown.isPending,
    recoveryPaused: shown.isPaused,
    error: shown.error,
    choices: tiles.choices,
    confirmed: tiles.confirmed,
    refresh: tiles.refresh,

    draft: shown.description,
    formDraft: drafts.form,
    rememberDescription: drafts.rememberDescription,
    rememberForm: drafts.rememberForm,

    preview: shown.preview,
    imageReady: computed(flags.isReady),
    canCheckImage: computed(flags.canCheck),
    anotherUsePending: computed(confirmation.isAnotherUsePending),
    open: preview.open,
    close: preview.close,
    imageLoaded: preview.imageLoaded,
    recoverView: preview.recoverView,
    confirm: confirmation.confirm,
    /** After a restart: the tile of what was chosen before. Throws when its picture can't be read. */
    async restoreConfirmationTile(choice: AssetConfirmation, isCurrent: () => boolean): Promise<PromoAssetTile | null> {
      const workbench = options.controller()
      // Null without a controller or when the caller has already moved on. The list of tiles is
      // taken as it is at the call, and isCurrent goes along to be asked again after the reads.
      return workbench && isCurrent()
        ? restoreConfirmedTile(choice, { workbench, tiles: assets.tiles, isCurrent })
        : null
    },

    generate: generation.generate,
    resumeGeneration: generation.resume,
    generationPhase: generation.phase,
    dismissGeneration: generation.dismiss,
    activeGeneration: generation.active,
    openActiveGeneration: generation.openActive,
    useOnCreate: generation.useOnCreate,
    previewGenerationPending: computed(confirmation.isGenerationPending),

    cardState: cards.current,
    cardChoice: cards.choice,
    statusForCard: cards.stateOf,
    hasCardWork: cards.hasWork,
    retryCard: uses.retryCard,
    confirmationState: shown.confirmationState,
    confirmationSlow: uses.isSlow,
    retryUnverifiedUse: computed(recovery.isUseUnverified),
    /** Its creator wants to go on with what was interrupted. */
    recover: recovery.recover,
    /** Only looks how far it is. */
    checkPending: recovery.check,
  })
}
