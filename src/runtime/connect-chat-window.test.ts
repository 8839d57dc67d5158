/*
 * Checks that connectChatWindow requests a lock under the name the window has already stored.
 */
import { afterEach, expect, it } from 'vitest'
import { createChatWindowScope } from '@/features/create/chat/records/chat-window-scope'
import { steadyWindowStorage } from '@/platform/steady-storage'
import { connectChatWindow } from './connect-chat-window'

afterEach(() => {
  // The test defines locks on navigator itself as configurable, which is what lets it be deleted
  // here.
  Reflect.deleteProperty(navigator, 'locks')
  sessionStorage.clear()
})

it('lets others know that a browser window is open as soon as it is loaded anew, also without the chat', () => {
  // Without locks it holds nothing, like the name of an earlier load.
  const { windowId } = createChatWindowScope(steadyWindowStorage)
  // The request only notes the name and never runs a callback, so nothing stays held.
  const held: string[] = []
  const request = async (name: string): Promise<void> => void held.push(name)
  Object.defineProperty(navigator, 'locks', { configurable: true, value: { request } })
  connectChatWindow()
  expect(held).toEqual([`lumo.window:${windowId}`])
})
