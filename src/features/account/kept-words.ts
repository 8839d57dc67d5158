import { computed, shallowRef, type Ref, type WritableComputedRef } from 'vue'
import * as v from 'valibot'
import { hashAccountKey } from '@/lib/account-key'
import { decodeOrNull } from '@/lib/decode'
import { ageMs, hasOutlived, isServerTimeKnown, serverNowMs } from '@/platform/clock'
import { whenIdle } from '@/platform/idle'
import { addPageHooks, topPage, type PageRecord } from '@/platform/page-host'
import { steadyReturnStorage, steadyStorage } from '@/platform/steady-storage'
import { onStoredElsewhere } from '@/platform/storage'
import { getAccountState } from './account-state'

// Phones close apps at any moment, and sessions end in the middle of a sentence. What somebody was writing waits for them on the
// phone, until they have sent it or thrown it away, and for 30 days at most. Never keep passwords, codes, numbers of cards and
// papers, or other people's words.

const PREFIX = 'lumo.words.'
const KEPT_MS = 30 * 86_400_000

interface Note {
  words: unknown
  /** What was sent last, as long as it isn't known whether it has arrived. */
  lastTry?: unknown
}
const noteSchema = v.object({
  keptAt: v.number(),
  serverKeptAt: v.optional(v.number()),
  words: v.unknown(),
  lastTry: v.optional(v.unknown()),
})

/** On its way. The note is there, and what stays in its place once these words have arrived. */
interface Sent {
  key: string
  words: string
  rest?: Note
}

const account = getAccountState()
/** These go with the page on which they were begun: the next guest may be somebody else. All others are in the phone's storage. */
const guestNotes = new Map<string, { note: Note; page?: PageRecord }>()
const guestsSent = new Set<Sent>()

const LEFT = 'account.guestWords'
const LEFT_MS = 86_400_000
const leftSchema = v.object({
  phone: v.string(),
  challengeId: v.string(),
  words: v.record(v.string(), v.unknown()),
  /** By the phone's clock. Browser windows that have long been open lack it. */
  keptAt: v.optional(v.number(), 0),
})
/** What a guest had typed before the app was ended, or its page loaded anew. It is only for the person who gets the code. */
let left = decodeOrNull(leftSchema, steadyReturnStorage.get(LEFT))
/** Who has just signed in with that code. */
let writerId: string | null = null

/** The fields in which guests may write. */
const joins = new Map<string, (before: unknown, typed: unknown) => unknown>()
/** A new one with every change of a note, and when somebody comes or goes. */
const revision = shallowRef({})
const tellFields = (): void => void (revision.value = {})

const prefixOf = (accountId: string): string => `${PREFIX}${hashAccountKey(accountId)}.`
const nameOf = (field: string, place: string): string => `${field}:${place}`
const fieldOf = (name: string): string => name.slice(0, name.indexOf(':'))
const textOf = (words: unknown): string => JSON.stringify(words ?? null)

/** A guest's note has no owner in its key. */
function keyOf(name: string): string {
  const accountId = account.getAccountId()
  if (accountId) tidyOnce()
  return accountId ? prefixOf(accountId) + name : name
}

function readNote(key: string): Note | undefined {
  if (!key.startsWith(PREFIX)) return guestNotes.get(key)?.note
  const note = decodeOrNull(noteSchema, steadyStorage.get(key))
  return note && !hasOutlived(KEPT_MS, note.keptAt, note.serverKeptAt) ? note : undefined
}

function writeNote(key: string, note: Note | undefined): void {
  const isGuests = !key.startsWith(PREFIX)
  const { page = topPage() } = guestNotes.get(key) ?? {}
  if (isGuests && note && joins.has(fieldOf(key))) guestNotes.set(key, { note, page })
  else if (isGuests) guestNotes.delete(key)
  else if (note) steadyStorage.set(key, { ...note, keptAt: Date.now(), serverKeptAt: serverNowMs() })
  else steadyStorage.remove(key)
  tellFields()
}

/** The code of a field that was typed in before the page was loaded anew may not be there yet. */
const joinWords = (name: string, before: unknown, typed: unknown): unknown =>
  (before === undefined ? undefined : joins.get(fieldOf(name))?.(before, typed)) ?? typed

/** What a guest has typed is theirs as soon as it is known who they are, also while it is being sent. */
function takeOver(name: string, typed: Note): void {
  const key = keyOf(name)
  const before = readNote(key)
  const words = joinWords(name, before?.words, typed.words)
  writeNote(key, { ...before, ...typed, words })
  // The very words that waited here from before arrive with those that were sent.
  const rest = [before?.words, typed.words].some((one) => textOf(one) === textOf(words)) ? undefined : before
  for (const sent of guestsSent) {
    if (sent.key === name && sent.words === textOf(typed.words)) {
      Object.assign(sent, { key, words: textOf(words), rest })
    }
  }
}

/** Call it once a code was sent: the app may be ended, or its page dropped, while its user reads the message. */
export function keepGuestWords(phone: string, challengeId: string): void {
  const kept = { phone, challengeId, keptAt: Date.now() }
  left = left?.phone === phone ? { ...left, ...kept } : null
  const words = { ...left?.words }
  for (const [name, { note }] of guestNotes) words[name] = joinWords(name, words[name], note.words)
  if (Object.keys(words).length > 0) steadyReturnStorage.set(LEFT, { ...kept, words })
  else steadyReturnStorage.remove(LEFT)
}

/** With each start of a phone's app, which rarely knows the server's time by then. In a browser they go with their window. */
export function forgetOldGuestWords(): void {
  if (!left || ageMs(left.keptAt) <= LEFT_MS) return
  left = null
  steadyReturnStorage.remove(LEFT)
}

/** Call it with what the server has taken, and from whom, right before their session begins. */
export function returnGuestWords({ phoneE164, challengeId }: Record<string, unknown>, accountId: string | null): void {
  writerId = left?.phone === phoneE164 && left?.challengeId === challengeId ? accountId : null
}

account.subscribe(() => {
  const accountId = account.getAccountId()
  if (accountId) {
    if (accountId === writerId) for (const [name, words] of Object.entries(left?.words ?? {})) takeOver(name, { words })
    left = null
    steadyReturnStorage.remove(LEFT)
    const typed = Array.from(guestNotes)
    guestNotes.clear()
    for (const [name, { note }] of typed) takeOver(name, note)
    guestsSent.clear()
  }
  tellFields()
})
onStoredElsewhere(tellFields)
addPageHooks({
  unload(closed) {
    for (const [name, { page }] of guestNotes) if (page === closed) writeNote(name, undefined)
  },
})

/** Call `beginSending` before you send. */
export interface Sending {
  /** Nobody knows whether this has arrived. It is noted with the words, and gone with them. */
  noteTry(lastTry: unknown): void
  readTry(): unknown
  /** Empties the field for its writer, whoever is signed in by then, and leaves alone what is new there. */
  hasArrived(): void
}

function beginSending(key: string): Sending {
  const sent: Sent = { key, words: textOf(readNote(key)?.words) }
  if (!key.startsWith(PREFIX)) guestsSent.add(sent)
  return {
    noteTry(lastTry) {
      const note = readNote(sent.key)
      if (note) writeNote(sent.key, { ...note, lastTry })
    },
    readTry: () => readNote(sent.key)?.lastTry,
    hasArrived() {
      const note = readNote(sent.key)
      const isSame = textOf(note?.words) === sent.words
      writeNote(sent.key, isSame ? sent.rest : note && { words: note.words })
    },
  }
}

export interface KeptField<Words> extends WritableComputedRef<Words> {
  beginSending(): Sending
}

/**
 * What somebody writes in one field or form. Two fields with the same name and place are the same note: each shows what is typed in
 * the other one, also in another window, and both are empty once it is sent. So never copy what stands here, and replace a record
 * instead of changing it in place. A place tells apart what the field is used for, such as the works that somebody reviews.
 *
 * `join` puts what a guest has typed behind what they had written here before. Without it a field keeps nothing for guests.
 */
export function keptField<Words>(
  field: string,
  schema: v.GenericSchema<unknown, Words>,
  empty: Words,
  place: () => string = () => '',
  join?: (before: Words, typed: Words) => Words,
): KeptField<Words> {
  const name = (): string => nameOf(field, place())
  const decodeWords = (words: unknown): Words => decodeOrNull(schema, words) ?? empty
  if (join) joins.set(field, (before, typed) => join(decodeWords(before), decodeWords(typed)))
  const words = computed<Words>({
    get(shown) {
      void revision.value
      const kept = decodeWords(readNote(keyOf(name()))?.words)
      // Another note has changed.
      return shown !== undefined && textOf(shown) === textOf(kept) ? shown : kept
    },
    set(next) {
      const key = keyOf(name())
      writeNote(key, textOf(next) === textOf(empty) ? undefined : { ...readNote(key), words: next })
    },
  })
  return Object.assign(words, { beginSending: () => beginSending(keyOf(name())) })
}

export const joinTexts = (before: string, typed: string): string =>
  before.trim() === typed.trim() ? typed : [before, typed].filter((text) => text.trim()).join('\n')

/** The same for a plain text. */
export const keptText = (field: string, place?: () => string): KeptField<string> =>
  keptField(field, v.string(), '', place, joinTexts)

/** The parts of a record as fields of a form: `reactive({ ...partsOf(words), isSubmitting: false })`. */
export function partsOf<Words extends object>(words: Ref<Words>) {
  const partOf = (key: keyof Words) =>
    computed({
      get: () => words.value[key],
      set: (part) => void (words.value = { ...words.value, [key]: part }),
    })
  const keys = Object.keys(words.value) as (keyof Words)[]
  return Object.fromEntries(keys.map((key) => [key, partOf(key)])) as {
    [Key in keyof Words]: WritableComputedRef<Words[Key]>
  }
}

/** For what isn't shown as it is kept. Nothing is kept for guests. */
export function createKeptWords<Words>(field: string, schema: v.GenericSchema<unknown, Words>) {
  const readWords = (place = ''): Words | undefined =>
    decodeOrNull(schema, readNote(keyOf(nameOf(field, place)))?.words) ?? undefined
  return {
    read: readWords,
    keep: (words: Words, place = ''): void => writeNote(keyOf(nameOf(field, place)), { words }),
    forget: (place = ''): void => writeNote(keyOf(nameOf(field, place)), undefined),
    /** Where the present user was writing. */
    places(): string[] {
      const prefix = keyOf(nameOf(field, ''))
      const keys = steadyStorage.keys().filter((key) => key.startsWith(prefix))
      return keys.map((key) => key.slice(prefix.length)).filter((place) => readWords(place) !== undefined)
    },
  }
}

/** For somebody who closes their account: also what was written on pages that aren't loaded. */
export function forgetAllWords(accountId: string): void {
  const prefix = prefixOf(accountId)
  for (const key of steadyStorage.keys()) if (key.startsWith(prefix)) steadyStorage.remove(key)
  tellFields()
}

export function forgetOldWords(): void {
  for (const key of steadyStorage.keys()) if (key.startsWith(PREFIX) && !readNote(key)) steadyStorage.remove(key)
}

let isTidy = false

/** With the first field that somebody comes to, once it is known what is old. */
function tidyOnce(): void {
  if (isTidy || !isServerTimeKnown()) return
  isTidy = true
  whenIdle(forgetOldWords)
}

/** The same in memory, for what ends with the app, such as chosen pictures. It goes once its owner signs out. */
export function createRememberedWords<Words>() {
  const kept = new Map<string, Words>()
  const keyOf = (place: string): string => JSON.stringify([account.getAccountId(), place])
  account.subscribe(() => void (account.getMode() === 'guest' && kept.clear()))

  return {
    read: (place = '') => kept.get(keyOf(place)),
    keep: (words: Words, place = '') => void (account.getAccountId() && kept.set(keyOf(place), words)),
    forget: (place = '') => void kept.delete(keyOf(place)),
  }
}
