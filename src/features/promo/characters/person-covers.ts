/*
 * Reads the pictures for a row of persons and keeps their addresses by person id, in one map for
 * saved persons and another for drawn ones. Every picture has a key, and an answer read here is
 * shown only while the person's present key is still the one it was asked with. loadOrFail reads
 * one entry and marks a failed key at once, while loadDrawn goes through a list, counts failures
 * by key and tries again on a shared timer. Both use the same failed marks, which go when a
 * picture with that key is shown.
 */
import { shallowRef } from 'vue'
import { firstGeneratedPortrait, type GeneratedPortrait, type LatestGenerations } from './generated-persons'
import { isInactiveRead } from './inactive-read'
import type { PersonLibraryItem } from './library-items'
import type { IsCurrent, PersonScope } from './person-currency'
import { mediaVersionIdentity } from './person-media'
import type { PersonPictureSource, PersonReads } from './person-reads'
import type { PersonRecord, PersonUse } from './person-records'

type Entry = Pick<PersonLibraryItem, 'person_id' | 'source'>
type Texts = Readonly<Record<string, string>>

interface CoverOptions {
  reads: PersonReads
  findPerson(personId: string): PersonRecord | undefined
  findGeneration(personId: string): PersonUse | undefined
  capture(...scopes: PersonScope[]): IsCurrent
  mayLoadDrawn(): boolean
  /** Clears all persons away when the failure says that they are somebody else's. */
  revoke(failure: unknown): boolean
}

/**
 * The wait grows with the count: 300 ms after a first failure, 600 ms after a second. The third
 * reaches MAX_FAILURES, so the portrait is marked as failed and sets no timer.
 */
const RETRY_AFTER_MS = 300
const MAX_FAILURES = 3

/**
 * A person drawn again under another operation_key gets another key, so answers and failure marks
 * of the earlier portrait no longer match.
 */
const portraitKey = ({ personId, job, candidate }: GeneratedPortrait): string =>
  JSON.stringify([
    personId,
    job.operation_key,
    candidate.candidate_set_ref,
    candidate.candidate_key,
    candidate.outputs.image,
  ])

/** The first picture there is: of the person as such, or else of some age. */
function coverSource({ person_id: personId, ...person }: PersonRecord): PersonPictureSource | null {
  const displayPath = person.display_path
  const [base] = person.base_media
  if (base) return { personId, periodId: 'base', medium: base, displayPath }
  // Periods without media are passed over: with none in the first and two in the second, the cover
  // is the first medium of the second.
  const period = person.periods.find(({ media }) => media.length > 0)
  const [medium] = period?.media ?? []
  return period && medium ? { personId, periodId: period.period_id, medium, displayPath } : null
}

export type PersonCovers = ReturnType<typeof createPersonCovers>

/** The faces in the row of persons. */
export function createPersonCovers(options: CoverOptions) {
  const { reads, findPerson, findGeneration, capture, revoke } = options
  // A shallow ref notices only a new object in value, so each change below copies the map instead
  // of writing into it.
  const thumbnails = shallowRef<Texts>({})
  const drawnThumbnails = shallowRef<Texts>({})
  /** By person, the cover that couldn't be read. */
  const failed = shallowRef<Texts>({})
  /** By person, the cover that was read last, and the drawn one that is shown. */
  const loaded = new Map<string, string>()
  const drawn = new Map<string, string>()

  const loading = new Set<string>()
  const failures = new Map<string, number>()
  let retryTimer: ReturnType<typeof setTimeout> | undefined

  const savedPerson = ({ person_id: personId, source }: Entry): PersonRecord | undefined =>
    source === 'library' ? findPerson(personId) : undefined

  // A saved record wins. A library entry whose record isn't found falls back to its generation, so
  // an entry never has both a cover and a portrait.
  function portraitOf(entry: Entry): GeneratedPortrait | null {
    const generation = savedPerson(entry) ? undefined : findGeneration(entry.person_id)
    return generation ? firstGeneratedPortrait(generation) : null
  }

  /** Names the picture. Empty when a drawn person has none. */
  function keyOf(entry: Entry): string {
    const person = savedPerson(entry)
    if (!person) {
      const portrait = portraitOf(entry)
      return portrait ? portraitKey(portrait) : ''
    }
    const cover = coverSource(person)
    // A saved person without a picture gets a key like ["p1",null,null]. It isn't empty, so
    // hasFailed doesn't take it for a failure.
    return JSON.stringify([entry.person_id, cover?.periodId ?? null, cover && mediaVersionIdentity(cover.medium)])
  }

  function setFailed(personId: string, key: string | null): void {
    const { [personId]: _known, ...others } = failed.value
    failed.value = key === null ? others : { ...others, [personId]: key }
  }

  const forgive = (personId: string, key: string): void => {
    if (failed.value[personId] === key) setFailed(personId, null)
  }

  function showDrawn(personId: string, key: string, url: string): void {
    drawn.set(personId, key)
    drawnThumbnails.value = { ...drawnThumbnails.value, [personId]: url }
    forgive(personId, key)
  }

  function showSaved(personId: string, key: string, url: string): void {
    thumbnails.value = { ...thumbnails.value, [personId]: url }
    forgive(personId, key)
  }

  const hasFailed = (entry: Entry): boolean => {
    const key = keyOf(entry)
    // A mark counts only for the picture it was made for, so a new cover is tried although the old
    // one failed.
    return key === '' || failed.value[entry.person_id] === key
  }

  /** Nothing more is to be read for it. */
  function isSettled(entry: PersonLibraryItem): boolean {
    if (hasFailed(entry)) return true
    if (loaded.get(entry.person_id) !== keyOf(entry)) return false
    const person = savedPerson(entry)
    // Having been read isn't enough: without a thumbnail the entry stays unsettled, unless it is a
    // saved person who has no picture at all.
    return entry.thumbnail !== '' || (person !== undefined && coverSource(person) === null)
  }

  async function load(entry: Entry, key: string, isWanted: IsCurrent): Promise<void> {
    const { person_id: personId } = entry
    const person = savedPerson(entry)
    const [cover, portrait] = [person && coverSource(person), portraitOf(entry)]
    const url = portrait
      ? await reads.generationImage(portrait, true)
      : cover && (await reads.personImage(cover, 'thumbnail'))
    if (!isWanted()) return
    if (url && portrait) showDrawn(personId, key, url)
    else if (url) showSaved(personId, key, url)
    // Also noted when there was nothing to read, or else a person without a picture would never be
    // settled.
    loaded.set(personId, key)
  }

  /** A cover that can't be read costs only itself. */
  async function loadOrFail(entry: Entry, key: string, isCurrent: IsCurrent): Promise<void> {
    const isWanted = (): boolean => isCurrent() && keyOf(entry) === key
    try {
      await load(entry, key, isWanted)
    } catch (failure) {
      if (!isWanted()) return
      // The library has changed meanwhile, which says nothing about the picture.
      if (isInactiveRead(failure)) return loadOrFail(entry, key, isCurrent)
      if (!revoke(failure)) setFailed(entry.person_id, key)
    }
  }

  async function loadPortrait(portrait: GeneratedPortrait, retry: () => void): Promise<void> {
    const key = portraitKey(portrait)
    const { personId } = portrait
    const isCurrent = capture('active')
    // Given as a generation, the entry skips the library in keyOf. If its portrait is gone, the
    // key is empty and the answer is dropped.
    const isWanted = (): boolean => isCurrent() && keyOf({ person_id: personId, source: 'generation' }) === key
    loading.add(key)
    try {
      const url = await reads.generationImage(portrait, true)
      if (!isWanted()) return
      failures.delete(key)
      showDrawn(personId, key, url)
    } catch (failure) {
      // The round is checked first, so that a failure from an ended one can't clear the persons
      // away.
      if (!isCurrent() || revoke(failure)) return
      const count = (failures.get(key) ?? 0) + 1
      failures.set(key, count)
      // One timer serves all portraits. A failure while it runs sets no second one, since the
      // retry goes through the whole list.
      if (count >= MAX_FAILURES) setFailed(personId, key)
      else retryTimer ??= setTimeout(retry, RETRY_AFTER_MS * count)
    } finally {
      // Once the active round is over, the set may hold the same key for a newer request, which
      // must stay.
      if (isCurrent()) loading.delete(key)
    }
  }

  function endRetry(): void {
    clearTimeout(retryTimer)
    retryTimer = undefined
  }

  /** The covers of those who were drawn. A retry asks once more for those that failed. */
  function loadDrawn(entries: () => readonly Entry[], isRetry = false): void {
    if (!options.mayLoadDrawn()) return
    for (const portrait of entries().flatMap((entry) => portraitOf(entry) ?? [])) {
      const key = portraitKey(portrait)
      const count = failures.get(key) ?? 0
      // The picture is checked as well, because dropOld removes it but leaves its key in drawn.
      const isKnown = drawn.get(portrait.personId) === key && drawnThumbnails.value[portrait.personId]
      // An ordinary call leaves portraits that have failed to the timer, so it can't cut their
      // wait short.
      if (loading.has(key) || isKnown || count >= MAX_FAILURES || (count > 0 && !isRetry)) continue
      void loadPortrait(portrait, () => {
        endRetry()
        loadDrawn(entries, true)
      })
    }
  }

  /** What is on its way is no longer waited for. */
  function stop(): void {
    endRetry()
    loading.clear()
    failures.clear()
  }

  /** Reads a face ahead. */
  async function warm(entry: Entry, person?: PersonRecord, generation?: PersonUse): Promise<void> {
    // Works from the records it is given and changes none of the maps here. A failure goes to the
    // caller.
    const portrait = entry.source === 'generation' && generation ? firstGeneratedPortrait(generation) : null
    const cover = portrait || !person ? null : coverSource(person)
    if (portrait) await reads.generationImage(portrait, true)
    else if (cover) await reads.personImage(cover, 'thumbnail')
  }

  return {
    warm,
    thumbnails,
    drawnThumbnails,
    keyOf,
    hasFailed,
    isSettled,
    loadOrFail,
    loadDrawn,
    showDrawn,
    stop,
    /** Those that failed may be asked for again. */
    forgiveFailures(): void {
      endRetry()
      failures.clear()
    },
    /** A person who was drawn anew gets a new face. */
    dropOld(generations: LatestGenerations): void {
      const keys = new Set(
        [...generations.values()].flatMap((use) => firstGeneratedPortrait(use) ?? []).map(portraitKey),
      )
      const isOld = (personId: string): boolean => !keys.has(drawn.get(personId) ?? '')
      const kept = Object.entries(drawnThumbnails.value).filter(([personId]) => !isOld(personId))
      // Assigned only when something was dropped, so that an unchanged row isn't drawn again.
      if (kept.length < Object.keys(drawnThumbnails.value).length) drawnThumbnails.value = Object.fromEntries(kept)
    },
    startAnew(): void {
      // Pictures already shown stay on the screen. Only reset takes them away too.
      stop()
      loaded.clear()
      failed.value = {}
    },
    hideDrawn(): void {
      drawn.clear()
      drawnThumbnails.value = {}
    },
    reset(): void {
      stop()
      loaded.clear()
      drawn.clear()
      for (const texts of [thumbnails, drawnThumbnails, failed]) texts.value = {}
    },
  }
}
