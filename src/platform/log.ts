export interface LogEntry {
  level: 'info' | 'warning' | 'error'
  /** The path of the module that writes, such as "runtime/app-bootstrap". */
  source: string
  /** Begins with a tag in brackets. Never holds a token, code, PIN or phone number. */
  message: string
  error?: unknown
}

const METHODS = { info: 'info', warning: 'warn', error: 'error' } as const

export function writeLog({ level, source, message, error }: LogEntry): void {
  const details = error === undefined ? [] : [error]
  console[METHODS[level]](`${message} at ${source}`, ...details)
}
