/*
 * Puts a fake phone shell on window and checks what comes back from chooseImages() and from the
 * document picker. holdPhone() fixes the permission status and returns the mock chooser, which a
 * test lets fail or expects to stay unused. chooseFrom() turns the two callbacks of a request into
 * one promise.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { messages } from '@/platform/messages/message-state'
import { setPermissionForeground } from '@/platform/permissions'
import type { ShellModules } from '@/platform/shell'
import { chooseImages, pickImagesWithDocumentPicker } from './choose-images'

/**
 * The status holds for whatever permission is asked about, camera and photos alike.
 */
function holdPhone(status: 'authorized' | 'denied' | 'restricted', osName = 'ios') {
  const choose = vi.fn()
  const modules: Partial<ShellModules> = {
    system: { read: () => ({ family: 'app', osName }) },
    permissions: { status: () => status, openSettings: async () => undefined },
    pictures: { choose },
  }
  window.tavloShell = { ready: Promise.resolve(), modules }
  return choose
}

const chooseFrom = (source: 'album' | 'camera') =>
  new Promise((resolve) => {
    // Both callbacks resolve, so a failure arrives as a value that a test can compare.
    const request = { purpose: 'story-photo', count: 1, success: resolve, fail: resolve } as const
    void chooseImages('legacy-image', request, [source])
  })

beforeEach(() => {
  messages.setDrawn(true)
  setPermissionForeground(true)
})
afterEach(() => {
  messages.setDrawn(false)
  delete window.tavloShell
})

// An error is reworded only if it reads like a refusal and the phone confirms the block. The third
// row mentions a cancel and the fourth is authorized, so both come back unchanged.
it.each([
  ['denied', 'fail auth deny', '请在Tavlo的照片权限中允许访问需要使用的照片，再返回选择。'],
  ['restricted', 'fail Permission missing', '照片访问受设备限制。'],
  ['denied', 'fail cancel, permission denied', undefined],
  ['authorized', 'fail permission denied', undefined],
] as const)('explains an album that is %s when it answers "%s"', async (status, errMsg, userMessage) => {
  holdPhone(status).mockRejectedValue({ errMsg })
  const failure = await chooseFrom('album')
  expect(failure).toEqual(userMessage ? { errMsg: 'chooseImage:fail photo access', userMessage } : { errMsg })
})

it.each([
  ['chooseImage:fail No Permission', '未获得相机权限，请在系统设置中允许后重试。'],
  ['chooseImage:fail cancel', undefined],
  ['chooseImage:fail camera is broken', undefined],
])('says on Android what to do about a camera that answers "%s"', async (errMsg, userMessage) => {
  // The status says denied, yet the chooser is reached on Android, and its own error decides the
  // message.
  holdPhone('denied', 'android').mockRejectedValue({ errMsg })
  // toEqual() ignores undefined keys, so the last two rows also match an answer without
  // userMessage.
  expect(await chooseFrom('camera')).toEqual({ errMsg, userMessage })
})

it('leads to the settings instead of opening a camera that is not allowed', async () => {
  const choose = holdPhone('denied')
  const answer = chooseFrom('camera')
  await vi.waitFor(() => expect(messages.state.modals[0]?.title).toBe('相机权限未开启'))
  // chooseImages() waits for this answer before it reports the cancel.
  messages.state.modals[0]?.answer('cancelled')
  expect(await answer).toEqual({ errMsg: 'chooseImage:fail cancel' })
  expect(choose).not.toHaveBeenCalled()
})

// A missing size is allowed. A "files" that is no list and a text that is no JSON both end as
// invalid_result, and a cancel carries no message.
it.each([
  [
    '{"files":[{"tempFilePath":"a.jpg","size":5},{"tempFilePath":"b.jpg"}]}',
    [{ path: 'a.jpg', size: 5 }, { path: 'b.jpg' }],
  ],
  ['{"error":"type"}', { errMsg: 'chooseImage:fail type', userMessage: '请选择图片文件。' }],
  ['{"error":"count"}', { errMsg: 'chooseImage:fail count', userMessage: '最多选择 3 张图片。' }],
  ['{"error":"cancel"}', { errMsg: 'chooseImage:fail cancel' }],
  ['{"files":"a.jpg"}', { errMsg: 'chooseImage:fail invalid_result' }],
  ['<html>', { errMsg: 'chooseImage:fail invalid_result' }],
])('reads what the document picker answers: %s', async (json, answer) => {
  const documents = { cancel: () => {}, discard: () => {} }
  const openDocuments: ShellModules['pictures']['openDocuments'] = (_choice, onResult) => {
    // Answers before the handle is returned; the handle must still reach the caller.
    onResult(json)
    return documents
  }
  window.tavloShell = { ready: Promise.resolve(), modules: { pictures: { openDocuments } } }
  const answers: unknown[] = []
  const take = (result: unknown) => void answers.push(result)
  expect(pickImagesWithDocumentPicker(3, 'story-photo', take, take)).toBe(documents)
  // One entry also shows that success and fail weren't both called.
  expect(answers).toEqual([answer])
})
