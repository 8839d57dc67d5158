import { hashAccountKey } from '@/lib/account-key'
import { decodeOrNull } from '@/lib/decode'
import type { PageCache } from '@/platform/page-cache'
import * as v from 'valibot'
import type { MineResourceKind } from './mine-resource-kinds'

export const MINE_RESOURCE_TTL_MS = 300_000
const DOMAIN = 'me.mineResource'
const VERSION = 1

const copySchema = v.object({ data: v.unknown(), updatedAt: v.pipe(v.number(), v.finite()) })
type Copy = v.InferOutput<typeof copySchema>

// What is asked of one copy happens in the order in which it was asked, also across a sign-out and the next sign-in.
const queues = new WeakMap<PageCache, Map<string, Promise<unknown>>>()

/** The copies that let the me tab show something at once after a start. */
export function createMineResourceCopies(cache: PageCache, accountId: string, isCurrent: () => boolean) {
  const keyOf = (kind: MineResourceKind): string => `mine-resource.${kind}.${hashAccountKey(accountId)}`
  const queue = queues.get(cache) ?? new Map<string, Promise<unknown>>()
  queues.set(cache, queue)

  function inTurn<T>(kind: MineResourceKind, act: (key: string) => Promise<T>): Promise<T> {
    const key = keyOf(kind)
    const done = (queue.get(key) ?? Promise.resolve()).then(() => act(key))
    queue.set(
      key,
      done.catch(() => undefined),
    )
    return done
  }

  return {
    read: (kind: MineResourceKind): Promise<Copy | null> =>
      inTurn(kind, async (key) => decodeOrNull(copySchema, (await cache.read(DOMAIN, key, VERSION))?.data)),
    write: (kind: MineResourceKind, data: unknown, updatedAt: number): Promise<void> =>
      inTurn(kind, async (key) => {
        if (!isCurrent()) return
        await cache.write(DOMAIN, key, VERSION, { data, updatedAt }, MINE_RESOURCE_TTL_MS)
        if (!isCurrent()) await cache.drop(DOMAIN, key, VERSION)
      }),
    drop: (kind: MineResourceKind): Promise<void> => inTurn(kind, (key) => cache.drop(DOMAIN, key, VERSION)),
  }
}
