/*
 * Opens the work picker against an account app and watches whether it is open. The picker gets an
 * empty list of eligible dramas, because no test here chooses one. It runs in an effect scope made
 * anew for each test, and that scope is stopped before the app closes.
 */
import { effectScope, type EffectScope } from 'vue'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { getConsumerSession } from '@/api/consumer-auth'
import { getAccountState } from '@/features/account/account-state'
import { pageNavigator } from '@/platform/page-host/host'
import { openAccountApp, signInAs, signOut, type AccountApp } from '../../../../tests/support/account-app'
import { openWorkPicker } from '../open-work-picker'
import { useWorkPicker } from './use-work-picker'

let app: AccountApp
let scope: EffectScope
let picker: ReturnType<typeof useWorkPicker>
beforeEach(() => {
  app = openAccountApp()
  signInAs('chenmo')
  getAccountState().login('chenmo')
  scope = effectScope()
  picker = scope.run(() => useWorkPicker(() => []))!
})
afterEach(() => {
  scope.stop()
  app.close()
})

it('stays open while the session is renewed, and closes when its owner signs out', () => {
  picker.apply()
  // A renewed token still belongs to the same person, so this commit must leave the picker open.
  getConsumerSession().captureSession().commit({ accessToken: 'renewed' })
  expect(picker.isOpen.value).toBe(true)
  signOut()
  expect(picker.isOpen.value).toBe(false)
})

it('opens with the tab for whoever asked for a premiere elsewhere, once', async () => {
  const switching = vi.spyOn(pageNavigator, 'run').mockResolvedValue({ ok: true })
  await openWorkPicker()
  // Only the tab switch is replaced. What openWorkPicker left behind outlives the spy and is what
  // resume finds.
  switching.mockRestore()
  picker.resume()
  expect(picker.isOpen.value).toBe(true)
  picker.close()
  // The first resume used up the request, so showing the tab again must not reopen the picker.
  picker.resume()
  expect(picker.isOpen.value).toBe(false)
})

it('has nothing to open when the tab could not be shown', async () => {
  await openWorkPicker()
  picker.resume()
  expect(picker.isOpen.value).toBe(false)
})
