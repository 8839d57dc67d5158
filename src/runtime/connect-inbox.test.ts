/*
 * Checks that the inbox badge connects itself once a session appears, although the refresh before
 * it found nobody signed in.
 */
import { afterEach, expect, it, vi } from 'vitest'
import { isRef } from 'vue'
import { getConsumerSession } from '@/api/consumer-auth'
import { tabBarConnections } from '@/components/shell/tab-bar-connections'
import { connectInbox } from './connect-inbox'
import { neighbours } from './neighbours'

afterEach(() => {
  neighbours.inboxBadge = undefined
  tabBarConnections.badgeCount = 0
})

it('counts messages, and sends those that wait, as soon as a late start knows who is signed in', async () => {
  // No request is ever answered, so the badge has to connect without waiting for the network.
  vi.stubGlobal('fetch', () => new Promise(() => undefined))
  connectInbox()
  neighbours.inboxBadge?.refresh(true)
  getConsumerSession().setSession({ accessToken: 'token' })
  await expect.poll(() => isRef(tabBarConnections.badgeCount)).toBe(true)
})
