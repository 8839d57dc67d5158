/*
 * Saves and reads the size through the real storage, and replaces `set` only to make one write
 * fail.
 */
import { expect, it, vi } from 'vitest'
import { storage } from '@/platform/storage'
import { readChatFontScale, saveChatFontScale } from './chat-font-scale'

it('keeps the chosen size of the words, and says so when it can not', () => {
  expect(saveChatFontScale('large')).toMatchObject({ ok: true, data: { fontSizePx: 26 } })
  expect(saveChatFontScale('huge')).toEqual({ ok: false, message: '请选择有效字号' })
  const write = vi.spyOn(storage, 'set').mockImplementation(() => {
    throw new Error('full')
  })
  expect(saveChatFontScale('small')).toEqual({ ok: false, message: '字号保存失败，请稍后重试' })
  write.mockRestore()
  // Neither the refused `huge` nor the failed write of `small` has replaced the stored `large`.
  expect(readChatFontScale().scale).toBe('large')
  // Written past `saveChatFontScale`, which would refuse the name.
  storage.set('lumo.create.chat-font-scale.v2', 'huge')
  expect(readChatFontScale().scale).toBe('standard')
})
