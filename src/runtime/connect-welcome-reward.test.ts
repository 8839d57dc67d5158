/*
 * Checks the way of a welcome reward from arm to the page that presents it, when that page was
 * ready before anything was connected. The first arm loads the presenter and puts it on
 * neighbours; pageShow then tells it where to appear.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { accountConnections } from '@/features/account/account-connections'
import { welcomePresentation } from '@/features/account/welcome-reward/welcome-presentation'
// The app loads it with the first reward. On a busy machine that takes longer than the test waits.
import '@/features/account/welcome-reward/welcome-reward'
import type { PageRecord } from '@/platform/page-host'
import { pageEvents } from '@/platform/page-host/host'
import { openAccountApp, type AccountApp } from '../../tests/support/account-app'
import { connectWelcomeReward } from './connect-welcome-reward'
import { neighbours } from './neighbours'

let app: AccountApp
beforeEach(() => void (app = openAccountApp()))
afterEach(() => {
  app.close()
  // As long as a presenter stands here, arm skips follow, so the next test would not be told of
  // its page.
  delete neighbours.welcomeReward
  welcomePresentation.value = undefined
})

it('reaches a new user who comes back to a page that stood before the sign-in', async () => {
  const home: PageRecord = { id: 1, route: 'pages/consume/home', fullPath: 'pages/consume/home', options: {} }
  pageEvents.emit('ready', home)
  connectWelcomeReward()
  const read = async () => ({ state: 'credited', amount: 100 })
  accountConnections.welcomeReward?.arm({ userId: 'ana', isCurrent: () => true, read })
  // arm returns at once and loads the presenter in the background, so pageShow has nobody to call
  // before this.
  await vi.waitFor(() => expect(neighbours.welcomeReward).toBeDefined())
  neighbours.welcomeReward?.pageShow(home)
  // Compares by identity: the reward must belong to the very page record that came back.
  await vi.waitFor(() => expect(welcomePresentation.value?.page).toBe(home))
})
