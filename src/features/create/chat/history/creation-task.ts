import * as v from 'valibot'
import { decodeOrNull, lenient } from '@/lib/decode'
import { filledText } from '../creation-delivery-decode'

const creationTaskSchema = v.object({
  creationTaskId: filledText,
  storyId: filledText,
  /** The turn that has started it. */
  startRequestId: filledText,
  /** The chat in which it was started. */
  publicChatId: filledText,
  createdAt: filledText,
  updatedAt: filledText,
  revision: v.pipe(v.number(), v.safeInteger(), v.minValue(1)),
  stage: v.picklist(['planning', 'creating', 'delivering', 'completed']),
  status: v.picklist([
    'running',
    'retrying',
    'action_required',
    'failed',
    'completed',
    'queued',
    'cancelling',
    'cancelled',
  ]),
  activity: v.picklist(['planning', 'writing', 'reviewing', 'revising', 'importing', 'completed']),
  /** "ready": the chat in which the work goes on can be opened. */
  foregroundStatus: v.picklist(['preparing', 'ready']),
  title: v.string(),
  errorCode: lenient(filledText),
  novelId: lenient(filledText),
})

/** The server's work on a story, from the end of the interview to the finished text. */
export type ChatCreationTask = v.InferOutput<typeof creationTaskSchema>

export const decodeCreationTask = (value: unknown): ChatCreationTask | null => decodeOrNull(creationTaskSchema, value)
