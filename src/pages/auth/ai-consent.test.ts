/*
 * Opens the consent page against a server that answers without data, and looks at the toast that
 * follows. The message should reach somebody waiting on that page, but not somebody who has opened
 * another page over it.
 */
import { flushPromises } from '@vue/test-utils'
import { afterEach, expect, it } from 'vitest'
import { h } from 'vue'
import { hideToast } from '@/platform/messages'
import { messages } from '@/platform/messages/message-state'
import { openAccountApp, signInAs } from '../../../tests/support/account-app'
import { closePageSetups, openPageSetup } from '../../../tests/support/page-setup'
import AiConsentPage from './ai-consent.vue'

let close = (): void => undefined
afterEach(() => {
  closePageSetups()
  close()
})

it.each([
  ['whoever waits', false, '暂时无法确认授权，请重试'],
  ['nobody who reads a document meanwhile', true, undefined],
])('tells %s that the consent could not be looked up', async (_, isReading, text) => {
  // The message state is shared by the cases, so a toast from the one before would spoil the
  // `undefined` expected in the second.
  hideToast()
  const app = openAccountApp({ '/api/v1/auth/ai-consent': () => ({ data: null }) })
  close = () => app.close()
  Object.assign(window.tavloShell?.modules ?? {}, { system: { read: () => ({ family: 'app', osName: 'iOS' }) } })
  signInAs('ana')
  openPageSetup(
    () => true,
    {},
    () => h(AiConsentPage),
  )
  // A second page setup with its own id plays the document that is read while the answer is still
  // on its way.
  if (isReading) Object.assign(openPageSetup(() => true).record, { id: 8 })
  await flushPromises()
  expect(messages.state.toast?.text).toBe(text)
})
