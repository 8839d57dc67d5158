/*
 * Reads the assets of the current production and decides which stage the wizard goes to. `read`
 * binds the workbench and opens a round, `readAll` takes a combined snapshot, or the plain
 * workspace when there is none, and `place` turns that into a stage. A resume entry skips this and
 * leads straight to the video. After waiting, the code asks `isCurrent`, so that an overtaken
 * reading changes nothing more. Failures end in `fail`, which may call `read` again through the
 * one shared timer.
 */
import { isRefusal } from '@/api/api-client-error'
import { showToast } from '@/platform/messages'
import type { PromoCreationRecord } from '../../creations/creation-record'
import { promoPreparationStatus } from '../../creations/preparation'
import type { PromoEntryDisplay } from '../../workbench/api/endpoints'
import type { PromoAssetWorkbenchApi } from '../../workbench/api/create-asset-workbench-api'
import type { PromoEntryContents, PromoEntryMode, PromoEntrySnapshot } from '../../workbench/controller/entry-snapshot'
import type { PromoReadRound } from '../../workbench/controller/read-rounds'
import type { PromoWorkspace } from '../../workbench/records/promo-workspace'
import { toPromoWorkbenchError, workbenchDataError } from '../../workbench/workbench-error'
import type { FlowCore, FlowOf } from './flow-core'
import { phaseOf } from './flow-stages'
import type { FlowUses } from './uses-check'
import { handoffOf, hasVideoBegun, isVideoRequested, stageOf, type VideoFacts } from './video-facts'

type Resumed = Extract<PromoEntrySnapshot, { resume: unknown }>
type Opened = Exclude<PromoEntrySnapshot, Resumed>

/** How the person library takes part in the first reading. */
export interface PeopleAtEntry {
  beginEntry(): void
  /** Reads the persons at the same time, so that the assets don't wait for them. */
  prefetch(isCurrent: () => boolean): void
  seedEntry(entry: Extract<Opened, { persons: unknown }>): void
  seedDisplay(display: Extract<PromoEntryContents, { kind: 'person' }>): void
}

interface EntryParts {
  core: FlowCore
  flow: FlowOf<'resume' | 'workbenchError' | 'loadError'>
  uses: FlowUses
  people(): PeopleAtEntry
  /** Something is being changed right now. */
  isObjectBusy(): boolean
  bind(productionId: string): PromoAssetWorkbenchApi
  applyWorkspace(workspace: PromoWorkspace): void
  goToVideo(facts: VideoFacts, isPreparing?: boolean): void
  /** Somebody is at work on the assets, or was sent to one of them: the video has to wait. */
  mustShowAssets(): boolean
  wantedDisplay(): PromoEntryDisplay | undefined
  keepSeedPage(display: Extract<PromoEntryContents, { kind: 'candidates' }>): void
  showLastAsset(): void
  isAutomaticHandoff(): boolean
  enterRecovery(): void
  refreshCharacterReview(): void
  noteFailure(error: unknown): void
  stopPolls(): void
  settled(): void
}

interface Reading {
  workbench: PromoAssetWorkbenchApi
  production: PromoCreationRecord
  round: PromoReadRound
  isCurrent(): boolean
}

export interface EntryOptions {
  isSilent?: boolean
  isFresh?: boolean
}

/** Failures on the way are tried again by themselves, this long after each other. */
const AGAIN_AFTER_MS = [5000, 15_000]

export type FlowEntry = ReturnType<typeof createFlowEntry>

/** Reads all assets of a production, and finds out whether it is past them. */
export function createFlowEntry({ core, flow, uses, people, ...parts }: EntryParts) {
  const reading = core.createBusyFlag()
  let readRound: PromoReadRound | null = null
  /** Names the state of the assets that the persons must belong to. */
  let scopeRevision: string | null = null
  let attempts = 0
  let timer: ReturnType<typeof setTimeout> | undefined

  function forgetFailures(): void {
    attempts = 0
    clearTimeout(timer)
    flow.workbenchError = ''
    flow.loadError = ''
  }

  // Skipping the assets is allowed while no stage is chosen and nothing is pending, being checked
  // or being recovered. `resume` asks this again after its wait, as the creator may have acted in
  // between.
  const mayResume = ({ workbench }: Reading): boolean =>
    flow.stage === 'unplaced' &&
    !flow.isRecovering &&
    flow.handoffPhase !== 'checking' &&
    !flow.isPreparationPending &&
    !workbench.pending() &&
    !workbench.pendingAssetSnapshot() &&
    !parts.mustShowAssets()

  // Gives null without asking the server when the production has no requirements or an operation
  // is pending; `readAll` then goes on without a snapshot.
  async function readSnapshot({ workbench, production }: Reading, display?: PromoEntryDisplay, mode?: PromoEntryMode) {
    return production.requirements && !workbench.pending() ? workbench.entrySnapshot(display, mode) : null
  }

  /** The production is past its assets. False when somebody has begun to work on them meanwhile. */
  async function resume(now: Reading, entry: Resumed): Promise<boolean> {
    now.workbench.seedUses(now.round, entry.uses.items)
    await now.workbench.restoreUses(now.round)
    // True here means that nothing is left to do: `openEntry` turns it into undefined and the
    // overtaken reading ends. False would start a second snapshot.
    if (!now.isCurrent()) return true
    if (!mayResume(now)) return false
    flow.resume = entry.resume
    uses.noteRestored()
    forgetFailures()
    parts.goToVideo(entry.resume)
    return true
  }

  function takeEntry({ workbench, round }: Reading, entry: Opened, hasBegun: boolean): void {
    // An entry with assets only isn't given to the workbench as its accepted workspace, though the
    // flow still takes it over, along with its uses.
    const isPart = entry.schema_version === 'promo-workbench-entry.v2' && entry.assets_only
    if (!isPart) workbench.acceptEntryWorkspace(entry.workspace)
    parts.applyWorkspace(entry.workspace)
    workbench.seedUses(round, entry.uses.items)
    // Once the assets are on screen, a new reading leaves the person library, the seed page and
    // the scope revision as they are.
    if (flow.isPresented) return
    scopeRevision = entry.scope_revision
    if (entry.schema_version === 'promo-workbench-entry.v1') return people().seedEntry(entry)
    if (!hasBegun) people().beginEntry()
    if (entry.display?.kind === 'person') people().seedDisplay(entry.display)
    if (entry.display?.kind === 'candidates') parts.keepSeedPage(entry.display)
  }

  /** Gives null when the server tells nothing at once, and undefined when there is nothing more to do. */
  async function openEntry(now: Reading, isBackAtAssets: boolean): Promise<Opened | null | undefined> {
    let display = flow.isPresented ? undefined : parts.wantedDisplay()
    const mode = isBackAtAssets ? 'assets' : mayResume(now) ? 'resume' : undefined
    const prefetches = mode === 'assets' && display?.kind === 'person' && !now.workbench.pending()
    if (prefetches && now.production.requirements) {
      people().beginEntry()
      people().prefetch(() => now.isCurrent() && !flow.isRecovering)
      // The persons are now read beside the snapshot, so the snapshot isn't asked for them as
      // well.
      display = undefined
    }
    let entry = await readSnapshot(now, display, mode)
    if (!now.isCurrent()) return undefined
    if (entry && 'resume' in entry) {
      if (await resume(now, entry)) return undefined
      // Resuming is no longer allowed, so the snapshot is read again without a mode. Another
      // resume entry would be of no use here and counts as bad data.
      entry = await readSnapshot(now, display)
      if (!now.isCurrent()) return undefined
      if (entry && 'resume' in entry) throw workbenchDataError()
    }
    if (entry) takeEntry(now, entry, prefetches)
    else if (!flow.isPresented) {
      scopeRevision = null
      if (!prefetches) people().beginEntry()
    }
    return entry
  }

  /** True when a handoff from before has to be cleared up on another screen. */
  function mustRecover({ workbench }: Reading): boolean {
    if (workbench.pending()?.action !== 'handoff' || flow.handoffPhase === 'checking') return false
    if (!parts.isAutomaticHandoff()) {
      parts.enterRecovery()
      return true
    }
    core.noteHandoff('checking')
    return false
  }

  /** `wasPastAssets`: the creator has come back from the video. */
  function place(now: Reading, workspace: PromoWorkspace, wasPastAssets: boolean, mightResume: boolean): void {
    const isUnplaced = flow.stage === 'unplaced' && !flow.isRecovering
    if (isUnplaced && (workspace.asset_confirmation_background_pending || isVideoRequested(workspace))) {
      // On the way back to the assets, the old failures would still stand there.
      forgetFailures()
      return parts.goToVideo(workspace, !handoffOf(workspace))
    }
    const startsByItself =
      workspace.capabilities.automatic_asset_handoff &&
      handoffOf(workspace) !== null &&
      workspace.video_generation.state === 'not_started' &&
      !hasVideoBegun(workspace)
    if (wasPastAssets || (mightResume && startsByItself)) parts.showLastAsset()
    if (mustRecover(now)) return
    // A stage that was already chosen stays, so a later reading doesn't move the creator. It is
    // also left open while a handoff is being checked.
    if (flow.stage === 'unplaced' && flow.handoffPhase !== 'checking') core.goTo(stageOf(workspace))
    forgetFailures()
    if (!workspace.character_requests) parts.refreshCharacterReview()
  }

  async function readAll(now: Reading, isBackAtAssets: boolean, isFresh: boolean): Promise<void> {
    const { workbench, round, isCurrent } = now
    // Taken before the first wait, like the two below, so that later steps judge by how things
    // stood when the reading began.
    const wasHandingOver = workbench.pending()?.action === 'handoff'
    const wasPastAssets = flow.resume !== null && phaseOf(flow.stage) !== 'video'
    const mightResume = mayResume(now)
    const entry = await openEntry(now, isBackAtAssets)
    // Undefined ends the reading, while null goes on and fetches the workspace below.
    if (entry === undefined || !isCurrent()) return
    // Started without waiting, so that the assets needn't wait for the uses. If a handoff was
    // pending, the check is awaited before `place`, which looks at the pending action again.
    const checked = uses.check(round, isCurrent)
    if (!now.production.requirements) return
    const workspace = entry?.workspace ?? (await workbench.workspace(isFresh))
    if (wasHandingOver) await checked
    if (!isCurrent()) return
    parts.applyWorkspace(workspace)
    place(now, workspace, wasPastAssets, mightResume)
  }

  function fail(error: unknown, isSilent: boolean): void {
    const { kind, message } = toPromoWorkbenchError(error)
    if (kind === 'forbidden') return parts.noteFailure(error)
    // Assets in sight stay there after a failed reading: no error fields, no retry, and a toast
    // unless the reading was silent.
    if (flow.workspace && flow.isPresented && flow.stage !== 'unplaced' && uses.isRestored()) {
      if (!isSilent) showToast({ text: message })
      return
    }
    flow.workbenchError = message
    flow.loadError = message
    const delayMs = AGAIN_AFTER_MS[attempts]
    // Invalid data, a refusal or a used-up list of delays ends the retries. With `attempts` at 0
    // the next try comes after 5000 ms, at 1 after 15000 ms, and at 2 the lookup gives undefined,
    // so no timer is set.
    if (kind === 'invalid' || delayMs === undefined || isRefusal(error)) return
    attempts += 1
    timer = setTimeout(() => void read({ isSilent: true, isFresh: true }), delayMs)
  }

  async function read({ isSilent = false, isFresh = false }: EntryOptions = {}): Promise<void> {
    const { production } = flow
    if (!production || production.final_delivery || !flow.isActive || reading.isOn() || parts.isObjectBusy()) return
    const isBackAtAssets = flow.resume !== null && flow.stage === 'assets'
    // The number must grow before the capture below: earlier captures of the entry become stale,
    // while this reading's own capture sees the new number.
    core.beginEntry()
    clearTimeout(timer)
    // The workbench is left out, since `bind` comes later. The stricter `isCurrent` is captured
    // once it is bound.
    const isSameEntry = core.capture('productionId', 'entry')
    const end = reading.begin()
    parts.stopPolls()
    try {
      const workbench = parts.bind(production.id)
      const status = promoPreparationStatus(production)
      // With such a status the assets aren't read and no workbench error is shown. `finally` still
      // runs, so the busy flag is freed.
      if (!workbench.pending() && ['unavailable', 'blocked', 'preparing'].includes(status)) {
        flow.workbenchError = ''
        return
      }
      uses.stop()
      const round = workbench.beginReadRound()
      readRound = round
      const isCurrent = core.capture('productionId', 'entry', 'workbench')
      await readAll({ workbench, production, round, isCurrent }, isBackAtAssets, isFresh)
    } catch (error) {
      if (isSameEntry()) fail(error, isSilent)
    } finally {
      // Frees the flag for an overtaken reading too; what follows is left to the entry that was
      // begun last.
      end()
      if (isSameEntry()) {
        if (!flow.isRecovering) uses.forgetInitialRead()
        parts.settled()
      }
    }
  }

  return {
    read,
    isReading: reading.isOn,
    readRound: () => readRound,
    scopeRevision: () => (flow.isPresented ? null : scopeRevision),
    forgetFailures,
    // Gives back the full list of retries but, unlike `forgetFailures`, leaves shown errors and a
    // waiting timer alone.
    forgetAttempts: (): void => void (attempts = 0),
    stop: (): void => clearTimeout(timer),
    reset(): void {
      clearTimeout(timer)
      readRound = null
      scopeRevision = null
      attempts = 0
    },
  }
}
