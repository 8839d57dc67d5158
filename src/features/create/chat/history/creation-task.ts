import * as v from 'valibot'
import { decodeOrNull, lenient } from '@/lib/decode'
import { taskProgressFields } from '../../stories/inbox/inbox-records'
import { filledText } from '../creation-delivery-decode'

const { revision, productStage: stage, status, activity, foregroundStatus } = taskProgressFields

const creationTaskSchema = v.object({
  creationTaskId: filledText,
  storyId: filledText,
  /** The turn that has started it. */
  startRequestId: filledText,
  /** The chat in which it was started. */
  publicChatId: filledText,
  createdAt: filledText,
  updatedAt: filledText,
  revision,
  stage,
  status,
  activity,
  foregroundStatus,
  title: v.string(),
  errorCode: lenient(filledText),
  novelId: lenient(filledText),
})

/** The server's work on a story, from the end of the interview to the finished text. */
export type ChatCreationTask = v.InferOutput<typeof creationTaskSchema>

export const decodeCreationTask = (value: unknown): ChatCreationTask | null => decodeOrNull(creationTaskSchema, value)
