import { shellModule } from './shell'

export interface LogEntry {
  level: 'info' | 'warning' | 'error'
  /** The path of the module that writes, such as "runtime/app-bootstrap". */
  source: string
  /** Begins with a tag in brackets. Never holds a token, code, PIN or phone number. */
  message: string
  error?: unknown
  /** Writes the message to Android's system log too, under this tag. */
  androidTag?: string
}

const METHODS = { info: 'info', warning: 'warn', error: 'error' } as const

export function writeLog({ level, source, message, error, androidTag }: LogEntry): void {
  if (androidTag) writeSystemLog(androidTag, message)
  const details = error === undefined ? [] : [error]
  console[METHODS[level]](`${message} at ${source}`, ...details)
}

function writeSystemLog(tag: string, text: string): void {
  try {
    shellModule('systemLog')?.write(tag, text)
  } catch {
    // The line stands in the app's own log.
  }
}
