import { isRefusal } from '@/api/api-client-error'
import { QueryCancelled } from '@/lib/query-cache'
import type { MineStoriesPage } from '../mine-stories'
import type { MineResourceStore } from './mine-resource-store'
import type { MineResourceSource } from './mine-resource-types'
import { appendPage, readPages } from './stories-pages'

/** The further pages of the stories, one after the other. */
export function createMoreStories(store: MineResourceStore, load: MineResourceSource['load'], changed: () => void) {
  let running: Promise<void> | undefined
  let hasFailed = false

  async function readOn(shown: MineStoriesPage, cursor: string, signal: AbortSignal): Promise<MineStoriesPage> {
    try {
      return appendPage(shown, cursor, await load('novels', signal, cursor))
    } catch (error) {
      // The server has forgotten where the list ended, so all of it is read from the top, and one page more.
      if (!isRefusal(error)) throw error
      return readPages(shown.cursors.length + 1, (from) => load('novels', signal, from))
    }
  }

  async function append(shown: MineStoriesPage, cursor: string): Promise<void> {
    try {
      const longer = await store.ask('novels', `page ${cursor}`, (signal) => readOn(shown, cursor, signal))
      const isWanted = store.isCurrent() && store.dataOf('novels') === shown
      if (isWanted) store.replace('novels', longer)
    } catch (error) {
      hasFailed = store.isCurrent() && !(error instanceof QueryCancelled)
    }
  }

  async function loadMore(): Promise<void> {
    if (running || !store.isCurrent()) return running
    if (store.stateOf('novels').isFetching) {
      // This doesn't count as running while it waits: the list itself waits for `running`.
      await store.ensure('novels')
      return loadMore()
    }
    const shown = store.dataOf('novels')
    if (!shown?.nextCursor) return undefined
    hasFailed = false
    running = append(shown, shown.nextCursor).finally(() => {
      running = undefined
      changed()
    })
    changed()
    return running
  }

  return {
    loadMore,
    get running() {
      return running
    },
    get paging() {
      return { busy: running !== undefined, failed: hasFailed, hasMore: Boolean(store.dataOf('novels')?.nextCursor) }
    },
  }
}
