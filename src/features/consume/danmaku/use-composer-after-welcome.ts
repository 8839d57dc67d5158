import { computed, onScopeDispose, watch } from 'vue'
import { welcomePresentation } from '@/features/account/welcome-reward/welcome-presentation'
import { usePage } from '@/platform/page-host'

/** Until then the reward has left, and it is clear whether another page follows. */
const REOPEN_MS = 300

interface Composer {
  isOpen(): boolean
  isPageShown(): boolean
  open(): void
  close(): void
}

/** Who registered to send a danmaku is welcomed first, which takes the keyboard, and then finds the composer open again. */
export function useComposerAfterWelcome({ isOpen, isPageShown, open, close }: Composer): void {
  const page = usePage()
  const isWelcoming = computed(() => welcomePresentation.value?.page === page)
  let isWaiting = false
  let timer: ReturnType<typeof setTimeout> | undefined

  function reopen(): void {
    isWaiting = false
    if (isPageShown()) open()
  }

  watch(
    [isWelcoming, isOpen],
    ([isWelcomed, isComposed]) => {
      clearTimeout(timer)
      if (isWelcomed && isComposed) {
        isWaiting = true
        close()
      } else if (!isWelcomed && isWaiting) timer = setTimeout(reopen, REOPEN_MS)
    },
    { flush: 'sync' },
  )
  onScopeDispose(() => clearTimeout(timer))
}
