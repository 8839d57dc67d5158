import { MOST_IDLE_PAGES, readOn } from '@/components/list/read-rows'
import { createQueryCache } from '@/lib/query-cache'
import { ageMs } from '@/platform/clock'
import type { InboxCache, ReadMark } from './inbox-cache'
import type { StoryInboxFailure, StoryInboxResult } from './inbox-failure'
import { inboxFailureKeys, inboxItemKey } from './inbox-items'
import { EMPTY_INBOX, mergeInboxSnapshots, mergeKeepingHistory } from './inbox-merge'
import type { StoryInboxSnapshot } from './story-inbox-records'
import type { InboxStateHolder, InboxVisit } from './inbox-state'
import type { StoryInboxApi } from './story-inbox-api'

export const staleAnswer = (message: string, code = 'stale_session'): StoryInboxFailure => ({
  ok: false,
  kind: 'unknown',
  code,
  message,
})
export const inboxSignInFailure = (message: string): StoryInboxFailure => ({
  ok: false,
  kind: 'unauthenticated',
  code: 'unauthenticated',
  message,
})

type InboxAnswer = StoryInboxResult<StoryInboxSnapshot>

export type InboxReads = ReturnType<typeof createInboxReads>

/** Keeps the snapshot in step with the server. */
export function createInboxReads(inbox: InboxStateHolder, api: Pick<StoryInboxApi, 'getInbox'>, cache: InboxCache) {
  /** Simultaneous reads of a page share one answer. */
  const pages = createQueryCache<StoryInboxResult<StoryInboxSnapshot>>({ unusedMs: 0, ageMs })
  const fetchPage = ({ accountId, generation, writes }: InboxVisit, cursor: string | null = null) =>
    pages.fetch(JSON.stringify([accountId, generation, writes, cursor]), () => api.getInbox({ cursor }), 0)

  /** What follows at `cursor`; for null as many entries as are shown, the newest first. */
  async function readEntries(visit: InboxVisit, cursor: string | null, shownCount: number, isWanted: () => boolean) {
    let hasLaterPages = false
    const answer = await readOn<StoryInboxSnapshot, StoryInboxFailure>(
      {
        keyOf: inboxItemKey,
        async read({ cursor: place, before }) {
          hasLaterPages = place !== null
          const page = await fetchPage(visit, place)
          // The first page may be the only one that lists tasks.
          return page.ok && before ? { ok: true, data: mergeInboxSnapshots(before, page.data) } : page
        },
      },
      { cursor, shownCount, isWanted },
    )
    if (answer.ok && answer.isWhole) visit.hasLaterPages = hasLaterPages
    return answer
  }

  const isCurrent = (visit: InboxVisit, epoch: number): boolean =>
    inbox.syncSession() === visit && visit.epoch === epoch

  function beginRefresh(visit: InboxVisit, preserveHistory: boolean): () => boolean {
    const { epoch } = visit
    const revision = ++visit.revision
    if (!preserveHistory) {
      visit.listing += 1
      visit.isOutdated = true
    }
    inbox.change({ ...(!preserveHistory && { status: 'loading' }), isFresh: false, error: null })
    return () => isCurrent(visit, epoch) && visit.revision === revision
  }

  let newest: Promise<InboxAnswer>

  /**
   * With `preserveHistory` only the first page is read, and what stands below it stays; without it, all that is shown. Of
   * several refreshes under way everybody gets the newest one's answer.
   */
  function refresh(options: { preserveHistory?: boolean } = {}): Promise<InboxAnswer> {
    const own: Promise<InboxAnswer> = read(options).then((answer) => {
      if (answer !== 'overtaken') return answer
      return newest === own ? refresh({ preserveHistory: true }) : newest
    })
    newest = own
    return own
  }

  /** "overtaken": the same person's page knows better by now. */
  async function read({ preserveHistory = false }): Promise<InboxAnswer | 'overtaken'> {
    const visit = inbox.syncSession()
    const { accountId, epoch } = visit
    if (!accountId) return inboxSignInFailure('请先登录后查看我的故事')
    const known = inbox.getState().snapshot
    const isWanted = beginRefresh(visit, preserveHistory)
    const isWhole = visit.isOutdated
    const giveUp = () => (isCurrent(visit, epoch) ? 'overtaken' : staleAnswer('账号已切换，忽略旧请求'))

    const [readMark, cached] = await Promise.all([
      cache.readMark(accountId),
      preserveHistory ? null : cache.readSnapshot(accountId),
    ])
    if (!isWanted()) return giveUp()
    // A phone that can't keep the mark still knows it until the app ends.
    if (readMark) visit.readMark = readMark
    if (cached) inbox.showSnapshot(known ? mergeInboxSnapshots(known, cached) : cached)

    const page = await (isWhole ? readEntries(visit, null, known?.items.length ?? 0, isWanted) : fetchPage(visit))
    if (!isWanted()) return giveUp()
    if (!page.ok) {
      inbox.showFailure(page, page.kind === 'unauthenticated' ? 'unauthenticated' : 'unknown')
      return page
    }
    // A later page may have come in the meantime, and a list that grows keeps it.
    const base = (preserveHistory ? null : known) ?? inbox.getState().snapshot ?? EMPTY_INBOX
    const merge = !isWhole && visit.hasLaterPages ? mergeKeepingHistory : mergeInboxSnapshots
    const snapshot = merge(base, page.data)
    visit.isOutdated = false
    inbox.showSnapshot(snapshot, true)
    void cache.writeSnapshot(accountId, snapshot)
    return { ok: true, data: snapshot }
  }

  /** Null when there is no list yet. Fails when the server only repeats its stories. */
  async function loadMore(): Promise<StoryInboxResult<StoryInboxSnapshot | null>> {
    const visit = inbox.syncSession()
    const { accountId, epoch, listing } = visit
    const { snapshot } = inbox.getState()
    if (!accountId || !snapshot?.nextCursor) return { ok: true, data: snapshot }
    const isWanted = () => isCurrent(visit, epoch) && visit.listing === listing
    const page = await readEntries(visit, snapshot.nextCursor, snapshot.items.length, isWanted)
    const current = isWanted() ? inbox.getState().snapshot : null
    if (current?.nextCursor !== snapshot.nextCursor) {
      return staleAnswer('列表已刷新，忽略旧分页结果', 'stale_snapshot')
    }
    if (!page.ok) {
      inbox.showFailure(page)
      return page
    }
    const above = page.isWhole ? [] : current.items
    const merged = mergeInboxSnapshots(current, page.data, [...above, ...page.data.items])
    visit.hasLaterPages = true
    inbox.showSnapshot(merged)
    void cache.writeSnapshot(accountId, merged)
    visit.idlePages = merged.items.length > current.items.length ? 0 : visit.idlePages + 1
    if (visit.idlePages < MOST_IDLE_PAGES) return { ok: true, data: merged }
    // Who looks for a story reads on by themselves: a server that repeats its stories would be asked without end.
    visit.idlePages = 0
    return staleAnswer('没有读到更早的故事', 'repeated_stories')
  }

  /** The user has seen what is listed. False when that isn't up to date, or when there is nothing to see. */
  async function acknowledge(): Promise<boolean> {
    const visit = inbox.syncSession()
    const { accountId, epoch, revision } = visit
    const { snapshot, isFresh } = inbox.getState()
    if (!accountId || !snapshot || !isFresh) return false
    const failures = inboxFailureKeys(snapshot)
    if (!snapshot.completionCursor && failures.length === 0) return false
    const readMark: ReadMark = {
      cursor: snapshot.completionCursor,
      failures: [...new Set([...visit.readMark.failures, ...failures])],
    }
    await cache.writeMark(accountId, readMark)
    if (!isCurrent(visit, epoch) || visit.revision !== revision) return false
    visit.readMark = readMark
    inbox.change({ unread: false })
    return true
  }

  return { refresh, loadMore, acknowledge }
}
