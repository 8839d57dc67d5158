/*
 * Joins one production's asset endpoints, cache entries and stored records to the sign-in of its
 * owner. Requests run through the gate into the owner's cache, the production workbench keeps its
 * records in storage under lease keys, and workspace listeners are fed from the cache. They share
 * one active flag: once the lease ends or the object is disposed, check throws and listeners go
 * quiet. Callers should dispose it when done, since that is what removes the subscriptions.
 */
import { storage } from '@/platform/storage'
import { createUuid } from '@/platform/random'
import { getPromoCache } from '../../promo-cache'
import { capturePromoLease } from '../../promo-lease'
import { createPromoProductionWorkbench } from '../controller/create-production-workbench'
import { decodePromoWorkspace, type PromoWorkspace } from '../records/promo-workspace'
import { PromoWorkbenchError } from '../workbench-error'
import { createPromoAssetWorkbenchEndpoints } from './endpoints'
import { createWorkbenchGate } from './workbench-gate'

export type PromoAssetWorkbenchApi = ReturnType<typeof createPromoAssetWorkbenchApi>

/** The wizard's way to the assets of one production, for as long as its owner stays signed in. */
export function createPromoAssetWorkbenchApi(
  creationId: string,
  ownerId: string,
  onInactive: () => void,
  /** Hears of what goes wrong while nobody waits for it. */
  onFailure: (error: unknown) => void = onInactive,
) {
  const lease = capturePromoLease(ownerId)
  const { origin } = lease.scope
  const cache = getPromoCache(ownerId)
  let isActive = true

  const workbenchKey = lease.storageKey('lumo-promo-workbench-v1', creationId)
  const inputKey = lease.storageKey('lumo-promo-input-v1', creationId)
  const pageKey = `${inputKey}:asset-page`

  // Both failures carry the kind 'forbidden', which notify takes as the end of this object. The
  // service is compared first, so a switched service gets its own message even when the owner
  // differs as well.
  function check(): void {
    if (!lease.isSameService()) throw new PromoWorkbenchError('当前服务已切换，请重新进入', 'forbidden')
    if (!isActive || !lease.isSameOwner()) throw new PromoWorkbenchError('登录状态已变化，请重新进入', 'forbidden')
  }

  const { gate, root, startBindingRound } = createWorkbenchGate({ creationId, origin, cache, check })
  // This must equal the key the gate builds for a plain workspace read, path|method|body with an
  // empty body. For production 'one' that is '/api/v2/promo-creations/one/asset-workbench|GET|';
  // any difference would cut the listeners off from those reads.
  const workspaceKey = `${root}/asset-workbench|GET|`
  const [displayKey, readyKey] = [`${root}|prepared-display`, `${root}|display-ready`]

  const read = (key: string) => (): unknown => {
    check()
    return storage.get(key) ?? null
  }
  const write =
    (key: string) =>
    (record: unknown): void => {
      check()
      storage.set(key, record)
    }
  const workbench = createPromoProductionWorkbench(creationId, {
    api: createPromoAssetWorkbenchEndpoints(gate, creationId),
    key: createUuid,
    check,
    restore: read(workbenchKey),
    remember: write(workbenchKey),
    restoreInputs: read(inputKey),
    rememberInputs: write(inputKey),
  })

  // The flag falls before anything is called, so a second call, or one made from within
  // onInactive, returns at once.
  function end(): void {
    if (!isActive) return
    isActive = false
    workbench.dispose()
    onInactive()
  }
  const removers = new Set([cache.subscribeDenied(onFailure), lease.onEnd(end)])

  function notify(stored: { data: unknown }, listener: (workspace: PromoWorkspace) => void): void {
    if (!isActive) return
    try {
      // A lost sign-in ends the whole object, while a workspace that cannot be used goes to
      // onFailure and leaves it running.
      check()
      listener(workbench.observeWorkspace(stored.data))
    } catch (error) {
      if (error instanceof PromoWorkbenchError && error.kind === 'forbidden') end()
      else onFailure(error)
    }
  }

  return {
    ...workbench,
    // Stands after the spread so that it replaces the controller's own method; bindings still
    // under way are outdated before the new round begins.
    beginReadRound() {
      startBindingRound()
      return workbench.beginReadRound()
    },
    /** What is still on its way belongs to the screen that was. */
    invalidateBindingReads: startBindingRound,

    // The check stays outside the try: a lost sign-in is thrown, but unreadable storage just means
    // no remembered page.
    restoreAssetPage(): unknown {
      check()
      try {
        return storage.get(pageKey) ?? null
      } catch {
        return null
      }
    },
    rememberAssetPage(record: object | null): void {
      try {
        check()
        if (record) storage.set(pageKey, record)
        else storage.remove(pageKey)
      } catch {
        // Only the place on the page is lost.
      }
    },

    acceptEntryWorkspace(workspace: PromoWorkspace): void {
      check()
      // Wrapped in data like a reply of the gate, because cachedWorkspace and notify both unwrap
      // it.
      cache.put(workspaceKey, { data: workspace })
    },
    cachedWorkspace(): PromoWorkspace | null {
      check()
      const known = cache.peek<{ data: unknown }>(workspaceKey)
      return known && decodePromoWorkspace(known.data)
    },
    cachedPreparedDisplay<T>(): T | null {
      check()
      return cache.peek<T>(displayKey)
    },
    rememberPreparedDisplay(display: unknown): void {
      check()
      cache.put(displayKey, display)
    },
    hasReadyDisplay(): boolean {
      check()
      return cache.peek(readyKey) === true
    },
    markReadyDisplay(): void {
      check()
      cache.put(readyKey, true)
    },

    /** Hears of every workspace that was read in full. */
    subscribeWorkspace(listener: (workspace: PromoWorkspace) => void): () => void {
      const stop = cache.subscribe<{ data: unknown }>(workspaceKey, (stored) => notify(stored, listener))
      removers.add(stop)
      return () => {
        stop()
        removers.delete(stop)
      }
    },

    // Unlike end, this does not call onInactive. With the flag down, a later end from the lease
    // does nothing either.
    dispose(): void {
      isActive = false
      removers.forEach((remove) => remove())
      workbench.dispose()
    },
  }
}
