import { shallowReactive, watch } from 'vue'
import { showToast } from '@/platform/messages'
import type { PromoAssetUse } from '../../workbench/records/asset-use'
import type { PromoAssetUseEntry } from '../../workbench/controller/recovery-record'
import type { PromoAssetTile } from '../../workbench/tiles/asset-tile'
import { toPromoWorkbenchError } from '../../workbench/workbench-error'
import type { PromoAssetWorkbenchOptions } from './asset-options'
import type { PromoCandidatePreview } from './candidate-preview'
import type { PromoGenerationRun } from './generation-run'

/** The newest choice of a requirement that is known, which a workspace may not tell yet. */
export interface PromoSelectionFact {
  tile: PromoAssetTile
  revision: number
}

/** What all parts of the controller read. Each field is written by one of them, and whose it is stands in its `AssetsOf`. */
export interface AssetsRecord {
  isBusy: boolean
  /** Shown in the form and in the sheet of a candidate. */
  error: string

  tiles: readonly PromoAssetTile[]
  listState: 'loading' | 'ready' | 'failed'
  moreState: null | 'loading' | 'failed'
  /** Null when there are no further tiles. */
  cursor: 'prepared-more' | null
  /** By requirement. */
  selectionFacts: ReadonlyMap<string, PromoSelectionFact>
  /** What somebody has typed for the requirement. */
  description: string

  preview: PromoCandidatePreview | null
  /** The generation that is followed. */
  run: PromoGenerationRun | null

  /** The workbench waits to hear what became of an operation. */
  isPending: boolean
  /** The server waits for something before it goes on with it. */
  isPaused: boolean
  assetUses: readonly PromoAssetUseEntry[]
  /** What was last heard of uses that the server makes by itself, by operation. */
  useStates: ReadonlyMap<string, PromoAssetUse['state']>
  confirmationState: 'idle' | PromoAssetUse['state']
  /** A choice is on its way, and the server didn't say what became of it. */
  unverifiedUseKey: string
}

/** The record as one part sees it: it writes the fields that it names, and reads all others. */
export type AssetsOf<Own extends keyof AssetsRecord> = Readonly<AssetsRecord> & Pick<AssetsRecord, Own>

interface BusyOptions {
  /** False gives the task up, and makes room for the next one. */
  isWanted?: () => boolean
  onFailure?: (failure: unknown) => void
}

export type AssetsCore = ReturnType<typeof createAssetsCore>

export function createAssetsCore(options: PromoAssetWorkbenchOptions) {
  const assets = shallowReactive<AssetsRecord>({
    isBusy: false,
    error: '',
    tiles: [],
    listState: 'loading',
    moreState: null,
    cursor: null,
    selectionFacts: new Map(),
    description: '',
    preview: null,
    run: null,
    isPending: false,
    isPaused: false,
    assetUses: [],
    useStates: new Map(),
    confirmationState: 'idle',
    unverifiedUseKey: '',
  })
  let isMounted = true
  /** Grows when another asset comes on the screen, or the page goes. */
  let scope = 0
  /** What is under way, and holds up everything else. */
  let holder: object | undefined
  let lastWarning = ''

  /** Call it before waiting. The result tells whether the answer still belongs to what is on the screen. */
  function capture(): () => boolean {
    const [began, workbench, id] = [scope, options.controller(), options.requirement()?.id]
    return () =>
      isMounted &&
      scope === began &&
      options.active() &&
      options.controller() === workbench &&
      options.requirement()?.id === id
  }

  function say(text: string): void {
    if (isMounted) showToast({ text })
  }

  function report(failure: unknown): void {
    const { kind, message } = toPromoWorkbenchError(failure)
    if (kind === 'forbidden') options.invalidated(failure)
    else assets.error = message
  }

  function release(): void {
    holder = undefined
    assets.isBusy = false
  }

  function warnOfInputs(): void {
    try {
      const warning = options.controller()?.inputWarning() ?? ''
      if (warning && warning !== lastWarning) say(warning)
      lastWarning = warning
    } catch {
      // After access was lost there is no warning.
    }
  }

  return {
    assets,
    capture,
    say,
    report,
    /** For tasks in the background: a failure is told only while the creator waits for the result. */
    reportQuietly(failure: unknown, isWanted: boolean): void {
      const { kind, message } = toPromoWorkbenchError(failure)
      if (kind === 'forbidden') options.invalidated(failure)
      else if (isWanted) say(message)
    },

    /** Runs one thing at a time. Gives nothing when it can't begin, fails, or ends on another screen. */
    async runBusy<T>(
      action: (isCurrent: () => boolean, givenUp: AbortSignal) => Promise<T>,
      { isWanted = () => true, onFailure = report }: BusyOptions = {},
    ): Promise<T | undefined> {
      if (!isMounted || assets.isBusy || !options.active() || options.characterPending()) return undefined
      const isCurrent = capture()
      const own = {}
      const releaseOwn = (): void => void (holder === own && release())
      const givenUp = new AbortController()
      const giveUp = (): void => {
        givenUp.abort()
        releaseOwn()
      }
      const stopWatching = watch(isWanted, (is) => void (is || giveUp()), { flush: 'sync' })
      holder = own
      assets.isBusy = true
      assets.error = ''
      try {
        const result = await action(isCurrent, givenUp.signal)
        return isCurrent() ? result : undefined
      } catch (failure) {
        if (isCurrent()) onFailure(failure)
        return undefined
      } finally {
        stopWatching()
        releaseOwn()
        if (isCurrent()) warnOfInputs()
      }
    },

    /** What is under way goes on, and holds up nothing any more. */
    release,

    /** Nothing new may begin before what is open has been settled. */
    isHeldUp: (): boolean => assets.isPending || options.characterPending() || options.restoring(),

    /** Answers to earlier requests no longer count. */
    renew(): void {
      scope += 1
      release()
      assets.error = ''
    },
    end(): void {
      isMounted = false
      scope += 1
    },
    isMounted: (): boolean => isMounted,
  }
}
