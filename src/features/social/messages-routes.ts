/*
 * Turns a short target such as `chat-thread?conversationId=7` into a page address and opens it.
 * The name has to be in the table and the query may hold only a small set of characters; otherwise
 * nothing opens and the caller gets false.
 */
import { openPage } from '@/platform/page-host'

/** The pages that the messages lead to, by their short names. */
export const messagesRouteTable: ReadonlyMap<string, string> = new Map(
  Object.entries({
    messages: 'pages/social/messages',
    'add-friend': 'pages/social/add-friend',
    'add-friend-requests': 'pages/social/add-friend-requests',
    'sent-friend-requests': 'pages/social/add-friend-sent-requests',
    'add-friend-friends': 'pages/social/add-friend-friends',
    'chat-thread': 'pages/social/chat-thread',
    'watch-together': 'pages/social/watch-together',
    'watch-room': 'pages/social/watch-room',
    'message-earning-list': 'pages/social/message-earning-list',
    'message-audit-list': 'pages/social/message-audit-list',
    'message-reactions': 'pages/social/message-reactions',
    'message-service-list': 'pages/social/message-service-list',
    'message-system-detail': 'pages/social/message-system-detail',
    'message-following-detail': 'pages/social/message-following-detail',
    'stranger-messages': 'pages/social/stranger-messages',
    'drama-detail': 'pages/consume/drama-detail',
    'novel-detail': 'pages/consume/novel-detail',
    player: 'pages/consume/player',
    'user-profile': 'pages/consume/user-profile',
    'promo-share-center': 'pages/trailer/promo-share-center',
    promo: 'pages/trailer/promo-share-center',
    'role-invite': 'pages/cast/role-invite',
    'cast-role-select': 'pages/cast/cast-role-select',
    'cast-review': 'pages/cast/cast-review',
    'cast-pending-detail': 'pages/me/cast-pending-detail',
    'cast-reupload-detail': 'pages/me/cast-reupload-detail',
    'conference-pre-ad': 'pages/launch/conference-pre-ad',
  }),
)

/**
 * Letters, digits, underscores and a few signs pass, and so does an empty query. Slashes have to
 * come encoded, as `%2F`.
 */
const SAFE_QUERY = /^[\w%=&.:-]*$/

/** The address of "name" or "name?query"; null for anything else. */
function addressOf(target: string): string | null {
  // Whatever follows a second question mark is dropped: `a?b?c` gives the name `a` and the query
  // `b`.
  const [name = '', query = ''] = target.split('?')
  const path = messagesRouteTable.get(name)
  // The query is checked before the friends case, so a bad one refuses that target as well,
  // although its query isn't used.
  if (!path || !SAFE_QUERY.test(query)) return null
  // One's friends are a tab of that page.
  if (name === 'add-friend-friends') return '/pages/social/add-friend?tab=friends'
  // The table's paths have no leading slash, so it is added here: `settings` isn't listed and
  // gives null, `player` gives `/pages/consume/player`.
  return query ? `/${path}?${query}` : `/${path}`
}

/** False when the target isn't one of the messages' own. */
export function openMessagesRoute(target: string): boolean {
  const address = addressOf(target)
  if (address) void openPage(address)
  // True says that the target has an address, not that the page has opened, since nobody waits for
  // `openPage`.
  return address !== null
}
