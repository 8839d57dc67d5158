/*
 * Builds a page stack for each case, leaves the flow and checks the route on top: the nearest page
 * below that is outside the flow, or the messages tab when there is none.
 */
import { expect, it } from 'vitest'
import { openPage, pageStack, relaunchPage, startPageHost } from '@/platform/page-host'
import { leaveAddFriendFlow } from './leave-add-friend-flow'

const ADD = '/pages/social/add-friend'
const REQUESTS = '/pages/social/add-friend-requests'

it.each([
  [['/pages/me/settings', ADD], 'pages/me/settings'],
  [['/pages/me/settings', ADD, REQUESTS, ADD], 'pages/me/settings'],
  [['/pages/me/settings', '/pages/social/my-qr-code', ADD], 'pages/social/my-qr-code'],
  [[ADD, REQUESTS], 'pages/social/messages'],
  [[ADD], 'pages/social/messages'],
])('leads back from %j past all pages that look for friends', async ([first = '', ...more], target) => {
  // The pages are empty, as only their routes matter.
  startPageHost({ pages: () => async () => ({ default: {} }), hooks: {} })
  await relaunchPage(first)
  // One after another, since the order makes the stack.
  for (const path of more) await openPage(path)
  await leaveAddFriendFlow()
  expect(pageStack().at(-1)?.route).toBe(target)
})
