import { shellModule, type WindowModule } from './shell'

export type { NativeWindow, WindowModule, WindowPage, WindowStyle } from './shell'

/** Phones without such windows have nothing here. */
export const nativeWindows = (): WindowModule | undefined => shellModule('windows')

/** The route of the only page that this window shows. The app's own window has none. */
export function readOwnWindowPage(): string | undefined {
  return nativeWindows()?.own.page?.path
}

export function hideNativeWindow(id: string): void {
  try {
    nativeWindows()?.find(id)?.hide()
  } catch {
    // Nobody can do anything about it, and nothing depends on it.
  }
}
