import { readSystemInfo } from './system-info'

/** The height in px of the phone's status bar; 0 when it is unknown. */
export function readStatusBarHeight(): number {
  return usable(readSystemInfo()?.statusBarHeight)
}

/** What the phone keeps for itself at the lower edge, in px; 0 when it is unknown. */
export function readSafeAreaBottom(): number {
  return usable(readSystemInfo()?.safeAreaInsets?.bottom)
}

/** For pages that are also seen in landscape, where a camera may sit at the right edge. */
export function readSafeInsets(): { top: number; right: number } {
  const { statusBarHeight, safeAreaInsets } = readSystemInfo() ?? {}
  return { top: Math.max(usable(statusBarHeight), usable(safeAreaInsets?.top)), right: usable(safeAreaInsets?.right) }
}

function usable(length: number | undefined): number {
  return length !== undefined && Number.isFinite(length) && length > 0 ? length : 0
}
