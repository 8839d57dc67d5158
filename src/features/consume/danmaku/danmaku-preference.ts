import { createListeners } from '@/lib/listeners'
import { createRetry, type RetryTimers } from './danmaku-retry'
import { createDanmakuTransport, type DanmakuTransport } from './danmaku-transport'

export interface DanmakuPreferenceSnapshot {
  /** Only a "user" keeps the choice on the server. */
  readonly identity: 'guest' | 'user'
  readonly enabled: boolean
  /** The choice is known. */
  readonly hydrated: boolean
  readonly revision: number
  /** The server has not confirmed the latest choice yet. */
  readonly syncing: boolean
}

export interface DanmakuPreferenceOptions extends RetryTimers {
  readonly transport: Pick<DanmakuTransport, 'getPreference' | 'putPreference'>
}

export type DanmakuPreferenceStore = ReturnType<typeof createDanmakuPreferenceStore>

/** One sign-in. What still comes in for an earlier one is dropped. */
interface SignedInUser {
  readonly accountId: string | undefined
  /** The latest choice that the server doesn't know yet. */
  wanted?: boolean
  isWriting: boolean
  reading?: Promise<void>
}

const GUEST: DanmakuPreferenceSnapshot = {
  identity: 'guest',
  enabled: true,
  hydrated: true,
  revision: 0,
  syncing: false,
}
const RETRY_DELAYS_MS = [1000, 2000, 5000, 10_000, 30_000]

/** Whether the viewer wants danmaku. A choice counts at once; for a user it is written to the server until it is there. */
export function createDanmakuPreferenceStore({ transport, ...timers }: DanmakuPreferenceOptions) {
  const listeners = createListeners()
  const choices = new Map<string, boolean>()
  const retry = createRetry(RETRY_DELAYS_MS, timers)
  let snapshot = GUEST
  let user: SignedInUser | undefined

  function change(next: Partial<DanmakuPreferenceSnapshot>): void {
    snapshot = { ...snapshot, ...next }
    listeners.tell()
  }

  function choose(enabled: boolean, next: Partial<DanmakuPreferenceSnapshot> = {}): void {
    if (user?.accountId) choices.set(user.accountId, enabled)
    change({ ...next, enabled })
  }

  function setEnabled(enabled: boolean): void {
    if (!user) return choose(enabled)
    user.wanted = enabled
    choose(enabled, { syncing: true })
    if (!user.isWriting && !retry.isWaiting()) void write(user)
  }

  async function write(writer: SignedInUser): Promise<void> {
    const { wanted } = writer
    if (wanted === undefined) return
    writer.isWriting = true
    const answer = await transport.putPreference(wanted).catch(() => undefined)
    writer.isWriting = false
    if (writer !== user) return
    if (answer) {
      retry.reset()
      choose(answer.enabled, { revision: answer.revision })
    }
    if (writer.wanted !== wanted) await write(writer)
    else if (answer) finishWriting(writer)
    else retry.start(() => void write(writer))
  }

  function finishWriting(writer: SignedInUser): void {
    writer.wanted = undefined
    change({ syncing: false })
  }

  async function hydrate(): Promise<void> {
    if (user) await (user.reading ??= read(user))
  }

  async function read(reader: SignedInUser): Promise<void> {
    change({ hydrated: false })
    const answer = await transport.getPreference().catch(() => undefined)
    reader.reading = undefined
    if (reader !== user) return
    // A choice that is still on its way is newer than what the server knows.
    if (answer && reader.wanted === undefined) choose(answer.enabled, { revision: answer.revision })
    change({ hydrated: true })
  }

  function enter(next: SignedInUser | undefined, first: Partial<DanmakuPreferenceSnapshot>): void {
    user = next
    retry.cancel()
    retry.reset()
    change({ ...GUEST, ...first })
  }

  return {
    getSnapshot: () => snapshot,
    subscribe: (listener: (snapshot: DanmakuPreferenceSnapshot) => void) => listeners.add(() => listener(snapshot)),
    setEnabled,
    /** For surfaces that anybody may use; a user's choice is kept all the same. */
    setGuestEnabled: setEnabled,
    login(accountId?: string): void {
      if (user?.accountId && user.accountId !== accountId) choices.delete(user.accountId)
      const enabled = choices.get(accountId ?? '') ?? true
      enter({ accountId, isWriting: false }, { identity: 'user', enabled, hydrated: false })
      void hydrate()
    },
    logout: () => enter(undefined, GUEST),
    hydrate,
  }
}

let sharedStore: DanmakuPreferenceStore | undefined

/** What every surface of the app goes by. Nobody signs in here, so the choice lasts until the app is closed. */
export function getDanmakuPreferenceStore(): DanmakuPreferenceStore {
  return (sharedStore ??= createDanmakuPreferenceStore({ transport: createDanmakuTransport() }))
}
