import { currentPanel, isStillPrepared, ORIGINAL_PENDING, readyTiles, refreshPanelState } from './panel-state'
import type { PanelJobs } from './panel-jobs'
import type { AssetPreparationCore } from './asset-preparation-core'
import type { PromoPreparationContext } from './preparation-types'

const MOST_RETRIES = 3
const FIRST_RETRY_MS = 3000

/** Some view isn't ready yet, and may be by now. */
const mayRetry = (context: PromoPreparationContext): boolean =>
  context.attempts < MOST_RETRIES &&
  [...context.previews.values()].some((panel) => panel.fingerprint === context.stamp && isStillPrepared(panel))

/** Prepares the panels of all requirements, each after those that it rests on. */
export function createPanelPasses(core: AssetPreparationCore, jobs: () => PanelJobs) {
  const { contexts, dependencies } = core
  let wanted: ReadonlySet<string> = new Set()
  let loop: Promise<void> | undefined
  let timer: ReturnType<typeof setTimeout> | undefined

  function scheduleRetry(): void {
    const waiting = core.isActive() && !timer ? [...contexts.values()].filter(mayRetry) : []
    if (waiting.length === 0) return
    const delayMs = FIRST_RETRY_MS * 2 ** Math.max(...waiting.map(({ attempts }) => attempts))
    timer = setTimeout(() => void retry(waiting), delayMs)
  }

  async function retry(waiting: PromoPreparationContext[]): Promise<void> {
    timer = undefined
    const left = waiting.filter((context) => core.isCurrent(context) && mayRetry(context))
    await Promise.all(left.map((context) => start(context, { isRetryPass: true })))
    scheduleRetry()
  }

  /** What could only be looked at while an operation was open can be prepared as soon as it has ended. */
  function dropHeldPanels(): void {
    if (core.hasPendingOperation()) return
    for (const context of contexts.values()) {
      const held = readyTiles(context).filter(({ key }) => currentPanel(context, key)?.issue === ORIGINAL_PENDING)
      if (held.length === 0) continue
      for (const { key } of held) context.previews.delete(key)
      refreshPanelState(context)
    }
  }

  /** One pass at a time for each requirement. */
  function start(context: PromoPreparationContext, { isRetryPass = false, isForced = false } = {}): Promise<void> {
    if (context.request) return context.request
    if (context.displayState.state !== 'ready') return Promise.resolve()
    if (isRetryPass) context.attempts += 1
    const tiles = readyTiles(context).filter(({ key }) => {
      const panel = currentPanel(context, key)
      return isRetryPass ? panel && isStillPrepared(panel) : isForced || !panel
    })
    for (const { key } of tiles) if (!context.jobs.has(key)) context.previews.delete(key)
    refreshPanelState(context)
    const request = Promise.all(tiles.map((tile) => jobs().prepare(context, tile, { isRetryPass }))).then(() => {
      context.request = undefined
      scheduleRetry()
    })
    context.request = request
    dependencies.changed()
    return request
  }

  /** Starts every pass that nothing stands in the way of, and gives all that run. */
  function collect(isForced = false): Promise<void>[] {
    const passes = new Set<Promise<void>>()
    const settled = new Map<string, boolean>()
    const needs = new Map(core.state()?.workspace.requirements.map((one) => [one.requirement_id, one.dependencies]))

    function isSettled(context: PromoPreparationContext): boolean {
      const { id } = context.requirement
      const known = settled.get(id)
      if (known !== undefined) return known
      // An asset that depends on itself, directly or through others, waits for none.
      settled.set(id, true)
      const isDone = settle(context)
      settled.set(id, isDone)
      return isDone
    }

    function settle(context: PromoPreparationContext): boolean {
      const { requirement, displayState, displayRequest, state, request } = context
      if (displayState.state !== 'ready') {
        return displayState.state === 'failed' || (!displayRequest && !wanted.has(requirement.id))
      }
      if (state !== 'loading') return true
      const before = (needs.get(requirement.id) ?? []).flatMap((id) => contexts.get(id) ?? [])
      if (!request && !before.every(isSettled)) return false
      passes.add(request ?? start(context, { isForced }))
      return true
    }

    for (const context of contexts.values()) isSettled(context)
    return [...passes]
  }

  async function goOn(first: Promise<void>[]): Promise<void> {
    for (let passes = first; core.isActive() && passes.length > 0; passes = collect()) await Promise.all(passes)
    loop = undefined
    scheduleRetry()
  }

  return {
    start,
    scheduleRetry,
    /** Ends when there is nothing left to prepare. `wantedIds` will have their displays soon, so others wait for them. */
    async prepare(isForced = false, wantedIds: readonly string[] = []): Promise<void> {
      core.guard()
      if (!core.state()) return
      wanted = new Set(wantedIds)
      dropHeldPanels()
      const beginsAnew = isForced && !loop
      if (beginsAnew) for (const context of contexts.values()) Object.assign(context, { state: 'loading', attempts: 0 })
      const passes = collect(beginsAnew)
      if (loop) await Promise.all([loop, ...passes])
      else await (loop = Promise.resolve().then(() => goOn(passes)))
    },
    stop(): void {
      clearTimeout(timer)
      timer = undefined
    },
  }
}
