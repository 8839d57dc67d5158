import { createListeners } from '@/lib/listeners'
import type { ReadMark } from './inbox-cache'
import type { StoryInboxFailure } from './inbox-failure'
import { inboxFailureKeys } from './inbox-items'
import type { StoryConfirmation, StoryInboxSnapshot } from './story-inbox-records'

export interface StoryInboxState {
  /** "unknown": the last read has failed; what was known stays. */
  readonly status: 'idle' | 'unauthenticated' | 'loading' | 'ready' | 'unknown'
  readonly accountId: string | null
  readonly sessionGeneration: number
  readonly snapshot: StoryInboxSnapshot | null
  /** The list is the server's newest, not the phone's copy or the one from before the last refresh. */
  readonly isFresh: boolean
  readonly error: { kind: 'conflict' | 'unknown'; message: string; code?: string } | null
  /** A story was finished, or has failed, since the user looked last. */
  readonly unread: boolean
  /** The last confirmation that was read or written, by asset id. */
  readonly confirmationByAsset: Readonly<Record<string, StoryConfirmation>>
}

export interface InboxSession {
  accountId: string | null
  generation: number
}

/** What belongs to one session. Another session gets another record, by which late answers to this one are known. */
export interface InboxVisit extends Readonly<InboxSession> {
  /** Grows when the last observer leaves: nobody waits for what is still on its way. */
  epoch: number
  /** Grows with every refresh, and whenever the page itself knows better than an answer that is on its way. */
  revision: number
  /** Grows whenever the list begins anew with its first page. */
  listing: number
  hasLaterPages: boolean
  /** So many further pages in a row have brought no new story. */
  idlePages: number
  /** All that is shown was to be read again, and that hasn't worked yet. */
  isOutdated: boolean
  readMark: ReadMark
  /** Grows with every change of a story: what was asked before doesn't know of it. */
  writes: number
}

const NOTHING_READ: ReadMark = { cursor: null, failures: [] }

export type InboxStateHolder = ReturnType<typeof createInboxState>

export function createInboxState(readSession: () => InboxSession) {
  const listeners = createListeners()
  let visit = visitOf(readSession())
  let state: StoryInboxState = {
    status: 'idle',
    accountId: visit.accountId,
    sessionGeneration: visit.generation,
    snapshot: null,
    isFresh: false,
    error: null,
    unread: false,
    confirmationByAsset: {},
  }

  function change(changes: Partial<StoryInboxState>): void {
    state = { ...state, ...changes }
    listeners.tell()
  }

  /** Begins anew when somebody else is signed in. The first step of everything. */
  function syncSession(): InboxVisit {
    const { accountId, generation } = readSession()
    if (accountId === visit.accountId && generation === visit.generation) return visit
    visit = visitOf({ accountId, generation })
    change({
      status: accountId ? 'idle' : 'unauthenticated',
      accountId,
      sessionGeneration: generation,
      snapshot: null,
      isFresh: false,
      error: null,
      unread: false,
      confirmationByAsset: {},
    })
    return visit
  }

  return {
    getState: () => state,
    change,
    syncSession,
    subscribe(listener: (state: StoryInboxState) => void): () => void {
      const remove = listeners.add(() => listener(state))
      listener(state)
      return remove
    },
    showSnapshot(snapshot: StoryInboxSnapshot, isFresh = state.isFresh): void {
      change({ status: 'ready', snapshot, isFresh, unread: isUnread(snapshot, visit.readMark), error: null })
    },
    showFailure({ kind, message, code }: StoryInboxFailure, status = state.status): void {
      change({ status, error: { kind: kind === 'conflict' ? kind : 'unknown', message, code } })
    },
    /** Forgets what is on its way. */
    endEpoch(): void {
      visit.epoch += 1
      change({ isFresh: false })
    },
  }
}

const visitOf = (session: InboxSession): InboxVisit => ({
  ...session,
  epoch: 0,
  revision: 0,
  listing: 0,
  hasLaterPages: false,
  idlePages: 0,
  isOutdated: false,
  writes: 0,
  readMark: NOTHING_READ,
})

/** A page without a cursor has no finished story to tell of. */
function isUnread(snapshot: StoryInboxSnapshot, { cursor, failures }: ReadMark): boolean {
  const { completionCursor } = snapshot
  if (completionCursor !== null && completionCursor !== cursor) return true
  return inboxFailureKeys(snapshot).some((key) => !failures.includes(key))
}
