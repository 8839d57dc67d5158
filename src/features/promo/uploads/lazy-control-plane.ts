/*
 * Offers the whole control plane at once while its code is still to be loaded: each method waits
 * for one shared promise of the real object and hands its arguments on. The import above is of a
 * type alone, so it loads nothing by itself.
 */
import type { ManualPromoControlPlane } from './manual-promo-control-plane'

export const manualPromoModule = () => import('./manual-promo-module')

/** Loads what talks to the server with the first call. When that fails, the next call tries again. */
export function createLazyManualPromoControlPlane(
  load: () => Promise<{ createManualPromoControlPlane(): ManualPromoControlPlane }> = manualPromoModule,
): ManualPromoControlPlane {
  let loading: Promise<ManualPromoControlPlane> | undefined

  async function loadOnce(): Promise<ManualPromoControlPlane> {
    try {
      return (await load()).createManualPromoControlPlane()
    } catch (error) {
      // A rejected promise left in `loading` would be handed to later calls too, and they would
      // fail without a new attempt.
      loading = undefined
      throw error
    }
  }
  // Calls that arrive during the first load get the same promise, so two at once cause one load
  // and share one control plane.
  const ready = (): Promise<ManualPromoControlPlane> => (loading ??= loadOnce())

  return {
    getCurrentOwnerId: async () => (await ready()).getCurrentOwnerId(),
    createManualPromo: async (...order) => (await ready()).createManualPromo(...order),
    createUploadSession: async (...order) => (await ready()).createUploadSession(...order),
    retryContentMarking: async (id) => (await ready()).retryContentMarking(id),
    getSession: async (id) => (await ready()).getSession(id),
    renewParts: async (...order) => (await ready()).renewParts(...order),
    confirmPart: async (...order) => (await ready()).confirmPart(...order),
    finalizeSession: async (...order) => (await ready()).finalizeSession(...order),
    abortSession: async (id) => (await ready()).abortSession(id),
    discardPromo: async (id) => (await ready()).discardPromo(id),
    confirmManualFinalCut: async (...order) => (await ready()).confirmManualFinalCut(...order),
  }
}
