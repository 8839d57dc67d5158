/*
 * Joins the parts of the preparation around one shared core and gives the page a single object to
 * work with. What observe takes in, the displays turn into rows, and the passes and jobs make
 * panels for the tiles in them. The parts share the core's contexts, keyed by requirement id; the
 * methods below that take an id do nothing when there is no context for it.
 */
import { findChosenResult } from './candidate-list'
import { createConfirmationRetry } from './confirmation-retry'
import { createDisplaySnapshots } from './display-snapshot'
import { createDisplays } from './displays'
import { createGeneratedResults } from './generated-results'
import { createObserver } from './observe'
import { createPanelJobs, type PanelJobs } from './panel-jobs'
import { createPanelPasses } from './panel-passes'
import { currentPanel, readyTiles } from './panel-state'
import { createAssetPreparationCore } from './asset-preparation-core'
import type { PromoPreparationContext, PromoPreparationDependencies } from './preparation-types'
import { sameTileMedia } from '../../workbench/tiles/asset-tile'

export type PromoAssetPreparation = ReturnType<typeof createPromoAssetPreparation>

/**
 * Prepares ahead what somebody will see and confirm: for each requirement a row of candidates, and for each candidate the panel
 * with which it is confirmed. It asks a few things at a time, and first for what is on the screen.
 */
export function createPromoAssetPreparation(dependencies: PromoPreparationDependencies) {
  const core = createAssetPreparationCore(dependencies)
  const { contexts } = core
  const { observe, identity } = createObserver(core)
  // load is kept out of the returned object; more and retry below use it and go on with the panels
  // once it has filled the row.
  const { load, ...displays } = createDisplays(core)
  // Passes and jobs need each other. The function puts off reading jobs, which has no value until
  // the next line has run.
  const passes = createPanelPasses(core, () => jobs)
  const jobs: PanelJobs = createPanelJobs(core, passes.scheduleRetry)

  /** The one that was drawn last and is offered as the choice, once its picture can be seen. */
  function generatedChoice({ requirement, displayState }: PromoPreparationContext) {
    const state = core.isActive() ? core.state() : undefined
    const chosen = state && findChosenResult(state, requirement, core.choiceOf(requirement))
    const shown = chosen && displayState.tiles.find(({ key }) => key === chosen.key)
    // The same key isn't enough: the tile in the row must also have the same media as the result
    // that was found, and a picture to show.
    return shown && (shown.displayImage || shown.thumbnail) && sameTileMedia(shown, chosen) ? shown : null
  }

  return {
    observe,
    ...displays,
    ...createDisplaySnapshots(core, identity),
    prepare: passes.prepare,
    prepareGenerated: createGeneratedResults(core),
    retryConfirmation: createConfirmationRetry(core, jobs),

    context(requirementId: string) {
      const context = contexts.get(requirementId)
      if (!context) return null
      const { tiles, selected, more, moreState } = context.displayState
      return { ...context, tiles, selected, more, moreState, generatedChoice: generatedChoice(context) }
    },

    /** Somebody has opened this one: it goes first. */
    async prepareCandidate(requirementId: string, tileKey: string): Promise<void> {
      void displays.readLostPictures(requirementId)
      const context = contexts.get(requirementId)
      const tile = context?.displayState.state === 'ready' && readyTiles(context).find(({ key }) => key === tileKey)
      // A finished panel is left alone. With a job still in the map the call goes on, so that the
      // job can be given priority.
      if (!context || !tile || (currentPanel(context, tileKey) && !context.jobs.has(tileKey))) return
      await jobs.prepare(context, tile, { isPriority: true })
    },

    async more(requirementId: string): Promise<void> {
      const context = contexts.get(requirementId)
      if (!context || !core.isCurrent(context) || context.displayRequest) return
      // Noted before loading, which puts a new list in place of this one. With four tiles known
      // and six afterwards, panels are begun for the two new ones.
      const known = new Set(context.displayState.tiles.map(({ key }) => key))
      if (!(await load(context, 'more')) || !core.isCurrent(context)) return
      for (const tile of readyTiles(context)) if (!known.has(tile.key)) void jobs.prepare(context, tile)
    },

    /** Reads everything about a requirement anew. */
    async retry(requirementId: string): Promise<void> {
      const context = contexts.get(requirementId)
      // The row comes first, since panels are made for the tiles in it. If it isn't filled,
      // attempts and panels stay untouched.
      if (!context || !(await load(context, 'refresh')) || !core.isCurrent(context)) return
      context.attempts = 0
      await passes.start(context, { isForced: true })
    },

    // False without a state, but true for a state with no requirements, as nothing is left to wait
    // for.
    ready: (): boolean => core.state()?.requirements.every(({ id }) => contexts.get(id)?.state === 'ready') ?? false,
    failed: (): boolean => [...contexts.values()].some(({ state }) => state === 'failed'),
    pending: (): boolean => [...contexts.values()].some(({ state }) => state === 'waiting'),

    dispose(): void {
      passes.stop()
      core.dispose()
    },
  }
}
