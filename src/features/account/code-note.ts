import * as v from 'valibot'
import { decodeOrNull } from '@/lib/decode'
import { ageMs, serverNowMs } from '@/platform/clock'
import { steadyReturnStorage } from '@/platform/steady-storage'

/** For how long a code will do whose end nobody has told. */
const USUAL_LIFE_MS = 5 * 60_000

const KEYS = ['account.sentSmsCode', 'launch.sentParticipantCode'] as const
const timesSchema = v.object({
  /** By the phone's clock: an app that has just started may not know the server's time yet. */
  sentAtMs: v.number(),
  lifeMs: v.number(),
})

function readNote(key: (typeof KEYS)[number]): object | undefined {
  const note = steadyReturnStorage.get<object>(key)
  const times = decodeOrNull(timesSchema, note)
  return times && ageMs(times.sentAtMs) < times.lifeMs ? note : undefined
}

/**
 * What is known of the code that somebody looks for in a text message, as long as it can serve: phones end the app meanwhile, or load
 * a browser's page anew. A newer code takes its place. The code itself is never in it.
 */
export function createCodeNote<Schema extends v.GenericSchema>(key: (typeof KEYS)[number], schema: Schema) {
  const noteSchema = v.intersect([schema, timesSchema])
  return {
    read: () => decodeOrNull(noteSchema, readNote(key)),
    write(sent: v.InferInput<Schema> & object, expiresAt = ''): void {
      const leftMs = Date.parse(expiresAt) - serverNowMs()
      // What seems to have ended when it comes is used all the same.
      const lifeMs = leftMs > 0 ? leftMs : USUAL_LIFE_MS
      steadyReturnStorage.set(key, { ...sent, sentAtMs: Date.now(), lifeMs })
    },
    change(changes: Partial<v.InferInput<Schema>>): void {
      const note = readNote(key)
      if (note) steadyReturnStorage.set(key, { ...note, ...changes })
    },
    forget: (): void => steadyReturnStorage.remove(key),
  }
}

/** With each start of the app. */
export function forgetEndedCodes(): void {
  for (const key of KEYS) if (!readNote(key)) steadyReturnStorage.remove(key)
}
