/*
 * Describes the copy of a talk's ending and checks a stored value against it. The small schemas
 * build up to endingSchema, and decodeEndingCopy runs that over an unknown value. One wrong field
 * anywhere refuses the whole copy, and createTalkEnding then shows the live story instead of it.
 */
import * as v from 'valibot'
import { ASSET_STAGES } from '../../project/creation-project'

/**
 * The key must still be there: null passes, a missing field doesn't. Fields in exactOptional are
 * the reverse, as they may be missing but not null.
 */
const orNull = <Schema extends v.GenericSchema>(schema: Schema) => v.nullable(schema)
const text = v.string()
const flag = v.boolean()

const directionSchema = v.object({
  promise: text,
  structure: orNull(v.object({ opening: text, development: text, turn: text, resolution: text })),
})

/**
 * pendingQuestion takes nothing but null, so a loop that carries a question makes the whole copy
 * fail.
 */
const loopSchema = v.object({
  display: v.object({
    state: v.picklist([
      'foreground-waiting',
      'background-waiting',
      'ready-to-confirm',
      'confirming',
      'confirmed',
      'cancelled',
      'blocked-recoverable',
      'blocked-terminal',
    ]),
    action: v.picklist(['none', 'confirm', 'generate-characters', 'recover', 'back-to-interview']),
    copy: text,
    pendingQuestion: v.null(),
  }),
  direction: orNull(directionSchema),
  busy: flag,
  backgroundNext: flag,
  isNextOpen: flag,
})

/**
 * Each line's key has to be one of ASSET_STAGES, so a copy with a stage outside that list is
 * refused. A kept contract also makes release wait for the live one before the copy is dropped.
 */
const contractSchema = v.object({
  storyId: text,
  fingerprint: text,
  title: text,
  subtitle: text,
  lines: v.array(
    v.object({
      key: v.picklist(ASSET_STAGES),
      label: text,
      value: text,
      hint: v.exactOptional(text),
      people: v.exactOptional(v.array(v.object({ id: text, name: text, line: text }))),
      overflow: v.exactOptional(text),
    }),
  ),
  costHint: orNull(text),
  reserveCostHint: v.exactOptional(flag),
  declaration: text,
  confirmLabel: text,
  dismissLabel: text,
  confirmDisabled: v.exactOptional(flag),
})

/**
 * The stored busy has no effect on the screen, because createTalkEnding sets it to true while the
 * copy is shown.
 */
const writingNoticeSchema = v.object({
  title: text,
  state: v.picklist(['done', 'failed', 'unknown']),
  activity: text,
  metadata: text,
  canPreview: flag,
  retryable: flag,
  hasOutline: flag,
  busy: flag,
  retryRecoveryState: text,
})

/** Lines between the words, which tell what the steps of the story have brought. */
const storyLineSchema = v.object({
  id: text,
  role: v.literal('assistant'),
  content: text,
  timestamp: v.number(),
  assetNotice: v.object({ noticeId: text, storyId: text, stage: text, chapterId: v.exactOptional(text) }),
})

/**
 * The timestamps of the lines are needed to sort them back among the rows of the chat.
 */
const endingSchema = v.object({
  focusLabel: text,
  lines: v.array(storyLineSchema),
  loop: orNull(loopSchema),
  standing: orNull(v.object({ text, isMaking: flag, retryLabel: orNull(text), busy: flag })),
  stageAdvance: orNull(v.object({ title: text, text, action: text, view: v.exactOptional(text), busy: flag })),
  contract: orNull(contractSchema),
  readinessHint: orNull(text),
  manuscript: orNull(v.object({ key: text, timestamp: v.number() })),
  notice: orNull(writingNoticeSchema),
})

/** What the end of a talk has told of its story when it was seen last, as the phone keeps it. */
export type EndingCopy = v.InferOutput<typeof endingSchema>

/**
 * safeParse reports a mismatch as a result and doesn't throw, so an unusable copy ends as null.
 */
export const decodeEndingCopy = (value: unknown): EndingCopy | null => {
  const result = v.safeParse(endingSchema, value)
  return result.success ? result.output : null
}
