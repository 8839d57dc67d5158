import { watch } from 'vue'
import { welcomePresentation } from '@/features/account/welcome-reward/welcome-presentation'

/** Until then the reward has left, and it is clear whether another page follows. */
const REOPEN_MS = 300

interface Composer {
  isOpen(): boolean
  isPageShown(): boolean
  open(): void
  close(): void
}

/**
 * Who registered to send a danmaku is welcomed first, which takes the keyboard, and then finds the composer open again. Gives
 * the call that ends it.
 */
export function reopenAfterWelcome({ isOpen, isPageShown, open, close }: Composer): () => void {
  let isWaiting = false
  let timer: ReturnType<typeof setTimeout> | undefined

  function reopen(): void {
    isWaiting = false
    if (isPageShown()) open()
  }

  const stopWatching = watch(
    [() => welcomePresentation.value !== undefined, isOpen],
    ([isWelcomed, isComposed]) => {
      clearTimeout(timer)
      if (isWelcomed && isComposed && isPageShown()) {
        isWaiting = true
        close()
      } else if (!isWelcomed && isWaiting) timer = setTimeout(reopen, REOPEN_MS)
    },
    { flush: 'sync' },
  )
  return () => {
    stopWatching()
    clearTimeout(timer)
  }
}
