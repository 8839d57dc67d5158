import { isDevelopmentBuild } from '@/lib/build-settings'
import { onLoad, relaunchPage } from '@/platform/page-host'

/** True where the page may be seen. Every other build goes on to the me tab. */
export function useDevelopmentPage(): boolean {
  const isOpen = isDevelopmentBuild()
  onLoad(() => {
    if (!isOpen) void relaunchPage('/pages/me/mine-home')
  })
  return isOpen
}
