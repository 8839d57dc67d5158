/*
 * Reads workspaces, entry snapshots, views and candidates for the wizard, and also starts videos
 * and uploads photos. A workspace goes through observeWorkspace, which drops the caches when its
 * content has changed and passes it on to uses. Views are remembered in core, and ready ones that
 * were prepared are also cached under their query. Preparing a single view goes through
 * operations.start and so is recorded as pending; batch preparation, view recovery and uploads
 * look for a pending operation themselves and refuse to run beside it.
 */
import * as v from 'valibot'
import { failureFacts } from '@/api/api-client-error'
import type { PromoEntryDisplay, PromoPhotoOrder, PromoTileQuery } from '../api/endpoints'
import { validatePromoWorkbenchIntent } from '../commands/intent'
import type { DubLanguage } from '../dub-languages'
import {
  decodePromoCandidatePage,
  decodePromoUseView,
  type PromoCandidatePage,
  type PromoUseView,
} from '../records/asset-use'
import { id, mediaRef, workbenchDecoder, type PromoVersionRef } from '../records/fields'
import {
  decodePromoVideoStart,
  decodePromoVideoStartRequest,
  type PromoVideoStart,
  type PromoVideoStartRequest,
} from '../records/generation-progress'
import { decodePromoPreparationSnapshot, type PromoPreparationSnapshot } from '../records/preparation-snapshot'
import { decodePromoWorkspace, type PromoWorkspace } from '../records/promo-workspace'
import { PromoWorkbenchError, toPromoWorkbenchError, workbenchDataError } from '../workbench-error'
import type { createAssetUses } from './asset-uses'
import { readEntrySnapshot, type PromoEntryMode, type PromoEntrySnapshot } from './entry-snapshot'
import { stillPending } from './journal'
import type { WorkbenchOperations } from './operations'
import { isPendingReply, requireSame } from './replies'
import { whileOpen, type WorkbenchCore } from './workbench-core'

const photoSchema = v.object({ operation_key: id, requirement_id: id, media: mediaRef })
const completedPhoto = v.object({ state: v.literal('completed') })

const unclearPhoto = (): Error => new PromoWorkbenchError('照片上传结果暂未确认，请保留所选照片重试')

/**
 * A 400 or 422 is about the photo itself, so the message asks for another one. Errors that are
 * neither this nor pending go on unchanged.
 */
function photoFailure(error: unknown): unknown {
  const { status } = failureFacts(error)
  if (status === 400 || status === 422) {
    return new PromoWorkbenchError('照片未通过检查，请重新选择清晰的 JPG、PNG 或 WebP 照片后重试', 'invalid')
  }
  // Nobody looks after a photo whose answer was lost: it has to be sent again.
  return toPromoWorkbenchError(error).kind === 'pending' ? unclearPhoto() : error
}

const settleFirst = (): PromoWorkbenchError => new PromoWorkbenchError('请先核对上一项操作结果', 'pending')

/** What the wizard shows of a production's assets. */
export function createWorkbenchReads(
  core: WorkbenchCore,
  operations: WorkbenchOperations,
  uses: ReturnType<typeof createAssetUses>,
) {
  const { api, journal, inputs, caches, rememberView } = core
  let fingerprint = ''
  // Number of the latest entry read begun; an older read finds by it that it was overtaken.
  let newestEntry = 0

  function observeWorkspace(sent: unknown): PromoWorkspace {
    journal.assertCurrent()
    const workspace = decodePromoWorkspace(sent)
    journal.flush()
    const { requirements, coverage, operations: running, catalog_revision: catalog } = workspace
    // Only these four parts are compared, as JSON text; a change elsewhere in the workspace keeps
    // the caches.
    const next = JSON.stringify([requirements, coverage, running, catalog])
    if (next !== fingerprint) caches.drop()
    fingerprint = next
    uses.observeWorkspace(workspace)
    return workspace
  }

  async function lookupSnapshot(
    items: readonly PromoTileQuery[],
    isFresh = false,
    purpose: 'browse' | 'confirmation' = 'browse',
  ): Promise<PromoPreparationSnapshot | null> {
    journal.assertCurrent()
    if (!api.preparationSnapshot) return null
    const isConfirming = purpose === 'confirmation'
    // A confirmation is read fresh even if the caller passed isFresh as false.
    const reply = await whileOpen(core, api.preparationSnapshot(items, isFresh || isConfirming, purpose))
    const snapshot = decodePromoPreparationSnapshot(reply, items)
    for (const { view } of snapshot.items) if (view) rememberView(view)
    return snapshot
  }

  // Leaves remembering the view to the callers, so that restoreInputView and recoverUseView can
  // first compare it with the draft.
  const readView = async (viewRef: string): Promise<PromoUseView> => {
    const view = decodePromoUseView(await whileOpen(core, api.useView(viewRef)))
    requireSame([view.view_ref, viewRef])
    return view
  }

  /** The view that a draft shows is still the same one. */
  function requireDrafted(view: PromoUseView, requirementId: string, digest: string | null | undefined): void {
    // With no digest in the draft, the view's digest is compared with itself, so only the
    // requirement counts.
    requireSame([view.requirement_id, requirementId], [view.view_digest, digest ?? view.view_digest])
  }

  async function upload(photo: PromoPhotoOrder, signal?: AbortSignal): Promise<string> {
    if (journal.pending()) throw settleFirst()
    const reply = await api.uploadPhoto(photo, signal).catch((error: unknown) => {
      throw photoFailure(error)
    })
    journal.assertCurrent()
    // A reply in any other state isn't blamed on the photo: the message asks to keep it and try
    // again.
    if (!v.is(completedPhoto, reply)) throw unclearPhoto()
    const { operation_key: key, requirement_id: requirementId, media } = workbenchDecoder(photoSchema)(reply)
    // Hash and size tie the answer to the very photo that was sent. The media holds its byte count
    // as text, so an order of 2048 bytes is compared as "2048".
    requireSame(
      [key, photo.operation_key],
      [requirementId, photo.requirement_id],
      [media.sha256, photo.sha256],
      [media.byte_count, String(photo.byte_count)],
    )
    return key
  }

  return {
    observeWorkspace,
    workspace: async (isFresh = false, projection: 'full' | 'bindings' = 'full'): Promise<PromoWorkspace> => {
      journal.assertCurrent()
      return observeWorkspace(await whileOpen(core, api.workspace(isFresh, projection)))
    },

    /** Null when there is none. Only the newest reading counts. */
    async entrySnapshot(display?: PromoEntryDisplay, mode?: PromoEntryMode): Promise<PromoEntrySnapshot | null> {
      journal.assertCurrent()
      if (!api.entry) return null
      // Both are taken before the call. If read 1 is still waiting when read 2 begins, newestEntry
      // is 2, and read 1 throws when its answer comes, however late. A use revision that moved in
      // between has the same effect.
      const [number, revision] = [(newestEntry += 1), journal.useRevision()]
      let reply: unknown
      try {
        reply = await api.entry(true, display, mode)
      } catch (error) {
        journal.assertCurrent()
        if (failureFacts(error).status === 404) return null
        throw error
      }
      journal.assertCurrent()
      if (number !== newestEntry || revision !== journal.useRevision()) {
        throw stillPending('资产状态已变化，请重新核对')
      }
      return readEntrySnapshot(reply, { ...(display && { display }), ...(mode && { mode }) }, observeWorkspace)
    },

    lookupSnapshot,
    async lookupView(
      query: PromoTileQuery,
      isFresh = false,
      purpose: 'browse' | 'confirmation' = 'confirmation',
    ): Promise<PromoUseView | null> {
      const view = (await lookupSnapshot([query], isFresh, purpose))?.items[0]?.view ?? null
      if (view) rememberView(view, true)
      return view
    },

    async prepareSnapshot(items: readonly PromoTileQuery[]): Promise<PromoPreparationSnapshot> {
      journal.assertCurrent()
      if (!api.prepareSnapshot) throw new PromoWorkbenchError('制作服务暂未就绪，请稍后重试')
      if (journal.pending()) throw settleFirst()
      const snapshot = decodePromoPreparationSnapshot(await whileOpen(core, api.prepareSnapshot(items)), items)
      // Pairs each view with the query at the same index, so the decoded items must keep the order
      // of the request. Only ready views are cached; a later prepareUseView with the same query
      // can then do without an operation.
      snapshot.items.forEach(({ view }, index) => {
        if (view?.state !== 'ready') return
        rememberView(view)
        caches.keepView(JSON.stringify(items[index]), view)
      })
      return snapshot
    },

    async prepareUseView(command: PromoTileQuery & { operation_key: string }): Promise<PromoUseView> {
      journal.assertCurrent()
      const intent = { action: 'prepare-view', command } as const
      // Comes before the cache lookup, so an invalid command fails even when a view for it is
      // cached.
      validatePromoWorkbenchIntent(intent)
      // The operation key is left out, so a new key for the same query still finds the view. The
      // text follows property order: the same fields in another order miss it.
      const { operation_key: _key, ...query } = command
      const key = JSON.stringify(query)
      const known = journal.pending() ? undefined : caches.preparedView(key)
      if (known) {
        rememberView(known, true)
        return known
      }
      const isUnchanged = caches.captureGeneration()
      const view = (await operations.start(intent)) as PromoUseView
      journal.assertCurrent()
      if (view.state === 'ready' && isUnchanged()) caches.keepView(key, view)
      return view
    },

    observePreview(view: PromoUseView): void {
      journal.assertCurrent()
      rememberView(view, true)
    },

    async useView(viewRef: string): Promise<PromoUseView> {
      journal.assertCurrent()
      const view = await readView(viewRef)
      rememberView(view, true)
      return view
    },

    recoverUseView: (viewRef: string): Promise<PromoUseView> =>
      journal.section(true, async () => {
        if (journal.pending()) throw stillPending()
        // With no draft for this view both are undefined, and check compares the view ref alone.
        const [requirementId, draft] = inputs.findView(viewRef) ?? []
        const check = (view: PromoUseView): PromoUseView => {
          requireSame([view.view_ref, viewRef])
          if (requirementId) requireDrafted(view, requirementId, draft?.view?.view_digest)
          return view
        }
        // Only a pending view is recovered; one in any other state is returned as read. Both
        // answers go through check, because the second is a new reply that could name another view
        // or digest.
        const known = check(await readView(viewRef))
        const view =
          known.state === 'pending'
            ? check(decodePromoUseView(await whileOpen(core, api.recoverUseView(viewRef))))
            : known
        rememberView(view, true)
        return view
      }),

    /** What was last looked at for a requirement. */
    async restoreInputView(requirementId: string): Promise<PromoUseView | null> {
      const draft = inputs.inputDraft(requirementId).view
      if (!draft) return null
      const view = await readView(draft.view_ref)
      // A view whose digest differs from the draft's throws here, before it is remembered.
      requireDrafted(view, requirementId, draft.view_digest)
      rememberView(view, true)
      return view
    },

    async candidates(
      requirementId: string,
      cursor: string | null = null,
      isFresh = false,
      limit = 20,
    ): Promise<PromoCandidatePage> {
      journal.assertCurrent()
      // Two page sizes are accepted; 10, say, throws before any call.
      if (limit !== 4 && limit !== 20) throw workbenchDataError()
      return decodePromoCandidatePage(
        await whileOpen(core, api.candidates({ requirement_id: requirementId, cursor, limit }, isFresh)),
      )
    },

    /** Null while the server hasn't decided. */
    async startVideo(order: { handoff: PromoVersionRef; language: DubLanguage }): Promise<PromoVideoStart | null> {
      journal.assertCurrent()
      const reply = await whileOpen(core, api.startVideo(order))
      // A pending reply ends here, so the language is compared only on a decided start.
      if (isPendingReply(reply)) return null
      const start = decodePromoVideoStart(reply, order.handoff)
      requireSame([start.language, order.language])
      return start
    },
    async startVideoAfterAssets(
      order: Parameters<typeof api.startVideoAfterAssets>[0],
    ): Promise<PromoVideoStartRequest> {
      journal.assertCurrent()
      return decodePromoVideoStartRequest(await whileOpen(core, api.startVideoAfterAssets(order)))
    },

    // The test for a pending operation in upload runs inside the section, as it does in start.
    // With no signal the last callback answers true.
    uploadPhoto: (photo: PromoPhotoOrder, signal?: AbortSignal): Promise<string> =>
      journal.section(
        true,
        () => upload(photo, signal),
        () => signal?.aborted !== true,
      ),
  }
}
