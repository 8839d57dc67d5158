import * as v from 'valibot'
import { decodeOrNull, lenient } from '@/lib/decode'
import { listOf, trimmedText } from '../../project/asset-reading'

const id = v.pipe(v.string(), v.nonEmpty())
const text = v.fallback(v.optional(v.string(), ''), '')

const loopSchema = v.looseObject({
  id,
  phase: text,
  stateVersion: lenient(v.number()),
  pendingQuestion: v.fallback(
    v.optional(v.nullable(v.looseObject({ id, question: text, options: listOf(v.unknown()) })), null),
    null,
  ),
  processing: lenient(v.looseObject({ foregroundWaitElapsed: v.fallback(v.optional(v.boolean(), false), false) })),
  failure: v.fallback(
    v.optional(v.nullable(v.looseObject({ code: text, message: text, recoverable: lenient(v.boolean()) })), null),
    null,
  ),
  cardRef: listOf(v.looseObject({ storyId: trimmedText })),
  directionPreview: lenient(
    v.looseObject({
      promise: text,
      structure: lenient(v.object({ opening: text, development: text, turn: text, resolution: text })),
    }),
  ),
  object: lenient(v.looseObject({ ref: text, versionRef: text })),
})

/** The talk about a story's direction: questions, a proposal, and the yes to it. Read leniently, as the server sends it. */
export type CreationLoop = v.InferOutput<typeof loopSchema>

export const decodeCreationLoop = (value: unknown): CreationLoop | null => decodeOrNull(loopSchema, value)

/** The story whose direction it is. */
export const loopStoryId = (loop: CreationLoop | null | undefined): string | null => loop?.cardRef[0]?.storyId || null

/** A question that is answered by writing into the chat. */
export const awaitsFreeTextAnswer = (loop: CreationLoop | null): boolean =>
  loop?.phase === 'awaiting_answer' && loop.pendingQuestion !== null && loop.pendingQuestion.options.length === 0
