import * as v from 'valibot'
import { decode } from '@/lib/decode'
import { storage } from '@/platform/storage'
import { uuidSchema } from './library-records'

const HEX = '[\\da-fA-F]'
const UUID = `${HEX}{8}(?:-${HEX}{4}){3}-${HEX}{12}`
const pathSchema = (pattern: string) => v.pipe(v.string(), v.regex(new RegExp(`^${pattern}$`)))
const common = { key: uuidSchema, body: v.record(v.string(), v.unknown()) }
/** The revision that is changed, in its quotes. */
const etag = v.pipe(v.string(), v.regex(/^"(0|[1-9]\d*)"$/))

const commandSchema = v.union([
  v.object({ ...common, path: v.literal('/assets'), method: v.literal('POST'), etag: v.optional(v.undefined()) }),
  v.object({ ...common, path: pathSchema(`/assets/${UUID}`), method: v.literal('PATCH'), etag }),
  v.object({ ...common, path: pathSchema(`/assets/${UUID}/retire`), method: v.literal('POST'), etag }),
])

/** One write: a new asset, a change, or an end. However often it is sent, its key makes the server do it once. */
export type LibraryCommand = v.InferOutput<typeof commandSchema>
export const isLibraryCommand = (value: unknown): value is LibraryCommand => v.is(commandSchema, value)

const recordSchema = v.object({ command: commandSchema, savedAt: v.number() })
export type PendingLibraryCommandRecord = v.InferOutput<typeof recordSchema>

/** Holds the one write whose outcome isn't known, also when the app is closed meanwhile. */
export function createLibraryJournal(storageKey: string) {
  return {
    /** Fails when something stands there that can't be read: it may be a write that was sent. */
    read(): LibraryCommand | null {
      const stored = storage.get(storageKey)
      return stored === undefined ? null : decode(recordSchema, stored).command
    },
    write: (command: LibraryCommand): void =>
      storage.set(storageKey, { command, savedAt: Date.now() } satisfies PendingLibraryCommandRecord),
    remove: (): void => storage.remove(storageKey),
  }
}
