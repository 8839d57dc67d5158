/*
 * Holds one state object, replaces it on each change and passes the new one to onChange. A load
 * fetches productions and, if wanted, videos side by side, then reads the progress of the open
 * rows and sets a timer for the next look. Waiting work carries a check made by captureRound and
 * drops its answer once the round or the session has changed. That is why stop has to come before
 * a new load begins.
 */
import { failureFacts } from '@/api/api-client-error'
import type { PromoVideoListItem } from '@/features/create/works/work-lists'
import { ageMs } from '@/platform/clock'
import { emptyPromoCreations, type PromoCreationsState, type PromoList } from './creations-state'
import type { PromoListResult } from './fetch-productions'
import {
  isPromoDeliverySettled,
  isPromoStageFinal,
  PROMO_STAGE_LABELS,
  type PromoProductionRow,
  type PromoProgress,
} from './production-row'

/**
 * Applies to full loads only: one that ended 20 seconds ago is answered from the state, one that
 * ended 30 seconds ago is made again.
 */
const FRESH_MS = 30_000
const POLL_MS = 15_000
const READS_AT_ONCE = 3

export interface PromoSession {
  /** Null while nobody is signed in. */
  accountId: string | null
  /**
   * Part of the scope, so a new value empties the lists even if the account stays the same.
   */
  generation: unknown
  /** What else the lists depend on. */
  context?: unknown
}

/**
 * The key holds scope and round, so it differs from load to load; valid turns false as soon as the
 * round is over.
 */
export interface PromoAssetsLoad {
  key: string
  valid: () => boolean
  force: boolean
  /** Shows a list at once, perhaps an older copy first. */
  paint: (result: PromoListResult<PromoVideoListItem>) => void
}

export interface PromoCreationsOptions {
  readSession(): PromoSession
  /** Without it only productions are listed. */
  loadAssets?(load: PromoAssetsLoad): Promise<PromoListResult<PromoVideoListItem>>
  loadProductions(accountId: string, activeOnly: boolean): Promise<PromoListResult<PromoProductionRow>>
  /**
   * Without it there is no polling, and refreshProgress gives undefined.
   */
  readProgress?(productionId: string): Promise<PromoProgress>
  onChange(state: PromoCreationsState): void
  notify(message: string): void
}

export interface PromoLoadOptions {
  refresh?: boolean
  /** Somebody waits for it, and is told when it fails. */
  manual?: boolean
  activeOnly?: boolean
}

export type PromoCreationsStore = ReturnType<typeof createPromoCreationsStore>

/** It is gone, or not theirs any more. */
function isDenial(error: unknown): boolean {
  const { status, serverCode } = failureFacts(error)
  // A 404 counts only with the code not_found. Any other 404 leaves the row in the list.
  return status === 401 || status === 403 || (status === 404 && serverCode === 'not_found')
}

const failure = (message: string) => ({ ok: false, message }) as const

/** Somebody's productions and their videos. It asks again while something is being made, until it is paused. */
export function createPromoCreationsStore(options: PromoCreationsOptions) {
  let state = emptyPromoCreations()
  let isDisposed = false
  /** Grows with every load, pause and change of account: what began before is dropped. */
  let round = 0
  let loading: Promise<boolean> | undefined
  let loadedAt = 0
  // Whether the latest load included the videos; polling looks for awaited videos only then.
  let isFull = false
  // Cleared by the first message, so two lists that fail in one load notify once.
  let isManual = false
  let timer: ReturnType<typeof setTimeout> | undefined
  // One running read for each id, shared by those who ask for it meanwhile.
  const reads = new Map<string, Promise<PromoProgress | undefined>>()

  // Serialised, so that sessions are compared by content: a new object with equal fields is the
  // same scope.
  const scopeNow = (): string => {
    const { accountId, generation, context = null } = options.readSession()
    return accountId ? JSON.stringify([accountId, generation, context]) : ''
  }

  // The session is read anew at each check, so a change of account is noticed even before
  // syncSession has run.
  function captureRound(): () => boolean {
    const [started, scope] = [round, state.scope]
    return () => !isDisposed && started === round && scope === scopeNow()
  }

  function change(next: Partial<PromoCreationsState>): void {
    state = { ...state, ...next }
    options.onChange(state)
  }

  // Requests on their way aren't cancelled; the higher round makes their answers stale. The shown
  // state stays as it is.
  function stop(): void {
    round += 1
    loading = undefined
    reads.clear()
    clearTimeout(timer)
    timer = undefined
  }

  function syncSession(): boolean {
    const scope = scopeNow()
    if (isDisposed || scope === state.scope) return false
    stop()
    loadedAt = 0
    state = emptyPromoCreations(scope)
    options.onChange(state)
    return true
  }

  // Dropped loads don't write their end into the state, so the loading marks must be taken off
  // here.
  function pause(): void {
    stop()
    const rested = <T>(list: PromoList<T>): PromoList<T> => ({ ...list, loading: false })
    if (!isDisposed) change({ assets: rested(state.assets), productions: rested(state.productions) })
  }

  /** The old list stays when a new one can't be had. */
  function listAfter<T>(known: PromoList<T>, result: PromoListResult<T>): PromoList<T> {
    if (result.ok) return { items: result.data, loaded: true, loading: false, error: '' }
    if (isManual) options.notify(result.message)
    isManual = false
    // The error text is kept only for a list that was never loaded; otherwise the old items stay
    // without one.
    return { ...known, loading: false, error: known.loaded ? '' : result.message }
  }

  // The edit returns a list, so an empty one removes the row.
  function replaceRow(id: string, edit: (row: PromoProductionRow) => PromoProductionRow[]): void {
    const items = state.productions.items.flatMap((row) => (row.id === id ? edit(row) : [row]))
    change({ productions: { ...state.productions, items } })
  }

  async function readRow(id: string, read: NonNullable<typeof options.readProgress>) {
    const isCurrent = captureRound()
    // Lets refreshProgress put this promise into reads before the request starts, so a call made
    // from within read finds it.
    await Promise.resolve()
    if (!isCurrent()) return undefined
    try {
      const progress = await read(id)
      if (!isCurrent()) return undefined
      replaceRow(id, (row) => [withProgress(row, progress)])
      return progress
    } catch (error) {
      // Only a denial removes the row. After other failures it stays unchanged and can be asked
      // about again.
      if (isDenial(error) && isCurrent()) replaceRow(id, () => [])
      return undefined
    }
  }

  async function refreshProgress(id: string): Promise<PromoProgress | undefined> {
    const { readProgress } = options
    const isWanted = state.productions.items.some((row) => row.id === id && row.needsProgress)
    if (isDisposed || !state.scope || state.scope !== scopeNow() || !readProgress || !isWanted) return undefined
    const running = reads.get(id) ?? readRow(id, readProgress)
    reads.set(id, running)
    try {
      return await running
    } finally {
      // After stop a newer read may stand under the same id, and an older one that ends late must
      // not remove it.
      if (reads.get(id) === running) reads.delete(id)
    }
  }

  // Rows at assets_ready are asked about when a load runs, but they don't keep the timer going.
  const openRows = (isWithWaiting: boolean): PromoProductionRow[] =>
    state.productions.items.filter(
      (row) => row.needsProgress && (isWithWaiting || row.progress?.stage !== 'assets_ready'),
    )

  // Three workers take ids from one list. With seven ids, three start at once and the others
  // follow as a worker gets free. shift runs without a wait, so no id is taken twice.
  async function readAll(isWithWaiting: boolean, isCurrent: () => boolean): Promise<void> {
    const ids = openRows(isWithWaiting).map((row) => row.id)
    const work = async (): Promise<void> => {
      for (let id = ids.shift(); id !== undefined && isCurrent(); id = ids.shift()) await refreshProgress(id)
    }
    await Promise.all(Array.from({ length: READS_AT_ONCE }, work))
  }

  // True while a delivered production names a video that hasn't failed and isn't settled yet. The
  // video may still be absent from the list.
  function awaitsVideo(): boolean {
    return state.productions.items.some((row) => {
      if (row.progress?.stage !== 'delivered' || !row.finalAssetId) return false
      const asset = state.assets.items.find(({ assetId }) => assetId === row.finalAssetId)
      return asset?.vodState !== 'failed' && !isPromoDeliverySettled(row, asset)
    })
  }

  // Called after the rows and again after both lists, as the videos may arrive later. The check of
  // timer keeps this to one timer.
  function schedule(isCurrent: () => boolean): void {
    const isOpen = (isFull && awaitsVideo()) || openRows(false).length > 0
    if (!isCurrent() || timer !== undefined || !options.readProgress || !isOpen) return
    timer = setTimeout(() => {
      // Cleared before polling, or the next schedule would take the old timer for a running one.
      timer = undefined
      if (isCurrent()) void poll(isCurrent)
    }, POLL_MS)
  }

  async function poll(isCurrent: () => boolean): Promise<void> {
    if (isFull && awaitsVideo()) {
      // The timer may fire while the videos are still loading. Without this wait, load would just
      // return the running promise and ask for nothing new.
      await loading
      if (isCurrent()) await load({ refresh: true })
      return
    }
    await readAll(false, isCurrent)
    schedule(isCurrent)
  }

  async function loadVideos(isForced: boolean, isCurrent: () => boolean): Promise<void> {
    let hasPainted = false
    const paint = (result: PromoListResult<PromoVideoListItem>): void => {
      hasPainted = true
      if (isCurrent()) change({ assets: listAfter(state.assets, result) })
    }
    const order = { key: `${state.scope}:${round}`, valid: isCurrent, force: isForced, paint }
    try {
      const result = await options.loadAssets?.(order)
      // The returned result is used only if the loader hasn't painted anything itself.
      if (result && !hasPainted) paint(result)
    } catch {
      paint(failure('宣发视频暂时无法读取，请重试'))
    }
  }

  async function loadRows(accountId: string, activeOnly: boolean, isCurrent: () => boolean): Promise<boolean> {
    const result = await options
      .loadProductions(accountId, activeOnly)
      .catch(() => failure('宣发制作记录暂时无法读取，请重试'))
    if (!isCurrent()) return false
    const { items } = state.productions
    const known = new Map(items.map((row) => [row.id, row]))
    const rows = result.ok ? result.data.map((row) => keepProgress(row, known.get(row.id))) : []
    // Only an answer limited to open productions is merged with the ended ones; a full answer
    // replaces the list.
    const kept = result.ok ? { ...result, data: activeOnly ? withEnded(rows, items) : rows } : result
    change({ productions: listAfter(state.productions, kept) })
    if (!result.ok) return false
    // The load isn't done until these reads are, so whoever waits for it finds the progress
    // already filled in.
    await readAll(true, isCurrent)
    schedule(isCurrent)
    return true
  }

  async function loadLists(accountId: string, { refresh = false }: PromoLoadOptions): Promise<boolean> {
    const isCurrent = captureRound()
    const [hasLoaded] = await Promise.all([
      loadRows(accountId, !isFull, isCurrent),
      isFull ? loadVideos(refresh, isCurrent) : undefined,
    ])
    // By now loading may belong to a newer round, so a stale load must leave it alone.
    if (!isCurrent()) return false
    // Zero after a partial load, so that it can't pass for a fresh full one.
    loadedAt = isFull ? Date.now() : 0
    loading = undefined
    schedule(isCurrent)
    return hasLoaded
  }

  async function load(order: PromoLoadOptions = {}): Promise<boolean> {
    syncSession()
    // Set before a running load is joined, so somebody who joins a quiet one still hears of its
    // failure.
    if (order.manual) isManual = true
    const { accountId } = options.readSession()
    if (isDisposed || !accountId) return false
    if (loading) return loading
    const wantsAll = !order.activeOnly && options.loadAssets !== undefined
    const isLoaded = state.assets.loaded && state.productions.loaded
    if (wantsAll && !order.refresh && isLoaded && ageMs(loadedAt) < FRESH_MS) return true
    // Must come before loadLists, which captures the new round, and before loading is set, which
    // stop clears.
    stop()
    isFull = wantsAll
    isManual = order.manual === true
    const begun = <T>(list: PromoList<T>): PromoList<T> => ({ ...list, loading: true, error: '' })
    change({ productions: begun(state.productions), ...(isFull && { assets: begun(state.assets) }) })
    loading = loadLists(accountId, order)
    return loading
  }

  return {
    snapshot: () => state,
    /** True when the lists belong to somebody else by now. */
    syncSession,
    /** True when the productions were loaded. */
    load,
    pause,
    refreshProgress,
    // Afterwards load gives false and refreshProgress undefined, and captured checks no longer
    // hold.
    dispose(): void {
      stop()
      isDisposed = true
    },
  }
}

/** A video on its way to its maker doesn't fall back. */
function withProgress(row: PromoProductionRow, progress: PromoProgress): PromoProductionRow {
  const { stage, assetId } = progress
  const isFinal = isPromoStageFinal(stage)
  // From delivering, an answer of generating changes nothing, while a final stage is accepted.
  if (row.progress?.stage === 'delivering' && stage !== 'delivering' && !isFinal) return row
  // The former video id is dropped and comes back only if the new progress names one.
  const { finalAssetId: _former, ...rest } = row
  return {
    ...rest,
    progress,
    statusLabel: PROMO_STAGE_LABELS[stage],
    needsProgress: !isFinal,
    state: stage === 'failed' ? 'failed' : row.state,
    canContinue: row.canContinue && !isFinal,
    ...(assetId && { finalAssetId: assetId }),
  }
}

/** An answer that lists only open productions says nothing of the others: these keep their places in the list. */
function withEnded(open: PromoProductionRow[], known: readonly PromoProductionRow[]): PromoProductionRow[] {
  // With A open, B ended and C open known, an answer of D and A gives D, A, B: new rows lead, and
  // C goes because it could be continued but is no longer listed.
  const byId = new Map(open.map((row) => [row.id, row]))
  const listed = known.flatMap((row) => byId.get(row.id) ?? (row.canContinue ? [] : [row]))
  return [...open.filter((row) => !listed.includes(row)), ...listed]
}

/** What was known stays until there is something newer. */
function keepProgress(row: PromoProductionRow, known: PromoProductionRow | undefined): PromoProductionRow {
  // Only a fresh row at unknown borrows from the known one. If the borrowed stage is final, the
  // row is closed too, so it isn't asked about again.
  if (row.progress?.stage !== 'unknown' || !known?.progress) return row
  const { progress, statusLabel, finalAssetId } = known
  return {
    ...row,
    progress,
    statusLabel,
    ...(finalAssetId && { finalAssetId }),
    ...(progress.stage === 'failed' && { state: 'failed' }),
    ...(isPromoStageFinal(progress.stage) && { canContinue: false, needsProgress: false }),
  }
}
