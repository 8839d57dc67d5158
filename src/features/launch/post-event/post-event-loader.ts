/*
 * Holds the state of one resource for one premiere at a time. `load` shows `loading` with the last
 * good copy, asks, and lets `settle` choose between the new answer, that copy and a failure. Each
 * load and each reset raises `loads`, and an answer counts only if its own number is still the
 * latest. Another id or a reset drops the copy.
 */
import type { Result } from '@/lib/result'
import type { PostEventFailureKind } from './post-event-api'

export interface PostEventLoadState<Data> {
  /** "unavailable": not for this person, or not there yet. */
  status: 'idle' | 'loading' | 'ready' | 'empty' | 'unavailable' | 'error'
  /** Stays while it is loaded anew. */
  data?: Data
  message?: string | null
  kind?: PostEventFailureKind
  statusCode?: number
}

type Fetcher<Data> = (order: { premiereId: string }) => Promise<Result<Data, PostEventFailureKind>>

const ACCESS_KINDS: readonly PostEventFailureKind[] = ['unauthorized', 'forbidden', 'not_found']

/** Keeps the last good copy: no failure takes it away, and no older one takes its place. */
export function createPostEventLoader<Data extends { revision: number }>(fetchResource: Fetcher<Data>) {
  let state: PostEventLoadState<Data> = { status: 'idle' }
  let lastGood: PostEventLoadState<Data> | undefined
  let currentId = ''
  let loads = 0

  // Turns a thrown error into a `network` failure, so that `load` does not reject and `loading` is
  // not left standing.
  async function ask(premiereId: string): ReturnType<Fetcher<Data>> {
    try {
      return await fetchResource({ premiereId })
    } catch (error) {
      const message = (error instanceof Error && error.message) || 'post_event_fetch_failed'
      return { ok: false, kind: 'network', message }
    }
  }

  function settle(result: Awaited<ReturnType<Fetcher<Data>>>): PostEventLoadState<Data> {
    if (result.ok) {
      // With revision 3 kept, an answer of 2 is passed over, while another 3 or a 4 takes its
      // place. Without a copy the comparison starts from 0.
      const isOlder = (lastGood?.data?.revision ?? 0) > result.data.revision
      return (lastGood = isOlder && lastGood ? lastGood : { status: 'ready', data: result.data, message: null })
    }
    // Brings the state back from `loading` to `ready`. The caller does not learn of the failure
    // here.
    if (lastGood) return lastGood
    const { kind, message, status: statusCode } = result
    const status = ACCESS_KINDS.includes(kind) ? 'unavailable' : 'error'
    return { status, kind, message, ...(statusCode !== undefined && { statusCode }) }
  }

  return {
    async load(id: string): Promise<PostEventLoadState<Data>> {
      const premiereId = id.trim()
      const own = (loads += 1)
      // The copy belongs to one premiere. The same id keeps it, so loading anew can go on showing
      // it.
      if (premiereId !== currentId) lastGood = undefined
      currentId = premiereId
      if (!premiereId) return (state = { status: 'empty', kind: 'invalid', message: 'premiere_id_required' })
      state = lastGood ? { status: 'loading', data: lastGood.data } : { status: 'loading' }
      const result = await ask(premiereId)
      if (own === loads) state = settle(result)
      // A load that was overtaken returns the state as it is now, which may be the `loading` of
      // the newer one.
      return state
    },
    snapshot: () => state,
    /** An answer that is still under way changes nothing any more. */
    reset(): void {
      // Gives the load under way an outdated number, so its answer is not settled.
      loads += 1
      currentId = ''
      lastGood = undefined
      state = { status: 'idle' }
    },
  }
}
