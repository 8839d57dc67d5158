/*
 * Confirms generated props and scenes one by one and follows each until the server has completed
 * or unbound it. The journal holds the entries, and `automatic`, taken from the workspace, decides
 * which requirements are handled here; uses of other requirements are handed back by `reconcile`.
 * Replies to a submission, a look or a recovery, and listed uses that fit an entry, go through
 * `apply`, which checks them, updates or removes the entry and tells the listeners.
 * `observeWorkspace` has to come before `confirmAsset`, which turns down requirements it doesn't
 * know as automatic.
 */
import * as v from 'valibot'
import { failureFacts } from '@/api/api-client-error'
import { cloneJsonValue } from '@/lib/clone-json-value'
import { validatePromoWorkbenchIntent } from '../commands/intent'
import { assetUseSchema, decodePromoAssetUse, type PromoAssetUse, type PromoUseView } from '../records/asset-use'
import { listOf, workbenchDecoder } from '../records/fields'
import type { PromoWorkspace } from '../records/promo-workspace'
import { PromoWorkbenchError, refusalOf, workbenchDataError } from '../workbench-error'
import { stillPending } from './journal'
import { isNotAdmitted } from './operations'
import { createReadRounds, type PromoReadRound } from './read-rounds'
import { observeUse, requireSame } from './replies'
import type { PromoAssetUseEntry, PromoUseIntent } from './recovery-record'
import { whileOpen, type WorkbenchCore } from './workbench-core'

const usesSchema = v.object({ items: listOf(assetUseSchema, 2000) })
type UseMode = 'submit' | 'check' | 'retry'

const isOpen = ({ state }: PromoAssetUse): boolean => state === 'pending' || state === 'blocked'

/**
 * Generated props and scenes are used one beside the other: each has an entry of its own in the journal, so that one can be
 * confirmed while the server is still busy with another.
 */
export function createAssetUses(core: WorkbenchCore) {
  const { api, journal, inputs, caches, useListeners } = core
  /** Requirements whose assets are used this way. Nothing is known before the first workspace. */
  let automatic: ReadonlySet<string> = new Set()
  // Open uses that `restoreUses` read before there was a workspace to sort them by.
  // `observeWorkspace` goes through them once and lets go of them.
  let heldBack: readonly PromoAssetUse[] | undefined
  let hasWorkspace = false
  // Requests under way, by the operation key of the command, which stays the same when the
  // server's canonical key becomes known.
  const running = new Map<string, Promise<PromoAssetUse>>()

  const readUse = async (key: string): Promise<PromoAssetUse> =>
    decodePromoAssetUse(await whileOpen(core, api.use(key)))

  async function readUses(): Promise<PromoAssetUse[]> {
    return workbenchDecoder(usesSchema)(await whileOpen(core, api.uses())).items
  }
  const rounds = createReadRounds(journal, readUses)

  const entryOf = (requirementId: string): PromoAssetUseEntry | undefined =>
    journal.assetUses().find((entry) => entry.requirementId === requirementId)
  const others = (requirementId: string): PromoAssetUseEntry[] =>
    journal.assetUses().filter((entry) => entry.requirementId !== requirementId)
  // Compares operation keys and not objects: an entry whose state was updated in the meantime is
  // still current, but one replaced by a newer confirmation of the same requirement is not.
  const isCurrent = ({ requirementId, intent }: PromoAssetUseEntry): boolean =>
    entryOf(requirementId)?.intent.command.operation_key === intent.command.operation_key

  // Keeps the order of the list. If the requirement has no entry any more, none is added.
  function replaceEntry(entry: PromoAssetUseEntry): void {
    const uses = journal.assetUses().map((one) => (one.requirementId === entry.requirementId ? entry : one))
    journal.setAssetUses(uses)
  }

  function apply(entry: PromoAssetUseEntry, use: PromoAssetUse): PromoAssetUse {
    journal.assertCurrent()
    const { intent, requirementId } = entry
    // A reply must be about the requirement and the view that were confirmed. As long as no
    // canonical key is known, the third pair compares the reply's key with itself and so lets any
    // key pass.
    requireSame(
      [use.requirement_id, requirementId],
      [use.view_ref, intent.command.view_ref],
      [use.operation_key, intent.canonicalKey ?? use.operation_key],
    )
    // A use that was to be saved to the library does not count as completed until the reply says
    // that it was saved.
    if (use.state === 'completed' && entry.saveToLibrary && !use.saved_to_library) throw workbenchDataError()
    const current = entryOf(requirementId)
    // Another confirmation has taken its place.
    if (!current || !isCurrent(entry)) return use
    // Read from the journal once more, because another reply may have recorded the canonical key
    // after `entry` was taken.
    const { canonicalKey } = current.intent
    if (canonicalKey) requireSame([use.operation_key, canonicalKey])
    // Both states are final: the entry goes, which allows the next confirmation of this
    // requirement, and the view is dropped with it.
    if (use.state === 'completed' || use.state === 'unbound') {
      journal.setAssetUses(others(requirementId))
      inputs.dropView(use.view_ref)
    } else {
      // Nothing new, so neither a write nor a message: an entry with key `key-1` in state
      // `pending` stays untouched when `key-1` is reported as `pending` again.
      if (canonicalKey === use.operation_key && current.state === use.state) return use
      replaceEntry({ ...current, state: use.state, intent: { ...current.intent, canonicalKey: use.operation_key } })
    }
    useListeners.tell({ ...use })
    return use
  }

  async function submit({ intent }: PromoAssetUseEntry): Promise<PromoAssetUse> {
    // Entries made by `knownIntent` carry no digest. They can be looked up and recovered, but not
    // sent.
    if (!intent.command.view_digest) throw workbenchDataError()
    return decodePromoAssetUse(await api.confirmUse(intent.command))
  }

  async function look(entry: PromoAssetUseEntry, mode: UseMode, noteResend: () => void): Promise<PromoAssetUse> {
    const { command, canonicalKey } = entry.intent
    let use: PromoAssetUse
    try {
      use = await readUse(canonicalKey ?? command.operation_key)
    } catch (error) {
      // Lost means that the server doesn't know the key, that no reply was ever recorded, and that
      // the digest is still there to send it again. With a canonical key the server did know it
      // once, so a 404 is then passed on as an error.
      const isLost = failureFacts(error).status === 404 && !canonicalKey && command.view_digest
      if (mode !== 'retry' || !isLost) throw error
      // Noted before sending, so that a failure of the second submission is judged by
      // `noteFailure` as one of something sent.
      noteResend()
      return apply(entry, await submit(entry))
    }
    const applied = apply(entry, use)
    // A check ends here. A retry goes on to recovery, but not for a use that has ended or whose
    // entry was removed or replaced by `apply`.
    if (mode === 'check' || !isOpen(use) || !isCurrent(entry)) return applied
    const recovered = decodePromoAssetUse(await whileOpen(core, api.recoverUse(use.operation_key)))
    // The entry is taken afresh, since `apply` has just written the canonical key into it.
    return apply(entryOf(entry.requirementId) ?? entry, recovered)
  }

  function noteFailure(entry: PromoAssetUseEntry, error: unknown, wasSent: boolean, wasResent: boolean): void {
    const current = entryOf(entry.requirementId)
    if (!current || !isCurrent(entry)) return
    // Removes the entry when a submission was not admitted, or when one sent again met with any
    // refusal. After a first submission other refusals keep the entry, as after a lost connection.
    const isRefused = (wasSent && isNotAdmitted(error)) || (wasResent && refusalOf(error) !== undefined)
    if (isRefused) journal.setAssetUses(others(entry.requirementId))
    else if (!current.intent.canonicalKey && current.state !== 'retry') replaceEntry({ ...current, state: 'retry' })
  }

  async function run(entry: PromoAssetUseEntry, mode: UseMode): Promise<PromoAssetUse> {
    let wasResent = false
    try {
      if (mode === 'submit') return apply(entry, await submit(entry))
      return await look(entry, mode, () => (wasResent = true))
    } catch (error) {
      // Comes first so that `noteFailure` writes nothing to a journal that is no longer current.
      journal.assertCurrent()
      noteFailure(entry, error, mode === 'submit' || wasResent, wasResent)
      throw error
    }
  }

  /** A second request for the same confirmation shares the first. */
  function request(entry: PromoAssetUseEntry, mode: UseMode): Promise<PromoAssetUse> {
    const { operation_key: key } = entry.intent.command
    const known = running.get(key)
    // The mode of the running request holds: a retry asked for during a check gets the result of
    // that check.
    if (known) return known
    // `run` starts at once, but the `finally` callback runs later at the earliest, so the key is
    // in the map before it can be deleted.
    const started = run(entry, mode).finally(() => running.delete(key))
    running.set(key, started)
    return started
  }

  /** The one operation under way may turn out to be a use of this kind. */
  function movePending(uses: readonly PromoAssetUse[]): void {
    const pending = journal.pending()
    if (pending?.action !== 'use') return
    // The canonical key is compared if it is known; otherwise the view alone has to match.
    const use = uses.find(
      ({ view_ref: viewRef, operation_key: key }) =>
        viewRef === pending.command.view_ref && (!pending.canonicalKey || pending.canonicalKey === key),
    )
    const requirementId = use?.requirement_id
    // An existing entry is not overwritten, and a use of any other requirement stays the pending
    // operation.
    if (!requirementId || !automatic.has(requirementId) || entryOf(requirementId)) return
    journal.setAssetUses(
      [...journal.assetUses(), { requirementId, intent: pending, state: 'pending' }],
      'best-effort',
      null,
    )
  }

  function adopt(requirementId: string, use: PromoAssetUse): void {
    const entry = entryOf(requirementId)
    if (entry) {
      const { command, canonicalKey } = entry.intent
      // An entry may already belong to a newer confirmation with another view. The listed use is
      // then an older one and is passed over.
      const isSame = command.view_ref === use.view_ref && (!canonicalKey || canonicalKey === use.operation_key)
      if (isSame) apply(entry, use)
    } else if (use.state === 'pending' || use.state === 'blocked') {
      const intent = knownIntent(use)
      journal.setAssetUses([...journal.assetUses(), { requirementId, intent, state: use.state }])
    }
  }

  /** Gives those that belong to something else. */
  function reconcile(uses: readonly PromoAssetUse[]): PromoAssetUse[] {
    // Has to run before the uses are adopted: `adopt` then finds the moved entry and gives it the
    // state that the server reports.
    movePending(uses)
    // The filter also does the work: those it takes out have been adopted on the way.
    return uses.filter((use) => {
      const { requirement_id: requirementId } = use
      if (!requirementId || !automatic.has(requirementId)) return true
      adopt(requirementId, use)
      return false
    })
  }

  return {
    observeWorkspace({ requirements, capabilities }: PromoWorkspace): void {
      const isAutomatic = capabilities.generated_asset_auto_use === true
      // Without the capability no requirement is automatic, and `reconcile` hands back every use.
      const objects = requirements.filter(({ kind }) => isAutomatic && (kind === 'prop' || kind === 'scene'))
      automatic = new Set(objects.map((requirement) => requirement.requirement_id))
      hasWorkspace = true
      const held = heldBack
      heldBack = undefined
      if (held) reconcile(held)
    },

    async confirmAsset(view: PromoUseView): Promise<PromoAssetUse> {
      journal.assertCurrent()
      if (journal.hasFailedToRestore() || journal.pending()) throw new PromoWorkbenchError('请先核对原操作')
      const { requirement_id: requirementId, view_ref, view_digest, state } = view
      if (!automatic.has(requirementId) || state !== 'ready' || !view_digest) throw workbenchDataError()
      if (entryOf(requirementId)) throw stillPending('该项资产正在确认中')
      const command = { operation_key: journal.key(), view_ref, view_digest }
      const intent = validatePromoWorkbenchIntent({ action: 'use', command }) as PromoUseIntent
      const entry = { requirementId, intent, state: 'pending', saveToLibrary: view.save_to_personal_library } as const
      caches.drop()
      // Written down before it is sent, so that a lost reply or a restart leaves an entry under
      // which `checkCardUse` can ask again.
      journal.setAssetUses([...journal.assetUses(), entry], 'required')
      return request(entry, 'submit')
    },

    /** Looks at the use of a requirement; a retry also gets it going again. */
    async checkCardUse(requirementId: string, isRetry = false): Promise<PromoAssetUse | null> {
      journal.assertCurrent()
      journal.flush()
      const entry = entryOf(requirementId)
      // Null means that there is nothing to follow: no confirmation was made, or its entry has
      // gone because it ended or was refused.
      return entry ? request(entry, isRetry ? 'retry' : 'check') : null
    },

    async syncAssetUses(): Promise<PromoAssetUse[]> {
      journal.assertCurrent()
      const revision = journal.useRevision()
      const uses = await readUses()
      // The uses in the journal changed while the list was being read. The list may be older than
      // that change, so nothing of it is applied.
      if (journal.useRevision() !== revision) return []
      const foreign = new Set(reconcile(uses))
      return uses.filter((use) => !foreign.has(use))
    },

    restoreUses: (round?: PromoReadRound): Promise<void> =>
      journal.section(false, async () => {
        if (journal.pending()) return
        const uses = await rounds.uses(round)
        journal.assertCurrent()
        // Before the first workspace `automatic` is empty, so `reconcile` hands everything back
        // and the first open use becomes the pending operation below. If its requirement proves
        // automatic later, `observeWorkspace` goes through the held uses and `movePending` gives
        // it an entry.
        if (!hasWorkspace) heldBack = uses.filter(isOpen)
        const use = reconcile(uses).find(isOpen)
        if (use) journal.write({ pending: knownIntent(use), confirmation: observeUse(use) }, 'best-effort')
      }),

    uses: rounds.uses,
    beginReadRound: rounds.begin,
    seedUses: rounds.seed,
    subscribeUse: useListeners.add,

    async confirmationUse(operationKey: string): Promise<PromoAssetUse> {
      journal.assertCurrent()
      return readUse(operationKey)
    },

    /** What follows a finished use may have come to a halt. */
    async resumeContinuation(operationKey: string): Promise<PromoAssetUse> {
      journal.assertCurrent()
      const use = await readUse(operationKey)
      // Recovery is meant here for what follows a completed use, so a use in any other state is
      // turned down before anything is sent.
      requireSame([use.operation_key, operationKey], [use.state, 'completed'])
      if (use.continuation?.state !== 'blocked') return use
      const recovered = decodePromoAssetUse(await whileOpen(core, api.recoverUse(operationKey)))
      requireSame(
        [recovered.operation_key, operationKey],
        [recovered.view_ref, use.view_ref],
        [recovered.state, 'completed'],
      )
      return recovered
    },
  }

  function knownIntent({ operation_key: key, view_ref }: PromoAssetUse): PromoUseIntent {
    // The server's key serves as both command key and canonical key. As the canonical key is set,
    // a 404 never leads to a new submission.
    return cloneJsonValue({ action: 'use' as const, command: { operation_key: key, view_ref }, canonicalKey: key })
  }
}
