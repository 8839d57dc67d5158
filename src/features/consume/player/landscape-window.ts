import { readonly, shallowRef } from 'vue'
import { writeLog } from '@/platform/log'
import { showToast } from '@/platform/messages'
import { isWindowLandscape, lockScreenOrientation } from '@/platform/orientation'

const TURN_CHECK_MS = 1500

/** The window in which a landscape video is watched with the phone turned. Every request overtakes the ones before. */
export function createLandscapeWindow(turnScreen: typeof lockScreenOrientation = lockScreenOrientation) {
  const isOpen = shallowRef(false)
  let isExiting = false
  let lastRequest = 0
  let turnCheck: ReturnType<typeof setTimeout> | undefined

  function captureRequest(): () => boolean {
    const request = lastRequest
    return () => request === lastRequest
  }

  function startRequest(): () => boolean {
    lastRequest += 1
    clearTimeout(turnCheck)
    return captureRequest()
  }

  const hasTurned = (isLandscape: boolean): Promise<boolean> =>
    turnScreen(isLandscape).then(
      () => true,
      () => false,
    )

  async function restorePortrait(isLatest: () => boolean, warning: string): Promise<void> {
    if ((await hasTurned(false)) || !isLatest()) return
    writeLog({ level: 'warning', source: 'features/consume/use-video-presentation', message: warning })
  }

  function leave(): void {
    if (!isOpen.value) return
    isExiting = false
    isOpen.value = false
    void restorePortrait(startRequest(), 'LUMO video window portrait restoration failed')
  }

  function giveUp(): void {
    leave()
    showToast({ text: '暂时无法切换横屏' })
  }

  async function leaveWhenTurned(isLatest: () => boolean): Promise<void> {
    const isPortrait = await hasTurned(false)
    if (!isLatest()) return
    isExiting = false
    if (isPortrait) isOpen.value = false
    else showToast({ text: '暂时无法退出横屏' })
  }

  return {
    isOpen: readonly(isOpen),
    leave,

    async enter(): Promise<void> {
      if (isOpen.value) return
      const isLatest = startRequest()
      isOpen.value = true
      const isLocked = await hasTurned(true)
      if (!isLatest()) return
      if (!isLocked) return giveUp()
      // Some phones accept the lock and stay as they are.
      turnCheck = setTimeout(() => !isWindowLandscape() && giveUp(), TURN_CHECK_MS)
    },

    /** The viewer's way out: the window stays when the phone doesn't turn back. False when there was none. */
    exit(): boolean {
      if (!isOpen.value) return false
      if (isExiting) return true
      isExiting = true
      void leaveWhenTurned(startRequest())
      return true
    },

    /** A page that is shown again may find the phone as another page left it. */
    keepPortrait(): void {
      if (isOpen.value) return
      void restorePortrait(captureRequest(), 'LUMO video window portrait setup failed')
    },
  }
}
