/*
 * Loads the list of works and the list of promo videos of the signed-in account, and turns what
 * goes wrong on the way to the server into a result. Both public loaders give `load` a function
 * that asks the server and one that checks a kept copy; `load` paints the copy, then the reply.
 * Two things are shared by the whole module: the map of running loads and the generation counter.
 * Call `resetWorksLoaders` after a change to a list, so that replies and copies from before it are
 * neither kept nor shown as new.
 */
import { failureFacts } from '@/api/api-client-error'
import type { RequestClient } from '@/api/request-client'
import { hashAccountKey } from '@/lib/account-key'
import { whileSame } from '@/lib/while-same'
import { PAGE_CACHE_DOMAIN_WORKS, PAGE_CACHE_TTL_MS, type PageCache } from '@/platform/page-cache'
import { projectDramaPublication, type WorkItem, type WorkKind } from './work-item'
import {
  decodePromoVideoList,
  decodeReleasesList,
  decodeWorksList,
  mergeReleasesIntoWorks,
  PROMO_LIST_UNAVAILABLE,
  type PromoVideoListItem,
  type ReleaseListEntry,
} from './work-lists'

const VERSION = 2
const UNAVAILABLE = '作品列表暂不可用'

export type WorksResult<T> =
  | { ok: true; data: T }
  | { ok: false; kind: 'conflict' | 'blocked_by_env' | 'unknown'; message: string; status?: number }

export interface WorksLoad<T> {
  client: RequestClient
  pageCache: PageCache
  getAccountId: () => string | null | undefined
  /** Changes with every sign-in. */
  getSessionScope?: () => string
  /** Doesn't look at the copy that is kept. */
  forceRefresh?: boolean
  /** Called with everything that is to be shown: a copy first, if there is one, and then the news. */
  paint: (result: WorksResult<T>) => void
  /** The copy stays on the screen. */
  onRefreshError?: (failure: WorksResult<T>) => void
}

/**
 * Tells a message fit for the screen from a bare code: 'works_list_invalid' has no Chinese
 * character, so `undecodable` puts the general text in its place.
 */
const hasChinese = (text: string): boolean => /[\u4e00-\u9fff]/.test(text)

/** Nobody reads a server's own words for what went wrong. */
const undecodable = (message: string): WorksResult<never> => ({
  ok: false,
  kind: 'unknown',
  message: hasChinese(message) ? message : UNAVAILABLE,
})

/**
 * The client's own code counts only when the server sent none. Whatever has no "conflict" in its
 * code, in any case, becomes 'blocked_by_env' with the caller's message, and `status` is left out
 * rather than set to undefined.
 */
export function worksFailure(error: unknown, message: string): WorksResult<never> {
  const { serverCode, code = '', status } = failureFacts(error)
  if ((serverCode || code).toLowerCase().includes('conflict')) {
    return { ok: false, kind: 'conflict', message: '作品已在其他位置更新，请刷新后重试' }
  }
  return { ok: false, kind: 'blocked_by_env', message, ...(status !== undefined && { status }) }
}

/**
 * The keys hold a name, the generation and the person, so neither another account nor a load begun
 * before a reset is joined.
 */
const running = new Map<string, Promise<unknown>>()
let generation = 0

/** Simultaneous calls with the same key share one load. */
function share<T>(key: string, load: () => Promise<T>): Promise<T> {
  const known = running.get(key) as Promise<T> | undefined
  if (known) return known
  // The entry goes when the load settles, also by failing, so the next call starts afresh. The
  // comparison spares a newer load that took the same key after the map was cleared.
  const started = load().finally(() => {
    if (running.get(key) === started) running.delete(key)
  })
  running.set(key, started)
  return started
}

/** A list has changed: what is under way is asked for again, and nobody is shown or keeps what was there before. */
export function resetWorksLoaders(): void {
  generation += 1
  running.clear()
}

/**
 * A missing or blank account becomes '', which `load` takes to mean that no copy is read or
 * written.
 */
const accountOf = ({ getAccountId }: Pick<WorksLoad<unknown>, 'getAccountId'>): string => getAccountId()?.trim() ?? ''

/**
 * The session scope is part of it, so signing in again with the same account already counts as
 * somebody else.
 */
const personOf = (load: Pick<WorksLoad<unknown>, 'getAccountId' | 'getSessionScope'>): string =>
  [accountOf(load), load.getSessionScope?.() ?? ''].join(' ')
const isNewestSinceNow = (): (() => boolean) => whileSame(() => generation)

/** Paints the copy that is kept, if there is one, and then what the server says. Gives the first of them. */
async function load<T>(
  name: string,
  options: WorksLoad<T[]>,
  readCopy: (copy: unknown) => T[] | null,
  fetch: () => Promise<WorksResult<T[]>>,
): Promise<WorksResult<T[]>> {
  const { pageCache, paint, onRefreshError, forceRefresh } = options
  const account = accountOf(options)
  const isSamePerson = whileSame(() => personOf(options))
  const cacheKey = account && `${name}.${hashAccountKey(account)}`

  /** Asks again when the list has changed meanwhile. */
  async function fetchAndKeep(): Promise<WorksResult<T[]>> {
    const isNewest = isNewestSinceNow()
    // A result may be kept only while both the person and the generation are those of the start.
    const isToKeep = whileSame(isSamePerson, isNewest)
    const newest = await share(`${name} ${generation} ${personOf(options)}`, async () => {
      const result = await fetch()
      if (result.ok && cacheKey && isToKeep()) {
        await pageCache.write(PAGE_CACHE_DOMAIN_WORKS, cacheKey, VERSION, result.data, PAGE_CACHE_TTL_MS)
        // The write takes time, and a reset or a change of account may fall into it. The second
        // check then removes what was just written.
        if (!isToKeep()) await pageCache.drop(PAGE_CACHE_DOMAIN_WORKS, cacheKey, VERSION)
      }
      return result
    })
    // If the generation went from 4 to 5 meanwhile, this asks once more under the key with 5.
    // After a change of person nothing is asked again, as the callers below no longer paint.
    return isNewest() || !isSamePerson() ? newest : fetchAndKeep()
  }

  // Taken before the copy is read, so that a reset during the reading also rules the copy out.
  const isNewest = isNewestSinceNow()
  const kept = cacheKey && !forceRefresh ? await pageCache.read(PAGE_CACHE_DOMAIN_WORKS, cacheKey, VERSION) : null
  const copy = kept && isSamePerson() && isNewest() ? readCopy(kept.data) : null
  if (copy) {
    const shown: WorksResult<T[]> = { ok: true, data: copy }
    paint(shown)
    // Not awaited: the caller gets the copy at once. A failure goes to `onRefreshError` and not to
    // `paint`, and so can't replace the list on the screen.
    void fetchAndKeep().then((fresh) => {
      if (isSamePerson()) (fresh.ok ? paint : onRefreshError)?.(fresh)
    })
    return shown
  }
  const result = await fetchAndKeep()
  if (isSamePerson()) paint(result)
  return result
}

export function loadWorksList(path: string, kind: WorkKind, options: WorksLoad<WorkItem[]>) {
  const { client } = options

  async function fetchReleases(): Promise<WorksResult<ReleaseListEntry[]>> {
    const releases = decodeReleasesList((await client.request('/api/v1/releases')).data)
    return releases.ok ? releases : undecodable(releases.message)
  }
  async function fetch(): Promise<WorksResult<WorkItem[]>> {
    try {
      const works = decodeWorksList((await client.request(path)).data, kind)
      if (!works.ok) return undecodable(works.message)
      if (kind === 'novel') return works
      // A drama that tells how it stands needs no list of releases.
      if (works.data.every(({ publication }) => publication)) {
        // An empty list of dramas passes `every` too and ends here, without a request for
        // releases.
        return { ok: true, data: works.data.map(projectDramaPublication) }
      }
      // Without its releases a drama list is incomplete, so their failure becomes the failure of
      // the whole list.
      const releases = await share(`releases ${generation} ${personOf(options)}`, fetchReleases)
      return releases.ok ? { ok: true, data: mergeReleasesIntoWorks(works.data, releases.data) } : releases
    } catch (error) {
      return worksFailure(error, UNAVAILABLE)
    }
  }
  return load(kind, options, (copy) => (Array.isArray(copy) ? (copy as WorkItem[]) : null), fetch)
}

export async function loadPromoVideoList(
  options: WorksLoad<PromoVideoListItem[]>,
): Promise<WorksResult<PromoVideoListItem[]>> {
  const account = accountOf(options)
  const failure: WorksResult<never> = { ok: false, kind: 'blocked_by_env', message: PROMO_LIST_UNAVAILABLE }
  if (!account) return failure
  // Serves the reply and the kept copy alike, the latter wrapped as `items`. A copy that doesn't
  // pass for this account counts as none, and the server is asked.
  const decode = (reply: unknown): PromoVideoListItem[] | null => {
    const decoded = decodePromoVideoList(reply, account)
    return decoded.ok ? decoded.data : null
  }
  return load(
    'promo',
    options,
    (copy) => decode({ items: copy }),
    async () => {
      const reply = await options.client.request('/api/v1/promo-videos').then(
        ({ data }) => decode(data),
        () => null,
      )
      return reply ? { ok: true, data: reply } : failure
    },
  )
}
