/*
 * Runs the permission notice and the photo-save prompt through a mounted page stack and checks the
 * answers that callers get back. Each test starts a question without awaiting it, acts as the user
 * or the platform would, and only then awaits the promise. The page host serves the same component
 * for every route, so a page opened on top can present notices as well.
 */
import { mount, type VueWrapper } from '@vue/test-utils'
import { defineComponent, h } from 'vue'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { MessageLayer } from '@/platform/messages'
import { messages } from '@/platform/messages/message-state'
import { goBack, openPage, PageStack, relaunchPage, startPageHost } from '@/platform/page-host'
import { consumePermissionBackPress, isPermissionNoticeOpen } from '@/platform/permission-notice'
import { setPermissionForeground } from '@/platform/permissions'
import PermissionNoticeDialog from './PermissionNoticeDialog.vue'
import { confirmPermissionNotice, ensurePhotoSavePermission } from './permission-prompts'
import { usePermissionNotice } from './use-permission-notice'

const Page = defineComponent(() => {
  const { permissionNotice, answerPermissionNotice } = usePermissionNotice()
  return () =>
    permissionNotice.value
      ? h(PermissionNoticeDialog, { notice: permissionNotice.value, onAnswer: answerPermissionNotice })
      : h('p')
})

let stack: VueWrapper

beforeEach(async () => {
  startPageHost({ pages: () => () => Promise.resolve({ default: Page }), hooks: {} })
  stack = mount(PageStack, { attachTo: document.body })
  await relaunchPage('/pages/social/scan-code')
})
afterEach(() => {
  stack.unmount()
  setPermissionForeground(true)
  delete window.tavloShell
})

/**
 * A zero-delay timer fires after the pending microtasks, so Vue's queued rendering is done once
 * this resolves.
 */
const nextDrawing = () => new Promise((resolve) => setTimeout(resolve))

it('asks in the page itself, one notice at a time', async () => {
  const first = confirmPermissionNotice('camera-scan')
  const second = confirmPermissionNotice('image-save')
  // The page already holds the first notice and fails the second at once, which resolves to false.
  // Awaiting `first` here would hang, because nobody has answered it yet.
  expect(await second).toBe(false)
  await nextDrawing()
  expect(stack.text()).toContain('相机权限使用说明')
  expect(isPermissionNoticeOpen()).toBe(true)
  await stack.findAll('button').at(-1)?.trigger('click')
  expect(await first).toBe(true)
  expect(isPermissionNoticeOpen()).toBe(false)
})

it("answers with no by the user's way back", async () => {
  const answer = confirmPermissionNotice('camera-scan')
  expect(consumePermissionBackPress()).toBe(true)
  expect(await answer).toBe(false)
  // The first press took the notice out of the page, so a second one finds nothing to consume.
  expect(consumePermissionBackPress()).toBe(false)
})

it('withdraws the notice when the page is left', async () => {
  const answer = confirmPermissionNotice('camera-scan')
  // Opening another page hides this one while the app is in the foreground, so the notice is
  // failed rather than kept.
  await openPage('/pages/social/my-qr-code')
  expect(await answer).toBe(false)
  await goBack()
  expect(stack.text()).not.toContain('相机')
})

it('keeps the notice while the app is in the background', async () => {
  const answer = confirmPermissionNotice('camera-scan')
  // The document counts as hidden for the first event only; after the restore, the second event
  // reports the return.
  const isHidden = vi.spyOn(document, 'hidden', 'get').mockReturnValue(true)
  document.dispatchEvent(new Event('visibilitychange'))
  isHidden.mockRestore()
  document.dispatchEvent(new Event('visibilitychange'))
  await nextDrawing()
  await stack.findAll('button').at(-1)?.trigger('click')
  expect(await answer).toBe(true)
})

it('leads to the settings instead when iOS has refused before', async () => {
  const opened: string[] = []
  window.tavloShell = {
    ready: Promise.resolve(),
    modules: {
      system: { read: () => ({ family: 'app', osName: 'iOS' }) },
      permissions: { status: () => 'denied', openSettings: async () => void opened.push('settings') },
    },
  }
  const layer = mount(MessageLayer)
  const answer = ensurePhotoSavePermission('image-save-poster')
  await nextDrawing()
  expect(messages.state.modals[0]?.title).toBe('照片权限未开启')
  // Only this one modal is answered. If the instructions for opening the settings by hand
  // followed, the promise below would stay pending.
  messages.state.modals[0]?.answer('confirmed')
  expect(await answer).toBe('permission-handled')
  expect(opened).toEqual(['settings'])
  layer.unmount()
})
