import { getAccountState } from '@/features/account/account-state'
import { restoreLoginIdentity } from '@/features/account/session-guard'
import { createLookSkips } from '@/lib/waiting-pause'
import { getPageCache, type PageCache } from '@/platform/page-cache'
import { createInboxCache } from './inbox-cache'
import { createInboxReads, type InboxReads } from './inbox-reads'
import { createInboxState, type InboxSession, type InboxStateHolder } from './inbox-state'
import { createInboxTasks } from './inbox-tasks'
import { createInboxWrites } from './inbox-writes'
import { createStoryInboxApi, type StoryInboxApi } from './story-inbox-api'

export type { StoryInboxState } from './inbox-state'
export type StoryInboxStore = ReturnType<typeof createStoryInboxStore>

export interface StoryInboxStoreOptions {
  api: StoryInboxApi
  pageCache?: PageCache
  /** Who is signed in. Without it the store follows the account state by itself. */
  session?(): InboxSession
  pollMs?: number
}

/**
 * The stories of the signed-in person, and those that are being written for them, the same for every page. An answer that comes
 * after a change of account changes nothing.
 */
export function createStoryInboxStore(options: StoryInboxStoreOptions) {
  const { api, pageCache = getPageCache(), session = readAccount, pollMs = 5000 } = options
  const inbox = createInboxState(session)
  if (!options.session) getAccountState().subscribe(() => void inbox.syncSession())
  const cache = createInboxCache(pageCache)
  const reads = createInboxReads(inbox, api, cache)
  return {
    getState: inbox.getState,
    subscribe: inbox.subscribe,
    syncSession(): InboxSession {
      const { accountId, generation } = inbox.syncSession()
      return { accountId, generation }
    },
    ...reads,
    ...createInboxTasks(inbox, { api, cache, refresh: reads.refresh }),
    ...createInboxWrites(inbox, { api, pageCache, refresh: reads.refresh }),
    ...createPolling(inbox, reads.refresh, pollMs),
  }
}

function readAccount(): InboxSession {
  restoreLoginIdentity()
  const account = getAccountState()
  const accountId = account.getMode() === 'authenticated' ? account.getAccountId()?.trim() : null
  return { accountId: accountId || null, generation: account.getSessionGeneration() }
}

/** Asks again and again as long as a page shows the inbox, and less often while that fails. Every start has its stop. */
function createPolling(inbox: InboxStateHolder, refresh: InboxReads['refresh'], pollMs: number) {
  let observers = 0
  let observation = 0
  let skips = createLookSkips(pollMs)
  let timer: ReturnType<typeof setTimeout> | undefined

  async function poll(own: number): Promise<void> {
    // Another read may have worked since.
    if (!inbox.getState().error || skips.mayLook()) skips.note((await refresh({ preserveHistory: true })).ok)
    if (own === observation) timer = setTimeout(() => void poll(own), pollMs)
  }

  return {
    startObserving(): void {
      observers += 1
      if (observers > 1) return
      skips = createLookSkips(pollMs)
      void poll(++observation)
    },
    stopObserving(): void {
      if (observers === 0) return
      observers -= 1
      if (observers > 0) return
      observation += 1
      clearTimeout(timer)
      inbox.endEpoch()
    },
  }
}

let store: StoryInboxStore | undefined

export function getStoryInboxStore(): StoryInboxStore {
  store ??= createStoryInboxStore({ api: createStoryInboxApi() })
  return store
}
