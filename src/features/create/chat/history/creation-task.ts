import * as v from 'valibot'
import { decodeOrNull, filled, lenient } from '@/lib/decode'
import { taskProgressFields } from '../../stories/inbox/story-inbox-records'

const { revision, productStage: stage, status, activity, foregroundStatus } = taskProgressFields

const creationTaskSchema = v.object({
  creationTaskId: filled,
  storyId: filled,
  /** The turn that has started it. */
  startRequestId: filled,
  /** The chat in which it was started. */
  publicChatId: filled,
  createdAt: filled,
  updatedAt: filled,
  revision,
  stage,
  status,
  activity,
  foregroundStatus,
  title: v.string(),
  errorCode: lenient(filled),
  novelId: lenient(filled),
})

/** The server's work on a story, from the end of the interview to the finished text. */
export type ChatCreationTask = v.InferOutput<typeof creationTaskSchema>

export const decodeCreationTask = (value: unknown): ChatCreationTask | null => decodeOrNull(creationTaskSchema, value)
