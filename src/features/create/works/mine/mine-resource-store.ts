import { keepUnchanged } from '@/lib/keep-unchanged'
import { createQueryCache } from '@/lib/query-cache'
import { ageMs } from '@/platform/clock'
import type { PageCache } from '@/platform/page-cache'
import { createMineResourceCopies, MINE_RESOURCE_TTL_MS } from './mine-resource-copies'
import { MINE_RESOURCE_KINDS, type MineResourceKind, type MineResources } from './mine-resource-kinds'
import type { MineResourceSource } from './mine-resource-types'
import { readPages } from './stories-pages'

const FRESH_MS = 30_000

export interface MineResourceStoreOptions extends MineResourceSource {
  accountId: string
  /** The one that this was made for is still signed in. */
  isCurrent(): boolean
  cache: PageCache
}

export type MineResourceStore = ReturnType<typeof createMineResourceStore>

/** What the server and the phone's copies have told of one account. Nobody is asked twice for what is still fresh. */
export function createMineResourceStore(options: MineResourceStoreOptions) {
  const { accountId, cache, load, validate } = options
  const queries = createQueryCache<unknown>({ unusedMs: Infinity, ageMs })
  const copies = createMineResourceCopies(cache, accountId, isCurrent)
  const adoptions = new Map<MineResourceKind, Promise<void>>()
  /** Grows whenever what is under way for a kind has become useless. */
  const epochs = new Map<MineResourceKind, number>()
  let isAlive = true

  function isCurrent(): boolean {
    return isAlive && options.isCurrent()
  }
  const dataOf = <Kind extends MineResourceKind>(kind: Kind) =>
    queries.read(kind).data as MineResources[Kind] | undefined

  function keep<Kind extends MineResourceKind>(kind: Kind, data: MineResources[Kind]): MineResources[Kind] {
    const kept = keepUnchanged(dataOf(kind), data)
    void copies.write(kind, kept, Date.now())
    return kept
  }

  /** Takes the phone's copy, once. */
  function adoptCopy(kind: MineResourceKind): Promise<void> {
    const adoption = adoptions.get(kind) ?? readCopy(kind)
    adoptions.set(kind, adoption)
    return adoption
  }

  async function readCopy(kind: MineResourceKind): Promise<void> {
    const epoch = epochs.get(kind)
    const copy = await copies.read(kind).catch(() => null)
    if (!copy || !isCurrent() || epoch !== epochs.get(kind) || dataOf(kind)) return
    const isYoung = ageMs(copy.updatedAt) < MINE_RESOURCE_TTL_MS
    if (isYoung && validate(kind, copy.data)) queries.write(kind, copy.data, copy.updatedAt)
  }

  async function fetchAnew(kind: MineResourceKind, signal: AbortSignal): Promise<unknown> {
    const data =
      kind === 'novels'
        ? await readPages(dataOf('novels')?.cursors.length ?? 0, (cursor) => load('novels', signal, cursor))
        : await load(kind, signal)
    // An answer that was given up may be outdated: it must not be kept on the phone either.
    if (!isCurrent() || signal.aborted) throw new Error('会话已结束')
    return keep(kind, data)
  }

  /** Gives up all reads under way whose keys begin with the kind. */
  function abandon(kind: MineResourceKind): void {
    epochs.set(kind, (epochs.get(kind) ?? 0) + 1)
    queries.cancel(kind, { isBeginning: true })
  }

  return {
    isCurrent,
    dataOf,
    abandon,
    adoptCopy,
    stateOf: (kind: MineResourceKind) => queries.read(kind),
    /** Never rejects. `after` ends before the server is asked. */
    async ensure(kind: MineResourceKind, { force = false, after }: { force?: boolean; after?: Promise<void> } = {}) {
      const epoch = epochs.get(kind)
      await adoptCopy(kind)
      await after
      if (!isCurrent() || epoch !== epochs.get(kind)) return
      await queries.fetch(kind, (signal) => fetchAnew(kind, signal), force ? 0 : FRESH_MS).catch(() => undefined)
    },
    /** Asks something else about a kind, which ends when the kind is abandoned. */
    ask: <T>(kind: MineResourceKind, name: string, question: (signal: AbortSignal) => Promise<T>): Promise<T> =>
      queries.fetch(`${kind} ${name}`, question, 0) as Promise<T>,
    stopAsking: (kind: MineResourceKind, name: string): void => queries.cancel(`${kind} ${name}`),
    replace<Kind extends MineResourceKind>(kind: Kind, data: MineResources[Kind]): void {
      queries.write(kind, keep(kind, data))
    },
    /** What is stored, here or on the phone, is no longer true. */
    expire(kind: MineResourceKind): void {
      abandon(kind)
      adoptions.set(kind, Promise.resolve())
      void copies.drop(kind)
      queries.expire(kind)
    },
    subscribe: queries.subscribe,
    dispose(): void {
      isAlive = false
      queries.clear()
      for (const kind of MINE_RESOURCE_KINDS) void copies.drop(kind)
    },
  }
}
