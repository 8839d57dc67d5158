import { isRefusal } from '@/api/api-client-error'
import { loadConsumerApiClient } from '@/api/load-consumer-api-client'
import type { RequestClient } from '@/api/request-client'
import { captureConsumerScope, type ConsumerServiceScope } from '@/api/service-runtime'
import { getAccountState, type AccountState } from '@/features/account/account-state'
import { createListeners } from '@/lib/listeners'
import { withQuery } from '@/lib/query'

/** One time that somebody shared a story or a drama. */
export interface StoryShareAction {
  actionId: string
  channel: 'wechat_chat' | 'wechat_moments' | 'system' | 'direct_message' | 'copy_link'
  messageId?: string
}

interface PendingAction {
  releaseId: string
  capabilityToken: string
  action: StoryShareAction
}

/** Belongs to one sign-in; what is left when it ends is dropped. */
interface StoryShareQueue {
  accountId: string | null
  generation: number
  service: ConsumerServiceScope
  pending: Map<string, PendingAction>
  /** By release: at most one run each. */
  inFlight: Map<string, Promise<boolean>>
}

export interface StoryShareOptions {
  account?: AccountState
  loadClient?: () => Promise<RequestClient>
}

/** Counts shares on the server. What could not be sent waits in memory for the next share or visit of that release. */
export function createStoryShares(options: StoryShareOptions = {}) {
  const { account = getAccountState(), loadClient = loadConsumerApiClient } = options
  let queue: StoryShareQueue | undefined
  const listeners = createListeners<[releaseId: string]>()

  function currentStoryShareQueue(): StoryShareQueue | undefined {
    if (account.getMode() !== 'authenticated') return (queue = undefined)
    const accountId = account.getAccountId()
    const generation = account.getSessionGeneration()
    const service = captureConsumerScope()
    const isCurrent = queue?.accountId === accountId && queue.generation === generation && queue.service === service
    if (!isCurrent) queue = { accountId, generation, service, pending: new Map(), inFlight: new Map() }
    return queue
  }

  function queueStoryShareAction(releaseId: string, capabilityToken: string, action: StoryShareAction): void {
    const current = currentStoryShareQueue()
    if (!current) return
    if (!current.pending.has(action.actionId)) {
      current.pending.set(action.actionId, { releaseId, capabilityToken, action })
    }
    void recordStoryShare(releaseId)
  }

  function recordStoryShare(releaseId: string): Promise<boolean> {
    const current = currentStoryShareQueue()
    if (!current || !releaseId) return Promise.resolve(false)
    const running = current.inFlight.get(releaseId)
    if (running) return running
    const run = sendPending(current, releaseId).finally(() => current.inFlight.delete(releaseId))
    current.inFlight.set(releaseId, run)
    return run
  }

  async function sendPending(current: StoryShareQueue, releaseId: string): Promise<boolean> {
    let isAnyRecorded = false
    // Actions that are added meanwhile are walked too.
    for (const [actionId, entry] of current.pending) {
      if (entry.releaseId !== releaseId) continue
      if (currentStoryShareQueue() !== current) return false
      const outcome = await postStoryShareAction(releaseId, entry.capabilityToken, entry.action)
      if (currentStoryShareQueue() !== current) return false
      if (outcome !== 'retry') current.pending.delete(actionId)
      isAnyRecorded ||= outcome === 'recorded'
    }
    if (isAnyRecorded) listeners.tell(releaseId)
    return isAnyRecorded
  }

  function onStoryShareRecorded(listener: (releaseId: string) => unknown): () => void {
    return listeners.add((releaseId) => {
      // A page that fails to reload has its own way of saying so.
      void (async () => listener(releaseId))().catch(() => undefined)
    })
  }

  async function postStoryShareAction(
    releaseId: string,
    capabilityToken: string,
    action: StoryShareAction,
  ): Promise<'recorded' | 'rejected' | 'retry'> {
    const path = `/api/v1/releases/${encodeURIComponent(releaseId)}/story-share-actions`
    try {
      const client = await loadClient()
      await client.request(withQuery(path, { t: capabilityToken }), { method: 'POST', body: JSON.stringify(action) })
      return 'recorded'
    } catch (error) {
      return isRefusal(error) ? 'rejected' : 'retry'
    }
  }

  return {
    queueStoryShareAction,
    /** Sends what waits for this release. Gives true when the server has counted any of it. */
    recordStoryShare,
    onStoryShareRecorded,
    postStoryShareAction,
  }
}

export const { queueStoryShareAction, recordStoryShare, onStoryShareRecorded, postStoryShareAction } =
  createStoryShares()
