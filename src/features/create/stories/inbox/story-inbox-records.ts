import * as v from 'valibot'
import {
  filledTrimmed,
  flagOrFalse,
  lenient,
  listOrEmpty,
  textIfGiven,
  trimmedOrEmpty,
  trimmedOrNull,
  wholeNumber,
} from '@/lib/decode'

/** Null says that there is no such version; a missing key, that the server doesn't know the field yet. */
const productionVersionId = v.optional(trimmedOrNull)

/** How far the work on a story has come. */
export const taskProgressFields = {
  /** Grows with every change of the task. */
  revision: v.pipe(wholeNumber, v.minValue(1)),
  status: v.picklist([
    'queued',
    'running',
    'retrying',
    'action_required',
    'failed',
    'completed',
    'cancelling',
    'cancelled',
  ]),
  productStage: v.picklist(['planning', 'creating', 'delivering', 'completed']),
  activity: v.picklist(['planning', 'writing', 'reviewing', 'revising', 'importing', 'completed']),
  /** "ready": the chat in which the work goes on can be opened. */
  foregroundStatus: v.picklist(['preparing', 'ready']),
  /** The request that has started the task. */
  startRequestId: lenient(filledTrimmed),
  publicChatId: lenient(filledTrimmed),
  title: lenient(filledTrimmed),
  errorCode: lenient(filledTrimmed),
  canPreview: flagOrFalse,
  canAdopt: flagOrFalse,
  canResume: flagOrFalse,
}

const generationFields = {
  kind: v.literal('generation'),
  storyId: filledTrimmed,
  assetId: trimmedOrNull,
  state: v.picklist(['queued', 'generating', 'failed']),
  stage: v.fallback(v.optional(v.picklist(['generating', 'failed']), 'generating'), 'generating'),
  createdAt: trimmedOrEmpty,
  updatedAt: trimmedOrEmpty,
}

/** Some answers name the step of a task `stage` only. */
export const withProductStage = (told: Readonly<Record<string, unknown>>): Record<string, unknown> => ({
  ...told,
  productStage: told.productStage ?? told.stage,
})

const taskEntrySchema = v.pipe(
  v.record(v.string(), v.unknown()),
  v.transform(withProductStage),
  v.object({
    ...generationFields,
    ...taskProgressFields,
    creationTaskId: filledTrimmed,
    taskId: trimmedOrNull,
  }),
)

/** Stories that were begun before there were creation tasks. */
const plainEntrySchema = v.object({
  ...generationFields,
  creationTaskId: lenient(v.undefined()),
  taskId: filledTrimmed,
})

const ofTaskSchema = v.object({ creationTaskId: filledTrimmed })
const generationSchema = v.lazy((entry) => (v.is(ofTaskSchema, entry) ? taskEntrySchema : plainEntrySchema))

const storySchema = v.object({
  kind: v.literal('story'),
  assetId: filledTrimmed,
  storyId: filledTrimmed,
  confirmationState: v.picklist(['unconfirmed', 'confirmed']),
  /** "partial" while the server goes on writing. */
  manuscriptReview: lenient(v.picklist(['partial', 'final'])),
  creationTaskId: lenient(filledTrimmed),
  /** "unsubmitted", "reviewing", "rejected", "published", or one that the app doesn't know. */
  reviewState: textIfGiven,
  reviewReason: trimmedOrNull,
  releaseId: trimmedOrNull,
  versionId: trimmedOrNull,
  publishedVersionId: trimmedOrNull,
  productionVersionId,
  draftSequence: wholeNumber,
  metadataRevision: wholeNumber,
  chapterCount: wholeNumber,
  title: trimmedOrEmpty,
  summary: trimmedOrEmpty,
  authorName: trimmedOrEmpty,
  tags: listOrEmpty(v.string()),
  coverRef: trimmedOrNull,
  coverMediaId: trimmedOrNull,
  coverUrl: trimmedOrNull,
  createdAt: trimmedOrEmpty,
})

const ofState = (isFailed: boolean) =>
  v.pipe(
    generationSchema,
    v.check(({ state }) => (state === 'failed') === isFailed),
  )
const LIST_INVALID = '故事列表数据无效'

/** One bad entry fails the page, so that no story seems to have vanished. */
export const inboxSnapshotSchema = v.object(
  {
    items: v.array(v.message(v.union([storySchema, generationSchema]), '故事列表条目无效'), LIST_INVALID),
    /** Stories that are being written. */
    activeTasks: v.array(v.message(ofState(false), '活跃任务条目无效'), LIST_INVALID),
    /** Those that somebody has to look after. */
    attentionTasks: v.optional(v.array(v.message(ofState(true), '待处理任务条目无效'), '待处理任务数据无效'), []),
    completedCreationTaskIds: v.optional(
      v.pipe(
        v.message(v.array(filledTrimmed), '已完成任务数据无效'),
        v.transform((ids) => [...new Set(ids)]),
      ),
      [],
    ),
    nextCursor: trimmedOrNull,
    /** Changes whenever another story is finished. */
    completionCursor: trimmedOrNull,
  },
  LIST_INVALID,
)

export const creationTaskSchema = v.object({
  ...taskProgressFields,
  creationTaskId: filledTrimmed,
  storyId: filledTrimmed,
  taskId: trimmedOrNull,
  assetId: trimmedOrNull,
  createdAt: filledTrimmed,
  updatedAt: filledTrimmed,
})

export const storyConfirmationSchema = v.object({
  assetId: filledTrimmed,
  state: v.picklist(['unknown', 'unconfirmed', 'confirmed']),
  metadataRevision: wholeNumber,
  versionId: trimmedOrNull,
  releaseId: trimmedOrNull,
  publishedVersionId: trimmedOrNull,
  productionVersionId,
  confirmedAt: trimmedOrNull,
  reviewState: textIfGiven,
  reviewReason: trimmedOrNull,
})

export const coverCandidateSchema = v.object({
  candidateMediaId: filledTrimmed,
  metadataRevision: wholeNumber,
  coverUrl: trimmedOrNull,
  coverSource: trimmedOrNull,
})

/** A story that is written, at least in part. */
export type InboxStory = v.InferOutput<typeof storySchema>
/** A story that is being written. */
export type InboxGeneration = v.InferOutput<typeof generationSchema>
export type StoryInboxItem = InboxStory | InboxGeneration
/** One page of the inbox, or all pages that were read. */
export type StoryInboxSnapshot = v.InferOutput<typeof inboxSnapshotSchema>
/** The server's work on a story, which goes on while its teller does something else. */
export type CreationTask = v.InferOutput<typeof taskEntrySchema>
/** Whether its teller has adopted a draft, and what has become of it since. */
export type StoryConfirmation = v.InferOutput<typeof storyConfirmationSchema>
export type CoverCandidate = v.InferOutput<typeof coverCandidateSchema>
