import { shellModule } from './shell'

/** The call that closes the phone's splash screen. Nothing where there is no splash. */
export function closeNativeSplash(): (() => void) | undefined {
  const splash = shellModule('splash')
  return splash && (() => splash.close())
}

/** What `index.html` shows until there are pages. */
export function removeStartPicture(): void {
  document.getElementById('start')?.remove()
}

/** `index.html` says that the browser is too old, or that something got lost on the way: the app mustn't begin. */
export const showsStartNotice = (): boolean => document.querySelector('#start [role]:not([hidden])') !== null
