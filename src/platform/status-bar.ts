import { shellModule } from './shell'

export interface NavigationBarColors {
  /** The colour of clock, signal and battery. */
  foreground: '#000000' | '#ffffff'
  background: string
}

let heldColors: NavigationBarColors | undefined
let isHeld = false

/** Colours the edge above the page: a phone's status bar, or what a browser draws around a page. */
export function setNavigationBarColors(colors: NavigationBarColors): void {
  if (isHeld) {
    heldColors = colors
    return
  }
  const statusBar = shellModule('statusBar')
  if (statusBar) statusBar.setColors(colors)
  else document.querySelector('meta[name="theme-color"]')?.setAttribute('content', colors.background)
}

/** While another page comes in, the bar keeps the look that can be read on the old one. Gives the call that ends it. */
export function holdNavigationBarColors(): () => void {
  isHeld = true
  return () => {
    isHeld = false
    if (heldColors) setNavigationBarColors(heldColors)
    heldColors = undefined
  }
}

/** The present look of the phone's status bar, or the one that it is about to take; nothing without a phone's shell. */
export function readStatusBarLook(): { style: string; background: string } | undefined {
  if (heldColors && shellModule('statusBar')) {
    return { style: heldColors.foreground === '#ffffff' ? 'light' : 'dark', background: heldColors.background }
  }
  return shellModule('statusBar')?.read()
}
