import * as v from 'valibot'
import { filled } from '@/lib/decode'
import { storage } from '@/platform/storage'
import { ASSET_STAGES } from '../../project/creation-project'
import { isReviewSnapshot, type ReviewSnapshot } from '../../project/review-items'
import { createNamespacedStore } from '../record-store/namespaced-store'
import { creationCommandSchema, projectVersion } from './pending-creation-commands'

/** What a turn that talks about a stage of the project carries with it. */
export const discussionSubjectFields = {
  storyId: filled,
  stage: v.picklist(ASSET_STAGES),
  chapterId: v.optional(filled),
  expectedVersion: projectVersion,
  commandRequestId: filled,
  sessionId: v.optional(filled),
  reviewSnapshot: v.optional(v.custom<ReviewSnapshot>(isReviewSnapshot)),
}

const discussionSchema = v.object({
  ...discussionSubjectFields,
  /** The turn that says it. */
  chatClientRequestId: filled,
  text: v.string(),
  /** Set once the server has stored the message. */
  identity: v.optional(
    v.object({
      userMessageEventId: filled,
      messageSeq: v.optional(v.pipe(v.number(), v.finite(), v.minValue(0))),
    }),
  ),
  resumeCommand: v.optional(creationCommandSchema),
  inputTicket: v.optional(v.looseObject({ attemptId: v.optional(v.string()) })),
})

/** A turn that discusses a stage of a story's project, until the project has taken it up. */
export type PendingDiscussion = v.InferOutput<typeof discussionSchema>
export type MessageIdentity = NonNullable<PendingDiscussion['identity']>

const isDiscussion = (value: unknown): value is PendingDiscussion => v.is(discussionSchema, value)

const store = createNamespacedStore<PendingDiscussion>({
  namespace: 'lumo.createChat.discussions.v2',
  identity: ({ commandRequestId }) => commandRequestId,
  valid: isDiscussion,
  legacy(owner) {
    const stored = storage.get(`lumo.createChat.pendingCreationDiscussion.v1:${owner}`) ?? ''
    if (stored === '') return []
    if (!Array.isArray(stored) || !stored.every(isDiscussion)) throw new Error('chat_legacy_discussions_unreadable')
    return stored
  },
})

export const listPendingDiscussions = (owner: string): PendingDiscussion[] => store.read(owner).records

export const findPendingDiscussion = (owner: string, chatClientRequestId: string): PendingDiscussion | null =>
  listPendingDiscussions(owner).find((known) => known.chatClientRequestId === chatClientRequestId) ?? null

/**
 * What is already known of the same turn stays, unless the record brings its own. A `resumeCommand` that is there but
 * undefined drops the known one.
 */
export function savePendingDiscussion(owner: string, record: PendingDiscussion): boolean {
  if (!owner || !isDiscussion(record)) return false
  const known = findPendingDiscussion(owner, record.chatClientRequestId)
  return store.put(owner, {
    ...record,
    identity: record.identity ?? known?.identity,
    sessionId: record.sessionId ?? known?.sessionId,
    resumeCommand: 'resumeCommand' in record ? record.resumeCommand : known?.resumeCommand,
  })
}

export const removePendingDiscussion = (owner: string, commandRequestId: string): void =>
  store.remove(owner, commandRequestId)
