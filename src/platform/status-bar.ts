import { shellModule } from './shell'

export interface NavigationBarColors {
  /** The colour of clock, signal and battery. */
  foreground: '#000000' | '#ffffff'
  background: string
}

/** Colours the edge above the page: a phone's status bar, or what a browser draws around a page. */
export function setNavigationBarColors(colors: NavigationBarColors): void {
  const statusBar = shellModule('statusBar')
  if (statusBar) statusBar.setColors(colors)
  else document.querySelector('meta[name="theme-color"]')?.setAttribute('content', colors.background)
}

/** The present look of the phone's status bar; nothing without a phone's shell. */
export function readStatusBarLook(): { style: string; background: string } | undefined {
  return shellModule('statusBar')?.read()
}
