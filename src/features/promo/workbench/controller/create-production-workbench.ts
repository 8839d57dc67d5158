/*
 * Builds the workbench of one production from smaller makers and returns their methods as one flat
 * object. The journal comes first because inputs lean on its checks; both then go into a core,
 * with the caches, listeners and saved views, which operations, recovery, uses, reads, pictures
 * and batch share. Commands that change something go through operations.start under an action
 * name, while drafts and local confirmations come straight from inputs. After dispose the journal
 * is closed, and whatever asks assertCurrent throws.
 */
import { createListeners } from '@/lib/listeners'
import type { PromoAssetUse, PromoSelection, PromoUseView } from '../records/asset-use'
import type { PromoOperation } from '../records/operation'
import { createAssetUses } from './asset-uses'
import { createBatchConfirmation } from './batch-confirmation'
import { createWorkbenchInputs, type InputsDependencies } from './inputs'
import { createWorkbenchJournal, type JournalDependencies } from './journal'
import { createWorkbenchOperations } from './operations'
import { createPictureReads } from './pictures'
import { createWorkbenchReads } from './reads'
import { createWorkbenchRecovery } from './workbench-recovery'
import type { PromoPreparedPackage, PromoSavedCandidate } from './replies'
import { createViewCaches } from './view-caches'
import type { PromoWorkbenchApi, WorkbenchCore } from './workbench-core'

export interface PromoWorkbenchDependencies extends JournalDependencies, InputsDependencies {
  api: PromoWorkbenchApi
}

/**
 * The assets of one production: what is needed, what was made, chosen and confirmed. Each change is written down
 * before it is sent, and looked up when its answer was lost.
 */
export function createPromoProductionWorkbench(productionId: string, { api, ...kept }: PromoWorkbenchDependencies) {
  const journal = createWorkbenchJournal(productionId, kept)
  const inputs = createWorkbenchInputs(journal, kept)
  const caches = createViewCaches()
  const useListeners = createListeners<[use: PromoAssetUse]>()
  // The save_to_personal_library flag of each remembered view, by view_ref. It lives in memory
  // only, so a new workbench starts with an empty map.
  const savedViews = new Map<string, boolean>()

  function rememberView(view: PromoUseView, isShown = false): void {
    // Set before keepView, which writes to storage and may throw: the flag is then known all the
    // same.
    savedViews.set(view.view_ref, view.save_to_personal_library)
    if (isShown) inputs.keepView(view)
  }

  const core: WorkbenchCore = { api, journal, inputs, caches, useListeners, savedViews, rememberView }
  const operations = createWorkbenchOperations(core)
  const recovery = createWorkbenchRecovery(core, operations)
  const uses = createAssetUses(core)
  const batch = createBatchConfirmation(core)
  // Picked out by name, so that findView, dropView, keepBatch and finishBatch stay inside the
  // core. The methods are closures that don't use "this", so they work apart from their object.
  const {
    inputDraft,
    rememberInput,
    rememberForm,
    rememberGeneratedChoice,
    rememberDrawing,
    flushInputs,
    inputWarning,
    localConfirmations,
    updateLocalConfirmation,
    dropLocalConfirmations,
    clearLocalConfirmations,
  } = inputs

  return {
    assertCurrent: journal.assertCurrent,
    key: journal.key,
    confirmationSnapshot: journal.confirmationSnapshot,
    subscribeRecovery: journal.subscribeRecovery,
    // A copy, since the journal hands out its own record, and a caller who altered that would
    // alter what a later write stores.
    pending: () => structuredClone(journal.pending()),

    // The result of start is cast to fit the action. The cast vouches for that pair, so action and
    // type must change together.
    generate: (command: object) => operations.start({ action: 'generate', command }) as Promise<PromoOperation>,
    save: (command: object) => operations.start({ action: 'save', command }) as Promise<PromoSavedCandidate>,
    prepare: (command: object) => operations.start({ action: 'prepare', command }) as Promise<PromoPreparedPackage>,
    resume: (command: object) => operations.start({ action: 'resume', command }) as Promise<PromoOperation>,
    select: (command: object, kind: 'confirm' | 'bind' = 'confirm') =>
      operations.start({ action: 'select', command, kind }) as Promise<PromoSelection>,
    handoff: (command: object) => operations.start({ action: 'handoff', command }) as Promise<PromoSelection>,
    confirmUse: (command: object) => operations.start({ action: 'use', command }) as Promise<PromoAssetUse>,
    generation: operations.generation,

    ...recovery,
    ...uses,
    // Its reading of a workspace takes the place of the one that only looks at uses.
    ...createWorkbenchReads(core, operations, uses),
    ...createPictureReads(core),
    ...batch,
    inputDraft,
    rememberInput,
    rememberForm,
    rememberGeneratedChoice,
    rememberDrawing,
    flushInputs,
    inputWarning,
    localConfirmations,
    updateLocalConfirmation,
    dropLocalConfirmations,
    clearLocalConfirmations,

    /** What was written down stays for the next visit. */
    dispose(): void {
      // Closed first, so that whatever is still under way meets a closed journal at its next
      // assertCurrent.
      journal.close()
      useListeners.clear()
      caches.drop()
    },
  }
}
