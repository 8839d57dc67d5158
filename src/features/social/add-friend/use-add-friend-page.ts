/*
 * Joins the add-friend controller to the life of its page and returns one object of state and
 * actions. The controller gets its data through operations: the signed-in user, profile search and
 * friend lists. A show first passes the session guard; the first one let through starts the
 * controller from the page's options, later ones start it again or refresh the QR code. The show,
 * hide, visit and message handlers share isShown, so that a hidden page starts no such work.
 */
import { shallowRef } from 'vue'
import { getConsumerApiClient } from '@/api/consumer-auth'
import { fetchConsumerIdentity } from '@/features/account/consumer-profile'
import { getConsumerLoginIdentity } from '@/features/account/login-identity'
import { usePageVisit } from '@/features/account/page-visit'
import { requireConsumerSession } from '@/features/account/session-guard'
import { searchProfiles } from '@/features/consume/content/profile-search'
import { isPublicUserId } from '@/features/consume/content/public-user-id'
import { currentRouteForRedirect } from '@/lib/routes/login-redirect'
import { onHide, onShow, onUnload, openPage, usePage } from '@/platform/page-host'
import { useDirectConversation } from '../inbox/use-direct-conversation'
import { ensureProfileQr } from '../qr/profile-qr-api'
import { createQrScanEntry } from '../qr/scan-entry'
import { ASKING } from '../relations/friend-asking'
import { listRelationships } from '../relations/relationship-page'
import { createAddFriendController, type AddFriendOperations } from './add-friend-controller'
import { leaveAddFriendFlow } from './leave-add-friend-flow'
import { useFriendInvitation } from './use-friend-invitation'

const operations: AddFriendOperations = {
  // Nobody signed in gives '', which is falsy, so the visit callback below can test the result
  // directly.
  actorId: () => getConsumerLoginIdentity()?.userId ?? '',
  profile: () => fetchConsumerIdentity(getConsumerApiClient(), getConsumerLoginIdentity() ?? undefined),
  issueQr: ensureProfileQr,
  search: (query, cursor) => searchProfiles({ query, cursor, limit: 20 }),
  ...ASKING,
  friendIds: readFriendIds,
  friends: (query, page) => listRelationships({ tab: 'friends', query, page }),
}

/**
 * Reads pages of 100 one after the other, so 250 friends take three reads. The set holds a user
 * once even if two pages name them, and a failed read rejects the whole call instead of giving
 * part of the friends.
 */
async function readFriendIds(): Promise<ReadonlySet<string>> {
  const found = new Set<string>()
  for (let page = 1; ; page += 1) {
    const { items, hasMore } = await listRelationships({ tab: 'friends', page, pageSize: 100 })
    for (const { userId } of items) found.add(userId)
    // An empty page ends the loop even if hasMore is true; otherwise such answers would keep it
    // running.
    if (!hasMore || items.length === 0) return found
  }
}

/** Call it in the page's setup. */
export function useAddFriendPage() {
  const page = usePage()
  const controller = createAddFriendController(operations)
  const scanner = createQrScanEntry()
  const isAllowed = shallowRef(false)
  const direct = useDirectConversation(() => controller.say('私信暂不可用，请重试'))
  let isShown = false
  let hasBeenShown = false

  // The callback uses invitation, which is assigned further down, so it must not run before setup
  // has got that far.
  const visit = usePageVisit(() => {
    controller.forget()
    invitation.leave()
    if (isShown && operations.actorId()) void controller.initialize()
  })
  const invitation = useFriendInvitation(visit, controller)

  onShow(() => {
    isShown = true
    isAllowed.value = requireConsumerSession(currentRouteForRedirect(page))
    if (!isAllowed.value) return controller.forget()
    if (!hasBeenShown) void begin()
    else if (!controller.isCurrent()) void controller.initialize()
    else if (controller.qrState.value !== 'loading') void controller.refreshQr()
    // Set past the guard, so a show that was turned away does not count and the next one allowed
    // still runs begin.
    hasBeenShown = true
  })
  onHide(() => {
    isShown = false
    invitation.leave()
  })
  onUnload(() => {
    isShown = false
    controller.dispose()
    scanner.dispose()
  })

  /** An invitation brings its sender's number. */
  async function begin(): Promise<void> {
    const { tab, targetPublicUserId } = page.options
    const number = targetPublicUserId?.trim()
    const actorId = operations.actorId()
    await controller.initialize(tab === 'friends' ? 'friends' : 'add')
    // Loading takes time. If the user has changed or has typed 'li' meanwhile, the number from the
    // options is dropped instead of replacing their query.
    const isUntouched = controller.actor.value === actorId && controller.query.value === ''
    if (!isPublicUserId(number) || !isUntouched) return
    controller.query.value = number
    await controller.search()
  }

  const isAdding = (): boolean => controller.mode.value === 'add'

  async function message({ userId }: { userId: string }): Promise<void> {
    // Each condition guards the next: a hidden page or a controller that is not current looks for
    // no conversation, and an empty result opens no page.
    const conversationId = isShown && controller.isCurrent() && (await direct.find(userId))
    if (conversationId) await openPage('/pages/social/chat-thread', { conversationId })
  }

  return {
    controller,
    isAllowed,
    message,
    isInviting: invitation.isInviting,
    invite: invitation.invite,
    back: leaveAddFriendFlow,
    scan: scanner.open,
    type: (text: string): void => void ((isAdding() ? controller.query : controller.friendsQuery).value = text),
    search: () => void (isAdding() ? controller.search() : controller.loadFriends()),
    loadMore: () => void (isAdding() ? controller.search(true) : controller.loadFriends(true)),
    openCode: () => openPage('/pages/social/my-qr-code'),
    openProfile: ({ userId }: { userId: string }) => openPage('/pages/consume/user-profile', { userId }),
    openRequests: (direction: 'incoming' | 'outgoing') =>
      openPage(`/pages/social/add-friend-${direction === 'incoming' ? 'requests' : 'sent-requests'}`),
  }
}
