/*
 * Runs the page that lists one's own relations or, when the page options carry a `userId`, those
 * that somebody else shows. The tab and the search text form the query of one paged list; signing
 * in, changing the tab, searching and coming back to another's page all refresh it. Two
 * synchronous watchers follow that list: one takes over each page read, the other sorts its
 * failures into hidden lists and lost sign-ins. `obstacle` must be null before the lists may be
 * shown, and following back or opening a conversation is only possible among one's own people.
 */
import { computed, ref, watch } from 'vue'
import { failureFacts } from '@/api/api-client-error'
import { isAwaited } from '@/components/list/list-end'
import { createPagedList } from '@/components/list/paged-list'
import { usePageVisit } from '@/features/account/page-visit'
import { captureSessionCurrency, readSessionOwner } from '@/features/account/session-currency'
import { requireConsumerSession } from '@/features/account/session-guard'
import { tellFailure } from '@/features/account/tell-failure'
import { currentRouteForRedirect } from '@/lib/routes/login-redirect'
import { onHide, onLoad, onShow, openPage, usePage } from '@/platform/page-host'
import { useDirectConversation } from '../inbox/use-direct-conversation'
import { followAndMakeSure } from './follows'
import { hasMoved, leaveOutBlocked, readPeople } from './people-page'
import { describeRelationFailure, settleFollowAction } from './relation-action'
import { socialErrorCode } from './relationship-failure'
import {
  listRelationships,
  listViewedRelationships,
  type RelationshipItem,
  type RelationshipPage,
  type RelationshipTab,
} from './relationship-page'
import { createRowActions } from './row-actions'

const ASKS_TO_SIGN_IN = '请验证登录后查看关系列表。'

const isTab = (tab: string): tab is RelationshipTab => ['mutual', 'following', 'fans', 'friends'].includes(tab)
/**
 * Somebody else's lists come in two kinds only, so 'mutual', 'friends' or an unknown word all
 * become 'following'.
 */
const viewedTab = (tab: string): 'following' | 'fans' => (tab === 'fans' ? 'fans' : 'following')

/** Why somebody doesn't show this list. */
function describePrivacy(error: unknown, tab: RelationshipTab): string {
  // An empty text means that the error has nothing to do with privacy; callers use it as a yes or
  // no.
  const code = socialErrorCode(error)
  if (code === 'profile_not_found') return '对方的资料暂不可查看'
  if (code !== 'relationship_list_private') return ''
  return tab === 'fans' ? '对方的粉丝列表不可见' : '对方的关注列表不可见'
}

/**
 * Either the status or the code is enough, so an error that carries no status is recognised too.
 */
function isRefused(error: unknown): boolean {
  const { status, code } = failureFacts(error)
  return status === 401 || status === 403 || code === 'unauthorized' || code === 'forbidden'
}

/** One's own people, or those whom somebody else shows. Call it in the page's setup. */
export function useRelationshipCenter() {
  const page = usePage()
  const ownerId = page.options.userId?.trim() ?? ''
  const wantedTab = page.options.tab ?? ''
  // With `tab=friends`, one's own page opens on 'friends', but a page with a `userId` opens on
  // 'following'. Without a usable tab, one's own page opens on 'mutual'.
  const tab = ref<RelationshipTab>(ownerId ? viewedTab(wantedTab) : isTab(wantedTab) ? wantedTab : 'mutual')
  const text = ref('')
  const ownerName = ref('')
  /** What stands in place of the lists. Null when they can be shown. */
  const obstacle = ref<string | null>('')
  const follows = createRowActions('follow', {
    already_confirmed: '该用户已获服务端确认关注',
    duplicate_click: '关注请求正在处理中',
  })
  const direct = useDirectConversation()
  /** Others may hide their lists at any time. What was read before only stays if it can still be read. */
  let isExpired = false

  const list = createPagedList({
    read: ({ cursor, query }: { cursor: number | null; query: { tab: RelationshipTab; text: string } }) =>
      readPeople<RelationshipPage & { ownerName?: string }>(
        ownerId
          ? listViewedRelationships({ ownerId, tab: viewedTab(query.tab), query: query.text, page: cursor ?? 1 })
          : listRelationships({ tab: query.tab, query: query.text, page: cursor ?? 1 }),
      ),
    keyOf: ({ userId }) => userId,
    owner: readSessionOwner,
    query: () => ({ tab: tab.value, text: text.value }),
    hasMoved,
    // A failure normally leaves the rows to the list's own rule. They are cleared when the owner
    // hides them, or when the first read after a return to the page fails for whatever reason.
    judge: ({ error }) => (isExpired || (ownerId && describePrivacy(error, tab.value)) ? 'clear' : undefined),
  })
  const { state } = list
  leaveOutBlocked(list, list.refresh)

  // Empties everything that belongs to the last sign-in, the typed text and the row actions
  // included, and puts the message in place of the lists.
  function reset(message: string): void {
    obstacle.value = message
    ownerName.value = ''
    text.value = ''
    follows.clear()
    list.clear()
  }
  usePageVisit(() => reset('登录状态已变化，请验证登录后重新查看。'))

  // A page that has been read ends the doubt about the old rows. Rows that the server still offers
  // for following back are freed for another try, except those being sent. An answer without an
  // owner's name leaves the known name in the title.
  watch(
    () => state.value.page,
    (answer) => {
      isExpired = false
      if (answer?.ownerName) ownerName.value = answer.ownerName
      follows.renew((answer?.items ?? []).flatMap((item) => (item.action === 'follow-back' ? item.userId : [])))
    },
    { flush: 'sync' },
  )
  watch(
    () => state.value.failed?.why.error,
    (error) => {
      if (!error) return
      // Privacy comes before `isRefused`: a hidden list may be answered with 403, which would
      // otherwise be taken for a lost sign-in and reset the page. The name goes only when the
      // whole profile can't be found.
      if (ownerId && describePrivacy(error, tab.value)) {
        if (socialErrorCode(error) === 'profile_not_found') ownerName.value = ''
      } else if (isRefused(error)) reset('当前无法查看关系列表，请验证登录后重试。')
    },
    { flush: 'sync' },
  )

  function load(begin: () => Promise<boolean>): void {
    follows.clearNotice()
    void begin()
  }

  function admit(): void {
    // A session without an owner isn't enough, since the list is read on behalf of that owner.
    const isAdmitted = requireConsumerSession(currentRouteForRedirect(page)) && readSessionOwner() !== ''
    obstacle.value = isAdmitted ? null : ASKS_TO_SIGN_IN
    if (isAdmitted) load(list.refresh)
  }
  onLoad(admit)

  // Only another's list expires when the page is hidden; its reading is stopped as well. One's own
  // list stays as it is.
  onHide(() => {
    isExpired = ownerId !== ''
    if (isExpired) list.stop()
  })
  // The mark is set by hiding alone, so the first show doesn't repeat the read that `admit` began.
  onShow(() => {
    if (isExpired && obstacle.value === null) load(list.refresh)
  })

  const privacy = computed(() => (ownerId ? describePrivacy(state.value.failed?.why.error, tab.value) : ''))
  /** A list that is there says nothing of a newer one that didn't come. */
  const failure = computed(() => {
    // Failing to get more is always told; a failed refresh only when no page is there. With page 1
    // on screen, a refresh that fails stays silent here.
    const { failed, page: answer } = state.value
    return failed && (failed.load === 'more' || !answer) ? '关系列表读取失败，请重试' : ''
  })

  async function followBack({ userId, name }: RelationshipItem): Promise<void> {
    const action = follows.begin(userId)
    if (!action) return
    const isSamePerson = captureSessionCurrency()
    const following = followAndMakeSure(userId).then((result) => {
      const settled = settleFollowAction(action, result)
      const problem = settled.phase === 'following' ? '' : describeRelationFailure(settled)
      // Settled as soon as the result is known, before `tellFailure` returns, and only for the
      // person who tapped.
      if (isSamePerson()) follows.end(settled, problem)
      return problem
    })
    const problem = await tellFailure(name, following, () => true)
    if (problem || !isSamePerson()) return
    // The button turns into 'message' at once; the refresh then brings the server's own view of
    // the row.
    list.edit((items) => items.map((item) => (item.userId === userId ? { ...item, action: 'message' as const } : item)))
    void list.refresh()
  }

  async function openConversation({ userId }: RelationshipItem): Promise<void> {
    const conversationId = await direct.find(userId)
    if (!conversationId) return
    follows.clearNotice()
    await openPage('/pages/social/chat-thread', { conversationId })
  }

  return {
    ownerId,
    tab,
    text,
    obstacle,
    admit,
    asking: follows.asking,
    title: computed(() => {
      // The name is known only after the first page has come, so a general title stands until
      // then.
      if (!ownerId) return '我的关系'
      return ownerName.value ? `${ownerName.value}的关系` : '用户关系'
    }),
    view: computed(() => ({
      items: state.value.items,
      loading: state.value.running !== null,
      isRefreshing: state.value.running !== null && !isAwaited(state.value),
      hasMore: state.value.nextCursor !== null,
      statusMessage: follows.notice.value || privacy.value || failure.value,
      privateList: privacy.value !== '',
    })),
    search: () => load(list.refresh),
    retry: () => load(list.retry),
    loadMore: () => load(list.loadMore),
    // The tab must change before the refresh, because the list takes its query from `tab`.
    setTab(chosen: RelationshipTab): void {
      tab.value = chosen
      load(list.refresh)
    },
    // On another's page every tap is ignored, whatever the item says.
    act(item: RelationshipItem): void {
      if (ownerId) return
      if (item.action === 'follow-back') void followBack(item)
      if (item.action === 'message') void openConversation(item)
    },
  }
}
