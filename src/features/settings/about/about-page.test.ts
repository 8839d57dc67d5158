/*
 * Tests the about page's update check on a phone that is opened before the test and closed after
 * it. A silent update run first competes with the page's manual check, and once the silent run is
 * done the page asks again.
 */
import { afterEach, beforeEach, expect, it } from 'vitest'
import { runAppUpdate } from '@/features/app-update/update'
import { messages } from '@/platform/messages/message-state'
import { openOwnPhone, type OwnPhone } from '../../../../tests/support/own-phone'
import { useAboutPage } from './use-about-page'

let phone: OwnPhone
beforeEach(async () => (phone = await openOwnPhone()))
afterEach(() => phone.close())

function poseUpdates(): void {
  const codes = { resourceVersionCode: async () => 139, nativeVersionCode: async () => 100 }
  Object.assign(window.tavloShell?.modules ?? {}, { updates: codes })
}

it('says when there is no newer version, and nothing while the app is just looking by itself', async () => {
  poseUpdates()
  const { result: page } = phone.open(useAboutPage)
  messages.hideToast()
  const ownCheck = runAppUpdate('silent')
  await page.checkUpdate()
  expect([page.checkUpdateStatus.value, messages.state.toast]).toEqual(['idle', undefined])
  await ownCheck
  // Not awaited yet: checkUpdate sets the status before its first await, so it can be read at
  // once.
  const checking = page.checkUpdate()
  expect(page.checkUpdateStatus.value).toBe('checking')
  await checking
  expect(page.checkUpdateStatus.value).toBe('latest')
})
