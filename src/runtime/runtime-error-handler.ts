import type { ComponentPublicInstance } from 'vue'

export interface RuntimeErrorSink {
  alert(message: string): void
  log(message: string, error: unknown): void
}

/** Errors in component code never stop the app: a diagnostics build shows them, any other writes them down. */
export function createRuntimeErrorHandler(options: { diagnostics: boolean; sink: RuntimeErrorSink }) {
  return (error: unknown, _component: ComponentPublicInstance | null, caughtIn: string): void => {
    const message = caughtIn ? `${describe(error)} @ ${caughtIn}` : describe(error)
    if (options.diagnostics) options.sink.alert(message)
    else options.sink.log(message, error)
  }
}

function describe(error: unknown): string {
  if (error instanceof Error && error.message) return `${error.name}: ${error.message}`
  return typeof error === 'string' && error ? error : 'Unknown runtime error'
}
