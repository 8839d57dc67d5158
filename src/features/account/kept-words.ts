import * as v from 'valibot'
import { hashAccountKey } from '@/lib/account-key'
import { decodeOrNull } from '@/lib/decode'
import { whenIdle } from '@/platform/idle'
import { steadyStorage } from '@/platform/steady-storage'
import { getAccountState } from './account-state'

export interface KeptWords<Words> {
  /** What the present user was writing here. */
  read(place?: string): Words | undefined
  keep(words: Words, place?: string): void
  forget(place?: string): void
  /** Where they were writing. */
  places(): string[]
  /**
   * Call it before you send what is kept here. What is given forgets it once it has arrived, for its writer, whoever is signed in
   * by then. What was changed meanwhile stays.
   */
  beginSending(place?: string): () => void
}

const PREFIX = 'lumo.words.'
const KEPT_MS = 30 * 86_400_000
const noteSchema = v.object({ keptAt: v.number(), words: v.unknown() })

const prefixOf = (accountId: string): string => `${PREFIX}${hashAccountKey(accountId)}.`

function readNote(key: string) {
  const note = decodeOrNull(noteSchema, steadyStorage.get(key))
  return note && Date.now() - note.keptAt < KEPT_MS ? note : undefined
}

let isTidy = false

/** With the first field that somebody comes to. */
function tidyOnce(): void {
  if (!isTidy) whenIdle(forgetOldWords)
  isTidy = true
}

/**
 * Phones close apps at any moment, and sessions end in the middle of a sentence. What somebody was writing waits for them on the
 * phone, until they have sent it, have thrown it away or sign out, and for 30 days at most. Never keep passwords, codes, numbers of
 * cards and papers, or other people's words.
 */
export function createKeptWords<Words>(field: string, schema: v.GenericSchema<unknown, Words>): KeptWords<Words> {
  /** Empty when nobody is signed in. */
  function readPrefix(): string {
    const accountId = getAccountState().getAccountId()
    if (accountId) tidyOnce()
    return accountId ? `${prefixOf(accountId)}${field}:` : ''
  }
  function read(place = ''): Words | undefined {
    const prefix = readPrefix()
    const note = prefix ? readNote(prefix + place) : undefined
    return note && (decodeOrNull(schema, note.words) ?? undefined)
  }

  return {
    read,
    keep(words, place = '') {
      const prefix = readPrefix()
      if (prefix) steadyStorage.set(prefix + place, { keptAt: Date.now(), words })
    },
    forget(place = '') {
      const prefix = readPrefix()
      if (prefix) steadyStorage.remove(prefix + place)
    },
    places() {
      const prefix = readPrefix()
      const keys = prefix ? steadyStorage.keys().filter((key) => key.startsWith(prefix)) : []
      return keys.map((key) => key.slice(prefix.length)).filter((place) => read(place) !== undefined)
    },
    beginSending(place = '') {
      const key = readPrefix() && readPrefix() + place
      const readText = (): string => JSON.stringify(readNote(key)?.words ?? null)
      const sent = readText()
      return () => void (readText() === sent && steadyStorage.remove(key))
    },
  }
}

/** For somebody who signs out or closes their account: also what was written on pages that aren't loaded. */
export function forgetAllWords(accountId: string): void {
  const prefix = prefixOf(accountId)
  for (const key of steadyStorage.keys()) if (key.startsWith(prefix)) steadyStorage.remove(key)
}

export function forgetOldWords(): void {
  for (const key of steadyStorage.keys()) if (key.startsWith(PREFIX) && !readNote(key)) steadyStorage.remove(key)
}

/** The same in memory, for what ends with the app, such as chosen pictures. It goes once its owner signs out. */
export function createRememberedWords<Words>(): Omit<KeptWords<Words>, 'places' | 'beginSending'> {
  const account = getAccountState()
  const kept = new Map<string, Words>()
  const keyOf = (place: string): string => JSON.stringify([account.getAccountId(), place])
  account.subscribe(() => void (account.getMode() === 'guest' && kept.clear()))

  return {
    read: (place = '') => kept.get(keyOf(place)),
    keep: (words, place = '') => void (account.getAccountId() && kept.set(keyOf(place), words)),
    forget: (place = '') => void kept.delete(keyOf(place)),
  }
}
