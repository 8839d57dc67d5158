import type { PromoMediaRef } from '../workbench/records/fields'
import { isPromoRunStopped } from '../workbench/run-states'
import { newestFirst, type OperationTurns } from './operation-turns'
import { mediaRole } from './person-media'
import type { GenerationCandidate, PersonGenerationJob, PersonPeriod, PersonRecord, PersonUse } from './person-records'

/** One picture of a person that was drawn. */
export interface GeneratedPortrait {
  personId: string
  job: PersonGenerationJob
  candidate: GenerationCandidate & { outputs: { image: PromoMediaRef } }
}

export type PersonGenerationOutcome = 'completed' | 'failed' | 'unknown'

export const jobsOf = ({ receipt }: PersonUse): PersonGenerationJob[] =>
  receipt && 'jobs' in receipt ? receipt.jobs : []

/** The newest drawing of each person. The person who was ordered last comes first. */
export type LatestGenerations = ReadonlyMap<string, PersonUse>

/** Decides who is the newest drawing of a person. Only the turns count, never the places of the uses. */
export function latestCompletedGenerations(uses: Iterable<PersonUse>, turns: OperationTurns): LatestGenerations {
  const latest = new Map<string, PersonUse>()
  for (const use of newestFirst(uses, turns)) {
    const { kind, state, person_id: personId } = use
    const isDrawn = kind === 'person-generation' && state === 'completed' && personId
    if (isDrawn && !latest.has(personId)) latest.set(personId, use)
  }
  return latest
}

function isPicture(image: PromoMediaRef | undefined): image is PromoMediaRef {
  if (!image?.media_version_ref || !/^[a-f0-9]{64}$/i.test(image.sha256)) return false
  const size = Number(image.byte_count)
  return /^\d+$/.test(image.byte_count) && Number.isSafeInteger(size) && size > 0
}

const isUsable = (candidate: GenerationCandidate): candidate is GeneratedPortrait['candidate'] =>
  Boolean(candidate.candidate_set_ref && candidate.candidate_key) && isPicture(candidate.outputs.image)

function isWanted({ periods = [] }: PersonUse, job: PersonGenerationJob): boolean {
  if (!job.operation_key || !job.requirement_id) return false
  return (
    periods.length === 0 ||
    periods.some((one) => one.period_id === job.period_id && one.requirement_ids.includes(job.requirement_id))
  )
}

/** One for each job that gave a picture. The first is the person's cover. */
export function generatedPortraits(use: PersonUse): GeneratedPortrait[] {
  const { kind, state, person_id: personId } = use
  if (kind !== 'person-generation' || state !== 'completed' || !personId) return []
  return jobsOf(use).flatMap((job) => {
    const candidate = isWanted(use, job) ? job.candidates.find(isUsable) : undefined
    return candidate ? [{ personId, job, candidate }] : []
  })
}

export const firstGeneratedPortrait = (use: PersonUse): GeneratedPortrait | null => generatedPortraits(use)[0] ?? null

/** Null while it goes on, and for anything that draws nobody. */
export function personGenerationOutcome(use: PersonUse): PersonGenerationOutcome | null {
  if (use.kind !== 'person-generation') return null
  if (use.state === 'completed') return 'completed'
  const jobs = jobsOf(use)
  if (jobs.some(isPromoRunStopped)) return 'failed'
  const states = [use.state, ...jobs.flatMap((job) => [job.state, job.run?.state])]
  return states.some((state) => state === 'blocked' || state === 'unbound' || state === 'unknown') ? 'unknown' : null
}

function holdsPicture({ media }: PersonPeriod, { outputs: { image } }: GenerationCandidate): boolean {
  return media.some(
    (own) =>
      image !== undefined &&
      own.sha256 === image.sha256 &&
      own.byte_count === image.byte_count &&
      (own.role ?? '') === mediaRole(image),
  )
}

/** Whether the library has all that was drawn of this person. */
export function libraryPersonCoversGeneration(person: PersonRecord, use: PersonUse): boolean {
  const portraits = generatedPortraits(use)
  const periodOf = (periodId: string) => person.periods.find((period) => period.period_id === periodId)
  return (
    portraits.length > 0 &&
    portraits.length === jobsOf(use).length &&
    (use.periods ?? []).every(({ period_id }) => (periodOf(period_id)?.media.length ?? 0) > 0) &&
    portraits.every(({ job }) => {
      const period = periodOf(job.period_id)
      return period !== undefined && job.candidates.every((candidate) => holdsPicture(period, candidate))
    })
  )
}

const PAUSES = ['promo_q4_execution_paused', 'promo_q4_session_changed']

/** It goes on as soon as somebody asks for it. */
export const isPaused = (use: PersonUse): boolean =>
  use.state === 'blocked' &&
  PAUSES.includes(use.issue_code ?? '') &&
  personGenerationOutcome(use) !== 'failed' &&
  !jobsOf(use).some((job) => job.run?.issue_code === 'image_manual_review')
