import { writeLog } from '@/platform/log'
import { storage } from '@/platform/storage'

const MARKER_KEY = 'lumo.minor-mode.subject'

/** The account for which minor mode was last seen on. It keeps the device locked while nobody is signed in. */
export function createMinorModeMarker(store: Pick<typeof storage, 'get' | 'set' | 'remove'>) {
  let kept: string | undefined
  return {
    read(): string {
      if (kept !== undefined) return kept
      try {
        const subject = store.get<unknown>(MARKER_KEY)
        return typeof subject === 'string' ? subject : ''
      } catch {
        return ''
      }
    },
    /** The empty text removes the marker. */
    write(subject: string): void {
      try {
        if (subject) store.set(MARKER_KEY, subject)
        else store.remove(MARKER_KEY)
        kept = undefined
      } catch (error) {
        kept = subject
        writeLog({
          level: 'warning',
          source: 'features/minor-mode/marker',
          message: 'Minor mode marker storage unavailable',
          error,
        })
      }
    },
  }
}

const marker = createMinorModeMarker(storage)

export const readMinorModeSubject = marker.read
export const writeMinorModeSubject = marker.write
