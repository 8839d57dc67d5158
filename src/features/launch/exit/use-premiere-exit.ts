import { readonly, shallowRef } from 'vue'
import { goBack, pageStack, relaunchPage, switchTab } from '@/platform/page-host'
import { showToast } from '@/platform/messages'
import { chatThreadBackDelta } from './chat-thread-back-delta'

const PREMIERE_HOME_ROUTE = '/pages/launch/conference'

export type PremiereExitControl = ReturnType<typeof usePremiereExit>

/**
 * Asks before a viewer leaves a premiere, and takes them back to where they came from: the chat that it was opened in, or
 * the premiere tab. `isSameViewer` false: the chat below belongs to somebody else.
 */
export function usePremiereExit(premiereId: () => string, isSameViewer: () => boolean = () => true) {
  const visible = shallowRef(false)
  const returnToChat = shallowRef(false)
  let isConfirming = false
  let mayReturnToChat = true

  const chatDelta = (): number =>
    mayReturnToChat && isSameViewer() ? chatThreadBackDelta(pageStack(), premiereId()) : 0

  function reset(): void {
    visible.value = false
    returnToChat.value = false
    isConfirming = false
  }

  function request(): void {
    if (visible.value || isConfirming) return
    returnToChat.value = chatDelta() > 0
    visible.value = true
  }

  function cancel(): void {
    if (!isConfirming) reset()
  }

  async function confirm(): Promise<void> {
    if (!visible.value || isConfirming) return
    isConfirming = true
    const delta = returnToChat.value ? chatDelta() : 0
    if (delta > 0 && (await goBack(delta)).ok) return
    if ((await switchTab(PREMIERE_HOME_ROUTE)).ok || (await relaunchPage(PREMIERE_HOME_ROUTE)).ok) return
    isConfirming = false
    returnToChat.value = chatDelta() > 0
    showToast({ text: '暂时无法退出首映礼，请重试' })
  }

  return {
    visible: readonly(visible),
    returnToChat: readonly(returnToChat),
    request,
    cancel,
    confirm,
    reset,
    /** The way back opens the question, and closes it. It never leaves by itself. */
    handleBack(): true {
      if (visible.value) cancel()
      else request()
      return true
    },
    forgetChatOrigin(): void {
      mayReturnToChat = false
      reset()
    },
  }
}
