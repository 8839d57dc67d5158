import { effectScope, type EffectScope } from 'vue'
import { afterEach, expect, it } from 'vitest'
import { getConsumerSession } from '@/api/consumer-auth'
import { getAccountState } from '@/features/account/account-state'
import { openAccountApp, signInAs, type AccountApp } from '../../../../tests/support/account-app'
import { useWorkPicker } from './use-work-picker'

let app: AccountApp
let scope: EffectScope
afterEach(() => {
  scope.stop()
  app.close()
})

it('stays open while the session is renewed, and closes when its owner signs out', () => {
  app = openAccountApp()
  scope = effectScope()
  signInAs('chenmo')
  getAccountState().login('chenmo')
  const picker = scope.run(() => useWorkPicker(() => []))
  picker?.apply()
  getConsumerSession().captureSession().commit({ accessToken: 'renewed' })
  expect(picker?.isOpen.value).toBe(true)
  getAccountState().logout()
  expect(picker?.isOpen.value).toBe(false)
})
