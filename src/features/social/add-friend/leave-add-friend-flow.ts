import { goBack, pageStack, switchTab } from '@/platform/page-host'

const FLOW: readonly string[] = [
  'pages/social/add-friend',
  'pages/social/add-friend-requests',
  'pages/social/add-friend-friends',
]

/** Back to where the user was before they began to look for friends, however many of these pages lie between. */
export async function leaveAddFriendFlow(): Promise<void> {
  const [, ...below] = [...pageStack()].reverse()
  const skipped = below.findIndex(({ route }) => !FLOW.includes(route))
  const outcome = skipped < 0 ? null : await goBack(skipped + 1)
  if (!outcome || (!outcome.ok && outcome.reason === 'failed')) await switchTab('/pages/social/messages')
}
