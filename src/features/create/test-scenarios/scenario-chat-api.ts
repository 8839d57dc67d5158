/*
 * Answers the chat's calls from a single test batch, so that the chat's callers need no branch of
 * their own. What depends on the batch is fetched anew at each call, and nothing is cached here.
 * Calls that would change the chat reject with a code, and callers that name another story or task
 * are turned away before a request goes out. Generating is the one order passed on, after which
 * the two task calls translate the batch's phase into the chat's own statuses.
 */
import type { CreationChatApi } from '../chat/api/creation-chat-api'
import { fetchTestScenario, generateTestScenario } from './scenario-calls'
import { buildScenarioProject, scenarioChatId } from './scenario-project'

/** Its code is its message, as with all failures of the chat's calls. */
export const scenarioError = (code: string): Error & { code: string } => Object.assign(new Error(code), { code })

/**
 * The error is made when the refused call is made, not when the chat is built, so no rejected
 * promise lies about unhandled.
 */
const refuse = (code: string) => (): Promise<never> => Promise.reject(scenarioError(code))
const isReadOnly = refuse('scenario_read_only')

/**
 * The chat of a test batch: empty, and nothing can be said or changed in it. Only the writing of its story is real.
 * `createScenarioRoutedChatApi` refuses the calls that are missing here.
 */
export function createScenarioChatApi(batchId: string): CreationChatApi {
  const readChat = async () => ({
    chatId: scenarioChatId(batchId),
    conversationId: batchId,
    lastSeq: 0,
    createdAt: new Date().toISOString(),
  })
  /** A test batch has one id in all places. */
  function requireOwn(code: string, ...ids: string[]): void {
    // Throws at once, so it belongs inside async functions, where the throw reaches the caller as
    // a rejection. Placed before the fetch, it also spares the request.
    if (ids.some((id) => id !== batchId)) throw scenarioError(code)
  }
  async function readProject(storyId: string) {
    requireOwn('scenario_story_mismatch', storyId)
    return buildScenarioProject(await fetchTestScenario(batchId))
  }

  return {
    ensureChat: readChat,
    fetchChat: readChat,
    fetchMessages: async () => ({ items: [], lastSeq: 0, hasMore: false, hasOlder: false, nextBeforeSeq: null }),
    fetchInputIntents: async () => ({ items: [], hasMore: false }),

    reserveInputIntent: isReadOnly,
    prepareStream: isReadOnly,
    startStream: refuse('scenario_chat_disabled'),
    // Reports through the callback instead of rejecting, since the caller gets a handle back and
    // no promise. No connection is opened, which is why both methods of the handle do nothing.
    openStream(_request, { onError }) {
      // The caller needs the stream's handle before the first event.
      queueMicrotask(() => onError({ error: 'scenario_chat_disabled', terminal: true }))
      return { close: () => undefined, suspendReconnect: () => undefined }
    },

    // A batch without meta still gives a full, empty answer, so readers can go through the lists
    // unchecked.
    async fetchStoryMeta() {
      const { meta } = await fetchTestScenario(batchId)
      return meta ?? { activeStoryId: null, stories: [], storyCards: [] }
    },
    assessMaterial: refuse('scenario_assessment_disabled'),
    confirmStoryCard: refuse('scenario_card_confirmation_disabled'),
    closeStory: isReadOnly,
    async generateStory({ storyId }) {
      requireOwn('scenario_story_mismatch', storyId)
      return generateTestScenario(batchId)
    },
    // The task's id is the batch's id. "done" and "failed" end the task; any other phase, an empty
    // one or "ready" included, reads as running, so a caller goes on asking.
    async fetchGenerateTask(taskId) {
      requireOwn('scenario_task_mismatch', taskId)
      const { phase, assetId } = await fetchTestScenario(batchId)
      if (phase === 'done') return { status: 'done', result: { ok: true, novelId: assetId } }
      if (phase !== 'failed') return { status: 'running' }
      return { status: 'failed', result: { ok: false, error: 'scenario_generation_failed' } }
    },
    // Both ids must be the batch's own. Here "failed" too reads as generating; the failure itself
    // is told by `fetchGenerateTask`.
    async finishStoryGeneration(storyId, generationId) {
      requireOwn('scenario_task_mismatch', storyId, generationId)
      const { phase, assetId } = await fetchTestScenario(batchId)
      return phase === 'done' ? { status: 'ready', novelId: assetId, alreadyImported: true } : { status: 'generating' }
    },

    fetchLoop: async () => ({ loop: null }),
    fetchLoopById: isReadOnly,
    createLoop: refuse('scenario_loop_disabled'),
    runLoopCommand: refuse('scenario_loop_disabled'),

    fetchCreationProject: readProject,
    // The notice's ids come from the batch, so repeated reads give the same notice and not a new
    // one: batch "b1" gives "b1:outline-ready" with the result hash "b1-outline-hash".
    async fetchCreationState(storyId) {
      const project = await readProject(storyId)
      const notice = {
        noticeId: `${batchId}:outline-ready`,
        operationId: `${batchId}:prepare`,
        storyId: project.storyId,
        kind: 'asset_generated',
        stage: 'outline',
        createdAt: project.updatedAt,
        resultHash: String(project.readiness.outlineHash),
      } as const
      return { project, notices: [notice] }
    },
    runCreationCommand: refuse('scenario_creation_disabled'),

    fetchCreationDeliveries: async () => ({ status: 'absent', focusStoryId: batchId }),
    fetchCreationDelivery: async () => ({ status: 'absent' }),
    markCreationDeliveryFact: refuse('scenario_creation_disabled'),
  }
}
