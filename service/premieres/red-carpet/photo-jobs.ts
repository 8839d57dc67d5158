/*
 * Keeps the photo jobs of a world and works out from the clock how far each one has come. No timer
 * or worker runs: a job holds only its start and perhaps its cancellation, and status, stage and
 * finished pictures are derived from these whenever somebody asks. Starting adds to the list,
 * cancelling writes one time into the job, and describing changes nothing.
 */
import { randomUUID } from 'node:crypto'
import type { redCarpetJobSchema } from '@/features/launch/red-carpet/red-carpet-records'
import { MEDIA_ORIGIN } from '../../../dev/media-places'
import { Refusal, type Reply } from '../../replies'
import type { World } from '../../world'

/**
 * The order counts: a picture is ready once its index is below the number of stages done.
 */
const STAGES = ['look', 'left', 'front', 'right'] as const
export type Shot = (typeof STAGES)[number]

/**
 * Four stages make 15 seconds for a whole job.
 */
const STAGE_MS = 3750
const CANCEL_LATE_MS = 3000
const DAY_MS = 24 * 3_600_000
const JOBS_A_DAY = 20

export interface PhotoJob {
  jobId: string
  ownerId: string
  requestKey: string
  /** As an address that holds all of it. */
  photo: string
  startedAtMs: number
  cancelledAtMs?: number
}

type Described = Reply<typeof redCarpetJobSchema>

/**
 * The list hangs on the world itself and is made on first use. Callers get the very same array,
 * which is why a push into it lasts.
 */
export function photoJobsOf(world: World): PhotoJob[] {
  const holder: World & { photoJobs?: PhotoJob[] } = world
  return (holder.photoJobs ??= [])
}

/** What was cancelled never gets its last photo. */
function stagesDone({ startedAtMs, cancelledAtMs = Infinity }: PhotoJob, nowMs: number): number {
  const most = cancelledAtMs === Infinity ? STAGES.length : STAGES.length - 1
  // The clock stops at the cancellation. A job cancelled after 8000 ms has floor(8000 / 3750) = 2
  // stages done, however much later one asks.
  return Math.min(most, Math.floor((Math.min(nowMs, cancelledAtMs) - startedAtMs) / STAGE_MS))
}

function statusOf(job: PhotoJob, nowMs: number): Described['status'] {
  // A cancellation can lie in the future, and until then the job counts as running.
  if (job.cancelledAtMs !== undefined) return nowMs >= job.cancelledAtMs ? 'cancelled' : 'running'
  return stagesDone(job, nowMs) === STAGES.length ? 'succeeded' : 'running'
}

export const isInWork = (job: PhotoJob, nowMs: number): boolean => statusOf(job, nowMs) === 'running'

export function describeJob(job: PhotoJob, nowMs: number): Described {
  const done = stagesDone(job, nowMs)
  const isReady = (shot: Shot): boolean => STAGES.indexOf(shot) < done
  const pictureOf = (shot: Shot) => ({
    mediaId: `${job.jobId}-${shot}`,
    url: `${MEDIA_ORIGIN}/red-carpet/${job.jobId}/${shot}.svg`,
  })
  // After 8000 ms two stages are done: look and left have pictures, and the stage is "front". With
  // all four done the index runs past the list, which gives "completed".
  return {
    jobId: job.jobId,
    status: statusOf(job, nowMs),
    stage: STAGES[done] ?? 'completed',
    look: isReady('look') ? pictureOf('look') : null,
    outputs: (['left', 'front', 'right'] as const).filter(isReady).map((angle) => ({ ...pictureOf(angle), angle })),
    payer: 'platform',
    failureMessage: null,
    errorCode: null,
  }
}

/** The same key always stands for the same job. */
export function startJob(world: World, order: Pick<PhotoJob, 'ownerId' | 'requestKey' | 'photo'>): PhotoJob {
  const nowMs = Date.now()
  const own = photoJobsOf(world).filter(({ ownerId }) => ownerId === order.ownerId)
  // Comes before both refusals, so a request sent twice gets its job back even while that one runs
  // or the day is used up.
  const known = own.find(({ requestKey }) => requestKey === order.requestKey)
  if (known) return known
  if (own.some((job) => isInWork(job, nowMs))) throw new Refusal(409, 'red_carpet_job_in_progress')
  // A sliding window of 24 hours, not a calendar day. Cancelled jobs count as well.
  if (own.filter(({ startedAtMs }) => startedAtMs > nowMs - DAY_MS).length >= JOBS_A_DAY) {
    throw new Refusal(429, 'red_carpet_daily_limit')
  }
  const job = { jobId: randomUUID(), ...order, startedAtMs: nowMs }
  photoJobsOf(world).push(job)
  return job
}

/** The last photo can't be stopped at once. */
export function cancelJob(job: PhotoJob, nowMs: number): void {
  // A second call must not move a cancellation that is already set.
  if (!isInWork(job, nowMs) || job.cancelledAtMs !== undefined) return
  // Three stages done means that the last photo is in work, from 11250 ms on. Cancelled at 14000
  // ms, the job runs on until 17000 ms and then ends as cancelled with three pictures.
  job.cancelledAtMs = nowMs + (stagesDone(job, nowMs) === STAGES.indexOf('right') ? CANCEL_LATE_MS : 0)
}
