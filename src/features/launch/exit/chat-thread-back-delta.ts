import type { PageRecord } from '@/platform/page-host'

const CHAT_THREAD = 'pages/social/chat-thread'

/** The pages that may lie between a chat and the premiere that was opened from it. */
const PREMIERE_FLOW_ROUTES: ReadonlySet<string> = new Set([
  'pages/launch/premiere-drama-detail',
  'pages/launch/launch-watch-reserve-h5',
  'pages/launch/watch-reserve-success',
  'pages/launch/conference-lobby',
  'pages/launch/conference-check-in',
  'pages/launch/conference-theater',
  'pages/launch/conference-room',
  'pages/launch/conference-creator-ready',
  'pages/launch/conference-pre-ad',
  'pages/launch/conference-live',
  'pages/launch/conference-live-creator',
  'pages/launch/conference-credits',
  'pages/launch/conference-curtain-call',
])

/** How many pages lead back to the chat that the premiere was opened from; 0 when there is none. */
export function chatThreadBackDelta(stack: readonly PageRecord[], premiereId: string): number {
  const below = stack.slice(0, -1).reverse()
  for (const [index, { route, options }] of below.entries()) {
    const page = route.replace(/^\//, '')
    if (page === CHAT_THREAD) return index + 1
    const isOtherPremiere = Boolean(premiereId && options.premiereId) && options.premiereId !== premiereId
    if (!PREMIERE_FLOW_ROUTES.has(page) || isOtherPremiere) return 0
  }
  return 0
}
