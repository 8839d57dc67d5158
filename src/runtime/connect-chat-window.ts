import { WINDOW_NAME_KEY } from '@/features/create/chat/records/window-name'
import { holdWindowName } from '@/platform/open-windows'
import { steadyWindowStorage } from '@/platform/steady-storage'

/**
 * Other windows take over what waits for the interviewer in a closed one. A browser window that is loaded anew is open again,
 * whichever page it begins with, and the chat may come much later.
 */
export function connectChatWindow(): void {
  const name = steadyWindowStorage.get(WINDOW_NAME_KEY)
  if (typeof name === 'string') holdWindowName(name)
}
