import {
  isFinalJob,
  type RedCarpetCapability,
  type RedCarpetGenerationContext,
  type RedCarpetJob,
} from './red-carpet-records'
import type { RedCarpetClient } from './red-carpet-client'

export type PhotoSource = 'album' | 'camera'

export interface RedCarpetPhoto {
  source: PhotoSource
  filePath: string
  width: number
  height: number
  sizeBytes: number
  format: 'jpeg' | 'png' | 'webp'
}

export type RedCarpetPhotoPick =
  | ({ kind: 'selected' } & RedCarpetPhoto)
  | { kind: 'cancelled' }
  | { kind: 'failed'; message: string }

export interface RedCarpetPhotoPicker {
  pick(source: PhotoSource): Promise<RedCarpetPhotoPick>
  cancel(): void
  dispose(): void
}

export interface RedCarpetGenerationState {
  readonly phase:
    | 'idle'
    | 'picking'
    | 'selected'
    | 'submitting'
    | 'generating'
    | 'succeeded'
    | 'failed'
    | 'cancelled'
    | 'unknown'
  readonly capability: RedCarpetCapability | null
  readonly photo: RedCarpetPhoto | null
  readonly consent: boolean
  /** Of the job that this attempt has ordered. */
  readonly requestKey: string | null
  readonly job: RedCarpetJob | null
  readonly message: string
  /** Nothing more is asked by itself: the viewer has to. */
  readonly pollingExhausted: boolean
}

export interface RedCarpetGenerationOptions {
  api: RedCarpetClient
  picker: RedCarpetPhotoPicker
  /** Changes with user, session and service. Empty when nobody is signed in. */
  owner(): string
  context(): RedCarpetGenerationContext | undefined
  /** A new request key each time. */
  key(): string
  /** Whether a job that is under way already is taken over. */
  adoptCurrentJob?: boolean
  publish(state: RedCarpetGenerationState): void
  runtime?: { setTimer(callback: () => void, delayMs: number): unknown; clearTimer(handle: unknown): void }
  maxPolls?: number
}

export const createGenerationState = (capability: RedCarpetCapability | null = null): RedCarpetGenerationState => ({
  phase: 'idle',
  capability,
  photo: null,
  consent: false,
  requestKey: null,
  job: null,
  message: '',
  pollingExhausted: false,
})

/** A photo was ordered, or found, and its end isn't known. */
export const isPhotoUnderWay = ({ phase }: RedCarpetGenerationState): boolean =>
  phase === 'submitting' || phase === 'generating' || phase === 'unknown'

const PHASES: Record<RedCarpetJob['status'], RedCarpetGenerationState['phase']> = {
  uploading: 'generating',
  queued: 'generating',
  running: 'generating',
  succeeded: 'succeeded',
  failed: 'failed',
  expired: 'failed',
  cancelled: 'cancelled',
  unknown: 'unknown',
}

/**
 * The state with what was heard of its job. An end that is known stays when older answers come late; only its pictures may
 * move.
 */
export function withJob(state: RedCarpetGenerationState, job: RedCarpetJob): RedCarpetGenerationState {
  if (state.job && isFinalJob(state.job) && job.status !== state.job.status) return state
  const phase = PHASES[job.status]
  const message = phase === 'unknown' ? '生成结果正在核对，请勿重复提交' : (job.failureMessage ?? '')
  return { ...state, job, phase, message, pollingExhausted: false }
}
