/*
 * Reads a user's public premieres page by page and keeps them as a list for the screen. A reply
 * passes through the schemas before it counts as a page, and a failure comes back as a value with
 * a message, not as an exception. The list hands its current user and cursor to the reader, and
 * the paged list underneath holds items, cursor and failure. Call reset with a user before the
 * first load: until then the user id is blank and the reader refuses it.
 */
import * as v from 'valibot'
import { computed, type ComputedRef } from 'vue'
import { failureFacts } from '@/api/api-client-error'
import { getConsumerApiClient } from '@/api/consumer-auth'
import { createPagedList } from '@/components/list/paged-list'
import { filled } from '@/lib/decode'
import { withQuery } from '@/lib/query'
import { isIsoInstantWithZone, isShortExactId } from '../relations/profile-values'

const instant = v.custom<string>(isIsoInstantWithZone)
const id = v.custom<string>(isShortExactId)

const cursorSchema = v.object({ afterStartsAt: instant, afterPremiereId: id })
/**
 * A replay id may stand only on an ended premiere; an ended one may also have null. One bad item
 * makes the whole page fail.
 */
const itemSchema = v.pipe(
  v.object({
    premiereId: id,
    title: filled,
    state: v.picklist(['scheduled', 'live', 'ended']),
    startsAt: instant,
    replayReleaseId: v.nullable(id),
  }),
  v.check(({ state, replayReleaseId }) => state === 'ended' || replayReleaseId === null),
)
/**
 * Shared by both kinds of page. The limit of 50 bounds what is accepted, while the request itself
 * asks for 20.
 */
const pageFields = { serverNow: instant, items: v.pipe(v.array(itemSchema), v.maxLength(50)) }
/**
 * hasMore selects the shape, so true without a cursor and false with one are both refused. The
 * type narrows the same way.
 */
const pageSchema = v.variant('hasMore', [
  v.object({ ...pageFields, hasMore: v.literal(true), nextCursor: cursorSchema }),
  v.object({ ...pageFields, hasMore: v.literal(false), nextCursor: v.null() }),
])

export type PublicPremiereCursor = v.InferOutput<typeof cursorSchema>
export type PublicPremiereItem = v.InferOutput<typeof itemSchema>
export type PublicPremierePage = v.InferOutput<typeof pageSchema>
type PageResult = { ok: true; data: PublicPremierePage } | { ok: false; message: string; status?: number }

/** The premieres that somebody has given, and will give. Anybody may ask. */
export async function fetchPublicPremieres(
  applicantId: string,
  cursor: PublicPremiereCursor | null,
): Promise<PageResult> {
  // Blank ids are found after trimming, but the length is measured untrimmed: 60 letters and 5
  // spaces make 65 and are refused.
  if (!applicantId.trim() || applicantId.length > 64) return { ok: false, message: '缺少合法账号标识' }
  // Spreading a null cursor adds nothing, so the first page is asked for without a starting point.
  const path = withQuery('/api/v1/premiere-hub/public', { applicantId, limit: 20, ...cursor })
  try {
    const guest = { auth: 'anonymous', credentials: 'omit', responseMode: 'raw' } as const
    const page = v.safeParse(pageSchema, (await getConsumerApiClient().request(path, guest)).data)
    return page.success ? { ok: true, data: page.output } : { ok: false, message: '公开首映数据暂不可用' }
  } catch (error) {
    // The status goes along with the message, so a caller can tell kinds of failure apart.
    return { ok: false, message: '公开首映加载失败，请重试', status: failureFacts(error).status }
  }
}

export interface PublicPremiereListState {
  items: readonly PublicPremiereItem[]
  loading: boolean
  /** Empty when there is none. */
  error: string
  hasMore: boolean
  nextCursor: PublicPremiereCursor | null
}

export interface PublicPremiereList {
  readonly state: ComputedRef<PublicPremiereListState>
  /** Whose premieres are wanted from now on. */
  reset(userId?: string): void
  cancelPending(): void
  load(isMore?: boolean): Promise<void>
}

export function createPublicPremiereList(fetch = fetchPublicPremieres): PublicPremiereList {
  let userId = ''
  const list = createPagedList({
    // userId is read at the moment of the call, so a read begun after reset asks for the new user.
    read: ({ cursor }: { cursor: PublicPremiereCursor | null }) => fetch(userId, cursor),
    keyOf: ({ premiereId }) => premiereId,
    owner: () => userId,
  })

  // The new id is set before the list is cleared, so whatever the list asks its owner from then on
  // concerns the new user.
  function reset(nextId = ''): void {
    userId = nextId
    list.clear()
  }

  return {
    state: computed(() => {
      const { items, running, failed, nextCursor } = list.state.value
      // Derived from the cursor alone; before the first page there is none, so this is false.
      const hasMore = nextCursor !== null
      return { items, nextCursor, hasMore, loading: running !== null, error: failed?.why.message ?? '' }
    }),
    reset,
    cancelPending: list.stop,
    async load(isMore = false): Promise<void> {
      const { running, failed } = list.state.value
      // A second call while a read is running returns at once and does not wait for that read.
      if (running) return
      // A failure takes precedence over isMore: after a failed further page, even load(false)
      // repeats that read instead of starting afresh.
      await (failed ? list.retry() : isMore ? list.loadMore() : list.refresh())
    },
  }
}
