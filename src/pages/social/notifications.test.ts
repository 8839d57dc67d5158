/*
 * Opens the message pages by address in a real page stack and waits for the text that whoever is
 * signed in should find there. The phone is opened before the page host and the stack, and each
 * test then relaunches at its own address.
 */
import { mount, type VueWrapper } from '@vue/test-utils'
import type { Component } from 'vue'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { PageStack, startPageHost } from '@/platform/page-host'
import { pageNavigator } from '@/platform/page-host/host'
import { openInboxPhone, type InboxPhone } from '../../../tests/support/inbox-phone'

const pages = import.meta.glob<{ default: Component }>('./*.vue')

let phone: InboxPhone
let stack: VueWrapper
beforeEach(async () => {
  phone = await openInboxPhone()
  // The last part of a route names the file: 'pages/social/message-reactions' loads
  // './message-reactions.vue', and only when it is opened.
  startPageHost({ pages: (route) => pages[`./${route.split('/').at(-1)}.vue`], hooks: {} })
  stack = mount(PageStack)
})
afterEach(() => {
  stack.unmount()
  phone.close()
})

it.each([
  ['message-audit-list?scope=system-inbox', '上周的播放收益已经到账'],
  ['message-earning-list', '上周的播放收益已经到账'],
  ['message-service-list', '客服回复了你'],
  ['message-following-updates', '收到点赞'],
  ['message-system-detail?notificationId=notice-7b3c01-2', '上周的播放收益已经到账'],
  ['message-following-detail?notificationId=gone', '通知不属于当前会话或已失效'],
  ['message-reactions', '赞了你的'],
  ['stranger-messages', '拾光旧书店'],
])('shows what there is to whoever is signed in: %s', async (address, text) => {
  await pageNavigator.open({ kind: 'relaunch', url: `/pages/social/${address}` })
  await vi.waitFor(() => expect(stack.text()).toContain(text))
})

it('leads back as the header does where the messages tab is closed', async () => {
  // This is the list the mock goes on filling, so it also holds calls made after this line.
  const calls = vi.mocked(pageNavigator.run).mock.calls
  await pageNavigator.open({ kind: 'relaunch', url: '/pages/social/message-system-detail?notificationId=gone' })
  // Set once the page has been opened. The click then tries `switchTab`, is told it was
  // intercepted, and falls back to `back`.
  phone.road.outcome = { ok: false, reason: 'intercepted' }
  const button = () => stack.findAll('button').find((one) => one.text() === '返回消息')
  await vi.waitFor(() => expect(button()).toBeDefined())
  await button()?.trigger('click')
  await vi.waitFor(() => expect(calls.map(([{ kind }]) => kind)).toEqual(['switchTab', 'back']))
})
