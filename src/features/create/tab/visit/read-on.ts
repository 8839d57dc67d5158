import { onScopeDispose, watch } from 'vue'
import type { CreateChatConversation } from '../../chat/conversation/conversation-types'

/** Then once a minute. */
const PAUSES_MS = [1000, 3000, 10_000, 30_000]

/** Whenever the talk couldn't be read, asks to read it again: soon at first, then after ever longer pauses. */
export function useReadingOn({ restoreState }: Pick<CreateChatConversation, 'restoreState'>, read: () => void): void {
  let failures = 0
  let timer: ReturnType<typeof setTimeout> | undefined
  const stop = (): void => clearTimeout(timer)

  watch(restoreState, (state) => {
    stop()
    if (state === 'ready') failures = 0
    if (state === 'failed') timer = setTimeout(read, PAUSES_MS[failures++] ?? 60_000)
  })
  onScopeDispose(stop)
}
