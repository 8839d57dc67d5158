import { shellModule } from './shell'

/** Tells all windows of the app something. */
export function emitAppEvent(name: string, message: object): void {
  shellModule('appEvents')?.emit(name, message)
}

export function onAppEvent(name: string, listener: (message: unknown) => void): () => void {
  return shellModule('appEvents')?.on(name, listener) ?? (() => undefined)
}
