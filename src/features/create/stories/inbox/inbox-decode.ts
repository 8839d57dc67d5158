/*
 * Turns raw inbox answers into typed results, so callers get either data or a failure with a
 * message and needn't catch a schema error. Each decoder unwraps the answer, adjusts or checks
 * what the schema alone can't settle, and hands the rest to one shared helper.
 */
import * as v from 'valibot'
import { isObjectRecord } from '@/lib/object-record'
import { trimmedOr } from '@/lib/text-values'
import { unwrapData } from '../../works/record-readers'
import { unreadable, type StoryInboxFailure, type StoryInboxResult } from './inbox-failure'
import {
  coverCandidateSchema,
  creationTaskSchema,
  inboxSnapshotSchema,
  storyConfirmationSchema,
  withProductStage,
  type CoverCandidate,
  type CreationTask,
  type StoryConfirmation,
  type StoryInboxSnapshot,
} from './story-inbox-records'

/** The message is for faults that the schema has no words of its own for. */
function decodeWith<Schema extends v.GenericSchema>(
  schema: Schema,
  value: unknown,
  message: string,
): StoryInboxResult<v.InferOutput<Schema>> {
  // Stops at the first fault, which is the one whose message is passed on.
  const result = v.safeParse(schema, value, { abortEarly: true, message })
  return result.success ? { ok: true, data: result.output } : unreadable(result.issues[0].message)
}

export const decodeInboxPage = (answer: unknown): StoryInboxResult<StoryInboxSnapshot> =>
  decodeWith(inboxSnapshotSchema, unwrapData(answer), '故事列表数据无效')

/** Takes a task as the server tells it, or one that is decoded already. */
export function decodeCreationTask(answer: unknown): StoryInboxResult<CreationTask> {
  const decoded = decodeWith(creationTaskSchema, withProductStage(unwrapData(answer) ?? {}), '创作任务状态无效')
  if (!decoded.ok) return decoded
  const task = decoded.data
  // A story that can't be shown yet isn't finished for its teller, even if the server calls it completed.
  const isFinished = task.status === 'completed' && task.canPreview && task.assetId !== null
  // A completed task with canPreview false becomes 'retrying' with stage 'generating'; a
  // productStage of 'completed' turns into 'delivering', and assetId is null. Decoding that result
  // again changes nothing more.
  const status = task.status === 'completed' && !isFinished ? 'retrying' : task.status
  // Only two stages remain: tasks that wait for the teller or were cancelled fall under 'failed'
  // too, so status is needed to tell them apart.
  const stage = ['failed', 'action_required', 'cancelled'].includes(status) ? 'failed' : 'generating'
  return {
    ok: true,
    data: {
      ...task,
      kind: 'generation',
      status,
      state: stage,
      stage,
      productStage: task.productStage === 'completed' && !isFinished ? 'delivering' : task.productStage,
      assetId: isFinished ? task.assetId : null,
    },
  }
}

export function decodeStoryConfirmation(answer: unknown, assetId: string): StoryInboxResult<StoryConfirmation> {
  const told = unwrapData(answer)
  const toldId = trimmedOr(told?.assetId)
  // An answer that names no story is let through to the schema; only a different id is refused.
  if (toldId && toldId !== assetId.trim()) return OTHER_STORY
  return decodeWith(storyConfirmationSchema, told, '确认状态无效')
}

const OTHER_STORY: StoryInboxFailure = {
  ok: false,
  kind: 'unknown',
  code: 'asset_mismatch',
  message: '确认结果与当前故事不符',
}

export function decodeCoverCandidate(answer: unknown): StoryInboxResult<CoverCandidate> {
  const told = unwrapData(answer)
  // A missing or blank candidateMediaId falls back to mediaId, and the schema judges whichever was
  // taken.
  const candidateMediaId = trimmedOr(told?.candidateMediaId) || told?.mediaId
  return decodeWith(coverCandidateSchema, isObjectRecord(told) && { ...told, candidateMediaId }, '候选封面结果无效')
}
