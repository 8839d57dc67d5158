import { readFrameSize } from './frame'
import { shellModule, type SystemInformation } from './shell'

export type { SystemInformation }
export type AppPlatform = 'harmonyos' | 'android' | 'ios' | 'none'

/** What the phone tells about itself; nothing when it doesn't. */
export function readSystemInfo(): SystemInformation | undefined {
  if (!__PHONE__) return { family: 'web', platform: 'web' }
  try {
    return shellModule('system')?.read()
  } catch {
    return undefined
  }
}

export interface WindowInformation extends Pick<SystemInformation, 'statusBarHeight' | 'safeAreaInsets'> {
  windowWidth: number
  windowHeight: number
}

/** The app's own window: in a wide browser window that is the phone-wide frame. */
export function readWindowInfo(): WindowInformation {
  const { width, height } = readFrameSize()
  const { statusBarHeight, safeAreaInsets } = readSystemInfo() ?? {}
  return { windowWidth: width, windowHeight: height, statusBarHeight, safeAreaInsets }
}

export function onWindowResize(listener: (size: { width: number; height: number }) => void): () => void {
  const report = (): void => listener(readFrameSize())
  window.addEventListener('resize', report)
  return () => window.removeEventListener('resize', report)
}

export function isHarmonyOsApp(system: SystemInformation | undefined): boolean {
  const family = normalized(system?.family)
  if (family === 'app-harmony') return true
  return family === 'app' && [system?.osName, system?.platform].some((name) => /^harmony(os)?$/.test(normalized(name)))
}

export function detectAppPlatform(system: SystemInformation | undefined): AppPlatform {
  if (isHarmonyOsApp(system)) return 'harmonyos'
  if (normalized(system?.family) !== 'app') return 'none'
  const names = [normalized(system?.platform), normalized(system?.osName)]
  if (names.includes('android')) return 'android'
  return names.includes('ios') ? 'ios' : 'none'
}

function normalized(name: string | undefined): string {
  return name?.trim().toLowerCase() ?? ''
}

/** The name by which the server knows the phone's system; nothing in a browser. */
export function nativePlatformName(): 'harmony' | 'android' | 'ios' | undefined {
  const platform = detectAppPlatform(readSystemInfo())
  if (platform === 'none') return undefined
  return platform === 'harmonyos' ? 'harmony' : platform
}

export function readUserAgent(): string {
  return navigator.userAgent
}

/** Where the phone can't be asked, nothing is reduced. */
export function prefersReducedMotion(): boolean {
  try {
    return window.matchMedia('(prefers-reduced-motion: reduce)').matches
  } catch {
    return false
  }
}

/**
 * Touch devices scale a page's text by themselves. A posed phone in a desktop browser can't, so the device decides and
 * not the build.
 */
export function isTouchDevice(): boolean {
  const hints = 'userAgentData' in navigator ? (navigator.userAgentData as { mobile?: boolean }) : undefined
  return (
    hints?.mobile === true ||
    /Android|iPhone|iPad|iPod/i.test(readUserAgent()) ||
    window.matchMedia('(pointer: coarse)').matches
  )
}
