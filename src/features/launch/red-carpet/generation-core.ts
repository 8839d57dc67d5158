import {
  createGenerationState,
  withJob,
  type RedCarpetGenerationOptions,
  type RedCarpetGenerationState,
} from './generation-state'
import type { RedCarpetJob } from './red-carpet-records'

export type GenerationCore = ReturnType<typeof createGenerationCore>

/** The one state that all parts read, and whether a late answer still counts. */
export function createGenerationCore({
  owner,
  publish,
  onOwnerChange,
}: Pick<RedCarpetGenerationOptions, 'owner' | 'publish'> & { onOwnerChange(): void }) {
  let state = createGenerationState()
  let heldOwner = owner()
  let action = 0
  let isVisible = true
  let isDisposed = false

  function show(next: RedCarpetGenerationState): void {
    if (isDisposed || next === state) return
    state = next
    publish(next)
  }

  /** Somebody else finds nothing of what was there. */
  function isCurrent(): boolean {
    if (isDisposed) return false
    if (owner() === heldOwner) return true
    onOwnerChange()
    return false
  }

  return {
    state: () => state,
    show,
    change: (fields: Partial<RedCarpetGenerationState>): void => show({ ...state, ...fields }),
    showJob: (job: RedCarpetJob): void => show(withJob(state, job)),

    isCurrent,
    hasOwner: (): boolean => isCurrent() && heldOwner !== '',
    isVisible: (): boolean => isVisible && !isDisposed,
    setVisible: (visibility: boolean): void => void (isVisible = visibility),

    /** True as long as the same person is here and has begun nothing new. */
    capture(): () => boolean {
      const [startOwner, startAction] = [heldOwner, action]
      return () => isCurrent() && heldOwner === startOwner && action === startAction
    },
    /** Answers to an earlier action count no more. */
    beginAction: (): void => void (action += 1),
    takeOwner: (): void => void (heldOwner = owner()),
    dispose: (): void => void (isDisposed = true),
  }
}
