import * as v from 'valibot'
import { decodeOrNull, lenient, lenientOrNull, listOrEmpty, nonEmpty, textOrEmpty, trimmedOrEmpty } from '@/lib/decode'

const loopSchema = v.looseObject({
  id: nonEmpty,
  phase: textOrEmpty,
  stateVersion: lenient(v.number()),
  pendingQuestion: lenientOrNull(
    v.looseObject({ id: nonEmpty, question: textOrEmpty, options: listOrEmpty(v.unknown()) }),
  ),
  processing: lenient(v.looseObject({ foregroundWaitElapsed: v.fallback(v.optional(v.boolean(), false), false) })),
  failure: lenientOrNull(v.looseObject({ code: textOrEmpty, message: textOrEmpty, recoverable: lenient(v.boolean()) })),
  cardRef: listOrEmpty(v.looseObject({ storyId: trimmedOrEmpty })),
  directionPreview: lenient(
    v.looseObject({
      promise: textOrEmpty,
      structure: lenient(
        v.object({ opening: textOrEmpty, development: textOrEmpty, turn: textOrEmpty, resolution: textOrEmpty }),
      ),
    }),
  ),
  object: lenient(v.looseObject({ ref: textOrEmpty, versionRef: textOrEmpty })),
})

/** The talk about a story's direction: questions, a proposal, and the yes to it. Read leniently, as the server sends it. */
export type CreationLoop = v.InferOutput<typeof loopSchema>

export const decodeCreationLoop = (value: unknown): CreationLoop | null => decodeOrNull(loopSchema, value)

/** The story whose direction it is. */
export const loopStoryId = (loop: CreationLoop | null | undefined): string | null => loop?.cardRef[0]?.storyId || null

/** A question that is answered by writing into the chat. */
export const awaitsFreeTextAnswer = (loop: CreationLoop | null): boolean =>
  loop?.phase === 'awaiting_answer' && loop.pendingQuestion !== null && loop.pendingQuestion.options.length === 0
