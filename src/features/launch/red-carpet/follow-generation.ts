import type { RedCarpetGenerationState } from './generation-state'
import type { RedCarpetJob } from './red-carpet-records'
import { createRedCarpetState, type RedCarpetRole, type RedCarpetState } from './red-carpet-state'

interface Visit {
  role: RedCarpetRole
  /** The job whose photos were taken on the carpet already. */
  walkedJobId: string | null
}

/** Where the viewer stands after what was heard of their photo. The very same record when that is where they were. */
export function followGeneration(
  state: RedCarpetState,
  generation: RedCarpetGenerationState,
  { role, walkedJobId }: Visit,
): RedCarpetState {
  const { phase, photo, job, consent } = generation
  const own = { portraitId: 'local-photo', consent } as const
  if (!photo && !job) {
    if (state.portraitId === 'local-photo') return { ...createRedCarpetState(), role, consent }
    // A sample has a consent of its own.
    return state.portraitId ? state : change(state, { consent })
  }
  switch (phase) {
    case 'selected':
      return change(state, { ...createRedCarpetState(), view: 'portrait', role, ...own })
    case 'submitting':
    case 'generating':
    case 'unknown':
    case 'failed':
    case 'cancelled':
      return change(state, { ...own, view: 'styling', stylingStep: stepOf(job) })
    case 'succeeded': {
      if (!job || job.jobId === walkedJobId) return state
      return { ...state, ...own, view: 'red-carpet', cueIndex: 0, capturedCount: 0, capturing: false }
    }
    default:
      return state
  }
}

function stepOf(job: RedCarpetJob | null): number {
  if (!job) return 0
  return job.stage === 'look' ? 1 : 2
}

function change(state: RedCarpetState, fields: Partial<RedCarpetState>): RedCarpetState {
  const next = { ...state, ...fields }
  const isSame = (Object.keys(next) as (keyof RedCarpetState)[]).every((name) => next[name] === state[name])
  return isSame ? state : next
}
