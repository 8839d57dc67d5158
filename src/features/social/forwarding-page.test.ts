/*
 * Mounts ForwardingPage inside a provided page record and follows it from waiting to failure and
 * back to waiting after a click. The navigator's run is mocked, so its answers are set here and
 * its calls can be compared.
 */
import { mount } from '@vue/test-utils'
import { defineComponent, h } from 'vue'
import { afterEach, expect, it, vi } from 'vitest'
import { pageNavigator } from '@/platform/page-host/host'
import { providePage } from '@/platform/page-host/use-page'
import ForwardingPage from './ForwardingPage.vue'

afterEach(() => vi.restoreAllMocks())

it('offers to open the newer page again when it failed', async () => {
  const run = vi.spyOn(pageNavigator, 'run')
  // The first call fails and later ones succeed, so the click leads back to the waiting text.
  run.mockResolvedValueOnce({ ok: false, reason: 'failed' }).mockResolvedValue({ ok: true })
  const texts = { title: '朋友', waitingText: '正在打开朋友列表…', failedText: '朋友列表暂时无法打开' }
  const record = { id: 1, route: 'pages/social/friends', fullPath: 'pages/social/friends', options: {} }
  const page = mount(
    defineComponent(() => {
      providePage(record)
      return () => h(ForwardingPage, { ...texts, to: '/pages/social/add-friend?tab=friends' })
    }),
  )
  expect(page.text()).toContain(texts.waitingText)
  await vi.waitFor(() => expect(page.text()).toContain(texts.failedText))
  await page.get('.state-panel button').trigger('click')
  await vi.waitFor(() => expect(page.text()).toContain(texts.waitingText))
  // Both attempts must be the same redirect, in place of the page with id 1.
  expect(run.mock.calls.map(([call]) => call)).toMatchObject(
    [1, 2].map(() => ({ kind: 'redirect', url: '/pages/social/add-friend?tab=friends', inPlaceOf: record })),
  )
})
