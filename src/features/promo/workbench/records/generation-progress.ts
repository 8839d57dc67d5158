/*
 * Decodes how far a video has come and whether one was begun, and ties both to the handoff they
 * belong to. The field schemas run first, then holdsTogether compares the fields of a progress
 * with one another, and last ofHandoff compares the record's handoff with the one the caller
 * passes. The factories progressOf and videoStartOf let a larger record decode these parts once it
 * knows its own handoff.
 */
import * as v from 'valibot'
import { wholeNumber } from '@/lib/decode'
import { dubLanguage, id, isSameVersion, optional, versionRef, workbenchDecoder, type PromoVersionRef } from './fields'

/**
 * At least one clip is expected, so 0 of 0 cannot pass for a finished job.
 */
const videosSchema = v.pipe(
  v.object({ total: v.pipe(wholeNumber, v.minValue(1), v.maxValue(128)), completed: wholeNumber }),
  v.check(({ total, completed }) => completed <= total),
)
const postersSchema = v.object({ total: v.literal(1), completed: v.pipe(wholeNumber, v.maxValue(1)) })
const workState = v.picklist(['waiting', 'running', 'checking', 'blocked', 'completed'])

const progressFields = v.object({
  handoff: versionRef,
  state: workState,
  reason: v.nullable(v.picklist(['budget', 'unavailable', 'original', 'settlement'])),
  videos: videosSchema,
  posters: postersSchema,
  editorial_stage: optional(v.picklist(['preparing_package', 'editing'])),
  poster_state: optional(workState),
  editorial_state: optional(v.picklist(['queued', 'running', 'checking', 'blocked'])),
  editorial_issue: optional(v.literal('workflow_incompatible')),
})
/** How far the clips, the poster and the cut of a video are. */
export type PromoGenerationProgress = v.InferOutput<typeof progressFields>
const progressSchema = v.pipe(progressFields, v.check(holdsTogether))

/**
 * A rule is broken only by a true condition with a false consequence; where the condition does not
 * apply, it holds.
 */
const implies = (condition: boolean, consequence: boolean): boolean => !condition || consequence

/**
 * With 4 of 4 clips and 0 of 1 posters, hasVideos is true and hasPoster false, so the state
 * 'completed' breaks the first rule, while 'running' with a null reason keeps it.
 */
function holdsTogether(progress: PromoGenerationProgress): boolean {
  const { state, reason, videos, posters, editorial_stage: stage, editorial_state: cut } = progress
  const { poster_state: poster, editorial_issue: issue } = progress
  const hasVideos = videos.completed === videos.total
  const hasPoster = posters.completed === 1
  // The rules on 'checking' and 'blocked' work both ways: 'blocked' needs 'budget' or
  // 'unavailable', and either of these reasons needs 'blocked'. A cut needs all clips, but
  // finished clips do not need a cut.
  return [
    implies(state === 'completed', hasVideos && hasPoster),
    (state === 'checking') === (reason === 'original' || reason === 'settlement'),
    (state === 'blocked') === (reason === 'budget' || reason === 'unavailable'),
    implies(poster !== undefined, (poster === 'completed') === hasPoster),
    implies(cut === 'queued', stage === 'preparing_package'),
    implies(cut === 'running', stage === 'editing'),
    implies(cut !== undefined, hasVideos),
    implies(cut === 'blocked', state === 'blocked'),
    implies(cut === 'checking', state === 'checking'),
    implies(issue !== undefined, cut === 'queued' && state === 'blocked' && reason === 'unavailable'),
  ].every(Boolean)
}

/** A video that was begun belongs to the assets that were handed over, and to no others. */
const ofHandoff = <Schema extends v.GenericSchema<unknown, { handoff: PromoVersionRef }>>(
  schema: Schema,
  handoff: PromoVersionRef | null | undefined,
) =>
  v.pipe(
    schema,
    v.check((value) => isSameVersion(value.handoff, handoff)),
  )

const videoStartSchema = v.object({ state: v.literal('queued'), handoff: versionRef, language: dubLanguage })
export type PromoVideoStart = v.InferOutput<typeof videoStartSchema>

export const progressOf = (handoff: PromoVersionRef | null | undefined) => ofHandoff(progressSchema, handoff)
export const videoStartOf = (handoff: PromoVersionRef | null | undefined) => ofHandoff(videoStartSchema, handoff)

/**
 * A missing or null handoff matches no record, so the decoder then refuses whatever it is given.
 */
export const decodePromoGenerationProgress = (value: unknown, handoff?: PromoVersionRef | null) =>
  workbenchDecoder(progressOf(handoff))(value)
export const decodePromoVideoStart = (value: unknown, handoff?: PromoVersionRef | null) =>
  workbenchDecoder(videoStartOf(handoff))(value)

/** A video that begins by itself once all assets are there. */
export const videoStartRequestSchema = v.object({
  operation_key: id,
  language: dubLanguage,
  state: v.picklist(['pending', 'blocked']),
})
export type PromoVideoStartRequest = v.InferOutput<typeof videoStartRequestSchema>
export const decodePromoVideoStartRequest = workbenchDecoder(videoStartRequestSchema)
