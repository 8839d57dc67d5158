/*
 * Checks which short targets lead to a page and at what address, and in which build modes samples
 * are shown.
 */
import { afterEach, expect, it } from 'vitest'
import { BUILD_SETTINGS } from '@/lib/build-settings'
import { openAccountApp } from '../../../tests/support/account-app'
import { openMessagesRoute } from './messages-routes'
import { isVisualSeedEnabled } from './visual-seed'

// A null address means that the target is refused and nothing opens. In `a%2Fb?c` the part after
// the second question mark is lost, while a quote or a space in the query refuses the whole
// target.
it.each([
  ['add-friend-friends?tab=other', '/pages/social/add-friend?tab=friends'],
  ['sent-friend-requests', '/pages/social/add-friend-sent-requests'],
  ['chat-thread?conversationId=a%2Fb?c', '/pages/social/chat-thread?conversationId=a%2Fb'],
  ["chat-thread?conversationId='", null],
  ['chat-thread?conversationId=a b', null],
  ['settings', null],
])('opens only its own pages: %s', (target, address) => {
  const app = openAccountApp()
  const hasOpened = openMessagesRoute(target)
  app.close()
  expect([hasOpened, app.opened]).toEqual([address !== null, address ? [`navigate ${address}`] : []])
})

const { LUMO_BUILD_MODE } = BUILD_SETTINGS
// The settings are one shared object, so the mode is put back after each test.
afterEach(() => void Object.assign(BUILD_SETTINGS, { LUMO_BUILD_MODE }))
it.each([
  ['development', ' 1 ', true],
  ['QA', '1', true],
  ['development', 'yes', false],
  ['Production', '1', false],
  ['release', '1', false],
])('shows samples only to those who build and test it: %s %j', (mode, visualSeed, isShown) => {
  Object.assign(BUILD_SETTINGS, { LUMO_BUILD_MODE: mode })
  expect(isVisualSeedEnabled({ visualSeed })).toBe(isShown)
})
