/*
 * Reads and changes a story's project, and reads and acknowledges the deliveries in a chat. A call
 * builds an encoded path, sends it through requestCreation or postCreation, and hands the raw
 * reply to a decoder or to one of the readers below, which give a typed outcome or throw a code.
 * What the server itself reports as unknown comes back as a value, not as an error. The reply to
 * the rendered mark is passed on undecoded.
 */
import * as v from 'valibot'
import { decodeOrNull, filled } from '@/lib/decode'
import { isObjectRecord } from '@/lib/object-record'
import { decodeCreationProject, type CreationProject } from '../../project/creation-project'
import {
  decodeCreationDelivery,
  decodeCreationDeliveryItem,
  decodeCreationDeliveryState,
} from '../creation-delivery-decode'
import type {
  CreationChatApi,
  CreationCommandOutcome,
  CreationReceipt,
  DeliveryFactOutcome,
  DeliveryRead,
} from './creation-chat-api'
import { decodeCreationNotices } from './creation-notices'
import { creationPath, postCreation, requestCreation, THINKING_TIMEOUT_MS } from './creation-request'

type ProjectCalls = Pick<
  Required<CreationChatApi>,
  | 'fetchCreationState'
  | 'fetchCreationProject'
  | 'fetchCreationReceipt'
  | 'runCreationCommand'
  | 'fetchCreationDeliveries'
  | 'fetchCreationDelivery'
  | 'markAssetPresentationRendered'
  | 'markCreationDeliveryFact'
>

const UNREADABLE_RECEIPT = '故事资产回执暂时无法读取'

export const projectCalls: ProjectCalls = {
  async fetchCreationState(storyId) {
    const reply = await requestCreation(creationPath`/stories/${storyId}/creation`)
    const project = projectIn(reply)
    // A project of another story must not pass for this one's; a null project has nothing to
    // compare and goes through.
    if (project && project.storyId !== storyId) throw new Error('creation_project_story_mismatch')
    return { project, notices: decodeCreationNotices(isObjectRecord(reply) ? reply.notices : undefined, storyId) }
  },
  fetchCreationProject: async (storyId) => projectIn(await requestCreation(creationPath`/stories/${storyId}/creation`)),
  async fetchCreationReceipt(storyId, requestId) {
    // The reading stands inside the try as well, so that a failure at either step ends as an
    // unknown receipt under the id that was asked for.
    try {
      const path = creationPath`/stories/${storyId}/creation/receipts/${requestId}`
      return readReceipt(await requestCreation(path), requestId)
    } catch (error) {
      const message = error instanceof Error ? error.message : ''
      return { requestId, status: 'unknown', message: message || UNREADABLE_RECEIPT }
    }
  },
  async runCreationCommand({ storyId, command }) {
    const path = creationPath`/stories/${storyId}/creation/commands`
    // Posted with the long timeout and not repeated from here: when the answer gets lost, the
    // error goes to the caller.
    return readCommandOutcome(await postCreation(path, command, { timeoutMs: THINKING_TIMEOUT_MS }), storyId)
  },

  async fetchCreationDeliveries(chatId) {
    const state = decodeCreationDeliveryState(await requestCreation(creationPath`/chats/${chatId}/creation-deliveries`))
    if (!state) throw new Error('creation_delivery_payload_invalid')
    return state
  },
  fetchCreationDelivery: async (chatId, deliveryId) =>
    readDelivery(await requestCreation(creationPath`/chats/${chatId}/creation-deliveries/${deliveryId}`)),
  // The two ids go into the path, and the rest, replySeq and replyHash, becomes the body.
  markAssetPresentationRendered: ({ chatId, id, ...shown }) =>
    postCreation(creationPath`/chats/${chatId}/asset-presentations/${id}/rendered`, shown),
  async markCreationDeliveryFact({ chatId, deliveryId, ...fact }) {
    const path = creationPath`/chats/${chatId}/creation-deliveries/${deliveryId}/facts`
    return readFactOutcome(await postCreation(path, fact))
  },
}

/** Null says that the story has no project yet; a reply that doesn't speak of one is a failure. */
function projectIn(reply: unknown): CreationProject | null {
  if (!isObjectRecord(reply) || !Object.hasOwn(reply, 'project')) throw new Error('creation_project_missing')
  if (reply.project === null) return null
  const project = decodeCreationProject(reply.project)
  if (!project) throw new Error('creation_project_missing')
  return project
}

function readCommandOutcome(reply: unknown, storyId: string): CreationCommandOutcome {
  // Looked at first, since projectIn throws on a reply without a project, and the caller would
  // then not learn that the outcome is open.
  if (isObjectRecord(reply) && reply.status === 'commit_unknown') {
    return { status: 'commit_unknown', message: typeof reply.message === 'string' ? reply.message : undefined }
  }
  const project = projectIn(reply)
  // After a command a null project is a failure, though it is a valid answer to a mere read.
  if (!project || !isObjectRecord(reply)) throw new Error('creation_project_missing')
  // The optional keys are set only when the reply has them, so missing notices stay distinct from
  // an empty list.
  return {
    project,
    ...(typeof reply.replayed === 'boolean' && { replayed: reply.replayed }),
    ...('notices' in reply && { notices: decodeCreationNotices(reply.notices, storyId) }),
  }
}

function readReceipt(reply: unknown, requestId: string): CreationReceipt {
  if (!isObjectRecord(reply) || reply.requestId !== requestId) {
    return { requestId, status: 'unknown', message: '故事资产回执身份不一致' }
  }
  const { status, message, original } = reply
  if (status === 'absent') return { requestId, status }
  if (status === 'found' && isObjectRecord(original)) return { requestId, status, original }
  // Catches odd statuses and also "found" without a record in original. Only "unknown" goes on to
  // the last line, which keeps the server's own message if there is one.
  if (status !== 'unknown') return { requestId, status: 'unknown', message: '故事资产回执格式不一致' }
  return { requestId, status, message: typeof message === 'string' && message ? message : UNREADABLE_RECEIPT }
}

const notKnownSchema = v.object({ status: v.picklist(['unknown', 'unavailable']), message: filled })

function readDelivery(reply: unknown): DeliveryRead {
  // Tried first, and it needs a filled message: "unknown" without one falls through and ends in
  // the throw.
  const notKnown = decodeOrNull(notKnownSchema, reply)
  if (notKnown) return notKnown
  const status = isObjectRecord(reply) ? reply.status : undefined
  if (status === 'absent') return { status }
  const item = status === 'found' ? decodeCreationDeliveryItem(reply) : null
  if (!item) throw new Error('creation_delivery_payload_invalid')
  return { status: 'found', ...item }
}

function readFactOutcome(reply: unknown): DeliveryFactOutcome {
  const notKnown = decodeOrNull(notKnownSchema, reply)
  if (notKnown) return notKnown
  const { status, delivery, replayed } = isObjectRecord(reply) ? reply : {}
  const decoded = decodeCreationDelivery(delivery)
  // Here replayed must be a boolean, whereas the reply to a command may lack it.
  if (status !== 'accepted' || !decoded || typeof replayed !== 'boolean') {
    throw new Error('creation_delivery_fact_payload_invalid')
  }
  return { status, delivery: decoded, replayed }
}
