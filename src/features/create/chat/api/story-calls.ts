/*
 * Sends the creation chat's story and loop requests to the server. Most plain lookups and posts
 * hand the reply on as it came. Starting a story first fetches a quote and sends its terms with
 * the order; how far that story has come is then read by generation id, and `readGeneration` boils
 * the answer down to ready, generating or a thrown error. Loop commands go through `refusalOf`
 * when they fail, so a caller gets an outcome for the refusals in the table and an exception for
 * anything else.
 */
import { failureFacts } from '@/api/api-client-error'
import { isObjectRecord } from '@/lib/object-record'
import { withQuery } from '@/lib/query'
import { fetchModelQuote, reservedPointsOf, toastReservedPoints } from '../../billing/model-quote'
import type { CreationChatApi, LoopCommandOutcome, LoopRefusal, StoryGenerationReply } from './creation-chat-api'
import { creationPath, postCreation, requestCreation, THINKING_TIMEOUT_MS } from './creation-request'

type StoryCalls = Pick<
  CreationChatApi,
  | 'fetchStoryMeta'
  | 'assessMaterial'
  | 'confirmStoryCard'
  | 'generateStory'
  | 'fetchGenerateTask'
  | 'finishStoryGeneration'
  | 'closeStory'
  | 'fetchLoop'
  | 'fetchLoopById'
  | 'createLoop'
  | 'runLoopCommand'
>

const thinking = { timeoutMs: THINKING_TIMEOUT_MS }

export const storyCalls: StoryCalls = {
  fetchStoryMeta: () => requestCreation('/story-meta'),
  assessMaterial: ({ clientRequestId, source = 'user_initiated' }) =>
    postCreation('/material-assessments', { clientRequestId, source }, thinking),
  confirmStoryCard: ({ clientRequestId, source = 'user_initiated', ...reviewed }) =>
    postCreation('/story-cards', { clientRequestId, source, confirm: true, ...reviewed }, thinking),

  // The quote comes first because its policy version and points limit travel in the order; if
  // fetching it throws, nothing is ordered. A quote without an acknowledgement sends the version
  // as null. `confirmLegacy` is sent as true or left undefined, never as false.
  async generateStory({ storyId, targetChars = 8000, confirmLegacy }) {
    const quote = await fetchModelQuote('creation.novel.generate')
    toastReservedPoints(quote)
    return postCreation(creationPath`/stories/${storyId}/generate`, {
      targetChars,
      billingPolicyVersion: quote?.acknowledgement?.policyVersion ?? null,
      maximumPoints: reservedPointsOf(quote),
      confirmLegacy: confirmLegacy === true || undefined,
    })
  },
  fetchGenerateTask: (taskId) => requestCreation(creationPath`/stories/generate-tasks/${taskId}`),
  // The lookup goes by generation id alone; the story id is accepted but plays no part.
  finishStoryGeneration: async (_storyId, generationId) =>
    readGeneration(await requestCreation(creationPath`/novel-generations/${generationId}`)),
  closeStory: (storyId) => postCreation(creationPath`/stories/${storyId}/close`),

  fetchLoop: (kind) => requestCreation(withQuery('/loops', { kind })),
  fetchLoopById: (loopId) => requestCreation(creationPath`/loops/${loopId}`),
  createLoop: (body) => postCreation('/loops', body),
  // `loopId` goes into the path and everything else in the argument becomes the body.
  async runLoopCommand({ loopId, ...command }) {
    try {
      const reply = await postCreation(creationPath`/loops/${loopId}/commands`, command, thinking)
      // A reply that is no object still counts as success, just one without details.
      return isObjectRecord(reply) ? reply : {}
    } catch (error) {
      return refusalOf(error)
    }
  },
}

function readGeneration(reply: unknown): StoryGenerationReply {
  const generation = isObjectRecord(reply) ? reply : {}
  const result = isObjectRecord(generation.result) ? generation.result : {}
  // Both signs are needed. A reply of `done` whose result lacks `ok: true` skips this branch and
  // the next one too, and ends in the throw below.
  if (generation.status === 'done' && result.ok === true) {
    const novelId = typeof result.novelId === 'string' && result.novelId ? result.novelId : undefined
    return { status: 'ready', novelId, alreadyImported: true }
  }
  // Every status other than the two final ones means "still working", a missing one included: a
  // null reply becomes `{}` here and gives `generating`, not an error.
  if (generation.status !== 'done' && generation.status !== 'failed') return { status: 'generating' }
  // The result's own error goes before the generation's; empty strings and values that aren't text
  // are passed over.
  const reason = [result.error, generation.error].find((text) => typeof text === 'string' && text !== '')
  throw new Error(typeof reason === 'string' ? reason : 'creation_story_generation_failed')
}

/**
 * Keyed by server code. Entries without a fallback give an empty message when the failure brings
 * none.
 */
const LOOP_REFUSALS: Readonly<Record<string, { status: LoopRefusal; fallback?: string }>> = {
  creation_loop_rejected: { status: 'rejected', fallback: '这个方向已经确认过了' },
  creation_loop_already_confirmed: { status: 'rejected', fallback: '这个方向已经确认过了' },
  creation_loop_already_cancelled: { status: 'rejected', fallback: '这个方向已经确认过了' },
  creation_loop_idempotency_conflict: { status: 'idempotency_key_conflict' },
  creation_loop_answered_by_other_device: { status: 'answered_by_other_device' },
  creation_loop_version_stale: { status: 'version_stale' },
  creation_loop_not_found: { status: 'rejected', fallback: '环路不存在' },
}

/** Some failures are answers: the loop has moved on. All others are thrown again. */
function refusalOf(error: unknown): LoopCommandOutcome {
  const { serverCode = '', message } = failureFacts(error)
  // `Object.hasOwn` keeps a code such as `constructor` from finding something the object inherits
  // and passing for a refusal.
  const refusal = Object.hasOwn(LOOP_REFUSALS, serverCode) ? LOOP_REFUSALS[serverCode] : undefined
  if (!refusal) throw error
  return { status: refusal.status, message: message ?? refusal.fallback ?? '' }
}
