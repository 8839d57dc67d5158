import { shallowReactive } from 'vue'
import type { CreationChatApi } from '../chat/api/creation-chat-api'
import { createCreationChatApi } from '../chat/api/create-creation-chat-api'
import { createScenarioChatApi, scenarioError } from './scenario-chat-api'

const NONE = { active: false, blocked: false, ownerId: '', batchId: '', delivery: null as CreationChatApi | null }

export type TestScenarioState = ReturnType<typeof createTestScenarioState>

/** The test batch that the create tab works on. It is blocked until the server has confirmed it. */
export function createTestScenarioState() {
  const state = shallowReactive({ ...NONE })

  function set(ownerId: string, batchId: string, blocked: boolean): void {
    Object.assign(state, { active: true, blocked, ownerId, batchId, delivery: createScenarioChatApi(batchId) })
  }

  return Object.assign(state, {
    setBlocked: (ownerId: string, batchId: string): void => set(ownerId, batchId, true),
    setScenario: (ownerId: string, batchId: string): void => set(ownerId, batchId, false),
    clear: (): void => void Object.assign(state, NONE),
  })
}

export const testScenarioState = createTestScenarioState()

const scenarioKey = (accountId: string, batchId: string): string => `scenario:${accountId}:${batchId}`

/** Who owns what the create tab keeps. Nothing of a test batch may turn up among a tester's own stories. */
export function scenarioOwnerOf(accountId: string): string {
  const { active, batchId } = testScenarioState
  return active && accountId ? scenarioKey(accountId, batchId) : accountId
}

type Routed = Required<CreationChatApi>
/** Every call of the chat. What a test scenario has no use for fails, or is missing where callers pass over it. */
export type PageChatApi = Omit<Routed, 'markAssetPresentationRendered'> &
  Pick<CreationChatApi, 'markAssetPresentationRendered'>

export const createScenarioRoutedChatApi = (real: Routed, state: TestScenarioState): PageChatApi =>
  new Proxy<PageChatApi>(real, {
    get(_real, name: keyof CreationChatApi) {
      const find = (): unknown => ((state.active && state.delivery) || real)[name]
      if (name === 'markAssetPresentationRendered') return find()
      return (...given: unknown[]): unknown => {
        const operation = find()
        if (typeof operation !== 'function') return Promise.reject(scenarioError('scenario_read_only'))
        return operation(...given)
      }
    },
  })

/** The one road of the create tab to its server. */
export const pageChatApi = createScenarioRoutedChatApi(createCreationChatApi(), testScenarioState)
