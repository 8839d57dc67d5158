/*
 * Keeps the list of people who want to be friends and sends the answers to them. `useRequestList`
 * reads the list and calls back when a viewer arrives or leaves, and `createRowActions` holds the
 * phase and the notice of each row. Accepting and declining both run through `answer`, which
 * begins the row, sends, checks a failure against a fresh list, and then either tells the problem
 * or takes the request away. With `visualSeed` set to '1', samples are laid over the list at first
 * and answers to them aren't sent.
 */
import { computed, shallowRef } from 'vue'
import { showScopedToast } from '@/components/toast/scoped-toast'
import { usePageVisit } from '@/features/account/page-visit'
import { captureSessionCurrency } from '@/features/account/session-currency'
import { tellFailure } from '@/features/account/tell-failure'
import { invalidateFriendListCache } from '@/features/share/friends/friend-pages'
import { openPage, usePage } from '@/platform/page-host'
import { listIncomingFriendRequests, type FriendRequestItem } from './friend-request-lists'
import { acceptFriendRequest, rejectFriendRequest } from './friend-requests'
import {
  describeRelationFailure,
  rejectRelationAction,
  settleFriendAcceptAction,
  type RelationAction,
} from './relation-action'
import { createRowActions } from './row-actions'
import type { ShownRequest } from './sample-requests'
import { useRequestList } from './use-request-list'

type Waiting = Pick<FriendRequestItem, 'requestId' | 'name'>

const FROM_THE_APP = 'consumer_rejected_from_app'

/** Whether a request waits no more: asked when nobody has confirmed the answer to it. */
async function isAnswered({ requestId, name }: Waiting): Promise<boolean> {
  // Searches by name and compares ids, within the first 100 matches only. A request that isn't
  // among them counts as answered.
  try {
    const { items } = await listIncomingFriendRequests({ query: name, page: 1, pageSize: 100 })
    return !items.some((request) => request.requestId === requestId)
  } catch {
    // A failed read proves nothing, so the failure of the answer stands.
    return false
  }
}

/** Those who want to be friends, and the answers to them. Call it in the page's setup. */
export function useIncomingRequests({ samples, failedText }: { samples: readonly ShownRequest[]; failedText: string }) {
  const isSample = usePage().options.visualSeed === '1'
  const visit = usePageVisit()
  const shownSamples = shallowRef<readonly ShownRequest[] | null>(null)
  const answers = createRowActions('friend-accept', {
    already_confirmed: '该申请已获服务端确认接受',
    duplicate_click: '该申请正在处理',
  })
  const requests = useRequestList({
    read: listIncomingFriendRequests,
    failedText,
    // Takes the place of the first read in `useRequestList`, so a sample page asks the server for
    // nothing on arrival.
    begin() {
      if (isSample) shownSamples.value = samples
      else load()
    },
    forget() {
      shownSamples.value = null
      answers.clear()
    },
  })
  const { isAdmitted, text, list } = requests

  // Every load takes the samples away, as `view` would otherwise go on preferring them to what was
  // read. Searching on a sample page therefore shows real requests.
  function load(begin = list.refresh): void {
    shownSamples.value = null
    answers.clearNotice()
    void begin()
  }

  /** `send` gives what went wrong. Until it has ended, the request takes no other answer. */
  async function answer(
    request: Waiting,
    send: (action: RelationAction) => Promise<RelationAction | null>,
  ): Promise<void> {
    // Null means that this row is under way or done; `begin` has then already put the reason into
    // the notice.
    const action = answers.begin(request.requestId)
    if (!action) return
    // Both are captured before the first wait, so that later checks compare with the moment of the
    // tap.
    const [isSamePerson, isSameVisit] = [captureSessionCurrency(), visit.capture()]
    const answering = send(action).then(async (failed) => {
      // Browsers send an answer again by themselves when its connection is lost, and the second one is refused.
      if (!failed || (await isAnswered(request))) return { ok: true, failed } as const
      // Only a failure whose request is still listed, or couldn't be looked up, ends here. The row
      // then keeps its failed phase and its words.
      return { ok: false, failed, message: describeRelationFailure(failed) } as const
    })
    const outcome = await tellFailure(request.name, answering, () => true)
    // After a change of person nothing is written, as rows and notice now belong to somebody else.
    if (!isSamePerson()) return
    if (!outcome.ok) return answers.end(outcome.failed, outcome.message)
    const { failed } = outcome
    // The request is gone although the answer to it failed. A definite refusal is still told; an
    // 'unknown' one isn't, since the list has settled it.
    if (failed && failed.phase !== 'unknown') showScopedToast(describeRelationFailure(failed), isSameVisit)
    // Declined requests come through here as well: 'accepted' only marks the row as done. The row
    // is then taken out at once, without waiting for the refresh.
    answers.end({ ...action, phase: 'accepted' }, '')
    invalidateFriendListCache()
    list.edit((items) => items.filter(({ requestId }) => requestId !== request.requestId))
    void list.refresh()
  }

  const accept = (request: Waiting) =>
    answer(request, async (action) => {
      const settled = settleFriendAcceptAction(action, await acceptFriendRequest(request.requestId))
      return settled.phase === 'accepted' ? null : settled
    })
  const decline = (request: Waiting) =>
    answer(request, async (action) => {
      const result = await rejectFriendRequest(request.requestId, FROM_THE_APP)
      return result.ok ? null : rejectRelationAction(action, result)
    })

  const view = computed(() => {
    const shown = requests.view.value
    return {
      ...shown,
      items: shownSamples.value ?? shown.items,
      statusMessage: answers.notice.value || shown.statusMessage,
    }
  })
  const ways = {
    profile: ({ userId }: ShownRequest) => openPage('/pages/consume/user-profile', { userId }),
    async accept(request: ShownRequest): Promise<void> {
      const { userId, name, requestId } = request
      // Notices of this page action go by `userId`, because a shown request may lack a
      // `requestId`.
      if (isSample) answers.say(userId, 'visualSeed 仅展示 Candidate 壳，不接受好友申请')
      else if (requestId) await accept({ requestId, name })
      else answers.say(userId, '好友申请标识缺失，无法确认')
    },
    // Does nothing, and says nothing, for a sample or a request without an id.
    async reject({ name, requestId }: ShownRequest): Promise<void> {
      if (!isSample && requestId) await decline({ requestId, name })
    },
    /** Only a sample offers it. */
    follow: ({ userId }: ShownRequest) => answers.say(userId, 'visualSeed 仅展示 Candidate 壳，不发起回关'),
    'update:query': (typed: string) => void (text.value = typed),
    // Wrapped so that an argument from the page's event can't be taken for `begin`.
    search: () => load(),
    retry: () => load(list.retry),
    loadMore: () => load(list.loadMore),
  }

  return {
    isAdmitted,
    text,
    load,
    asking: answers.asking,
    view,
    accept: ways.accept,
    reject: ways.reject,
    follow: ways.follow,
    /** What can be done on any page that shows them. */
    ways,
  }
}
