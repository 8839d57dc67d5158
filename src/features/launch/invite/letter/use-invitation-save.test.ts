/*
 * Starts a save whose picture can't be read, lets something happen meanwhile, and only then makes
 * the reading fail. Somebody who still looks at the same letter gets the message, others get none,
 * and the page stops being busy in each case.
 */
import { flushPromises } from '@vue/test-utils'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { reactive } from 'vue'
import { messages } from '@/platform/messages/message-state'
import { closePageSetups, openPageSetup } from '../../../../../tests/support/page-setup'
import type { LetterContent } from './letter-texts'
import { useInvitationSave } from './use-invitation-save'

const letter = reactive<LetterContent>({ dramaTitle: '雨夜', slotText: '', tier: 'family', inviterName: '' })
/** Answers for the paper of the letter. */
let failToRead: () => void

beforeEach(() => {
  messages.hideToast()
  class UnreadablePicture {
    /**
     * Decoding hangs until a test calls failToRead, which leaves time to act while the drawing is
     * under way.
     */
    decode = () => new Promise((_resolve, reject) => void (failToRead = () => reject(new Error('no such file'))))
  }
  vi.stubGlobal('Image', UnreadablePicture)
})
afterEach(() => {
  closePageSetups()
  vi.unstubAllGlobals()
})

it.each([
  ['stays', () => undefined, '图片未能生成，请重试'],
  ['leaves', (hide: () => void) => hide(), undefined],
  ['hears of another evening', () => void (letter.slotText += '改期'), undefined],
])('says that no picture could be made only to whom it concerns: somebody who %s', async (_, act, text) => {
  const { result, hide } = openPageSetup(() => useInvitationSave(() => ({ page: 1, content: letter })))
  void result.saveInvitationImage()
  await flushPromises()
  expect(result.isSaving.value).toBe(true)
  act(hide)
  // Gives the watcher of the content its turn, so that a changed letter is abandoned before the
  // failure arrives.
  await flushPromises()
  failToRead()
  await flushPromises()
  expect([messages.state.toast?.text, result.isSaving.value]).toEqual([text, false])
})
