/*
 * Fills the row of persons step by step and keeps what isn't ready out of sight. A preparation
 * opens the catalogue once, then reads pages and asks for faces until the wanted size is reached;
 * asking for more runs the same preparation for a larger size and lets the row grow only
 * afterwards. Work that waits for the server captures the currency first and checks it again
 * later, so that a late answer changes nothing. Preparing and refreshing are shared tasks, and a
 * flag keeps two pages from being read at once.
 */
import { ref } from 'vue'
import { answerOf, readOn } from '@/components/list/read-rows'
import { inactiveRead, isInactiveRead } from './inactive-read'
import type { PersonLibraryItem } from './library-items'
import type { PersonCatalogue } from './person-catalogue'
import type { PersonWorkbenchClient } from './person-client'
import type { PersonCovers } from './person-covers'
import type { IsCurrent, PersonCurrency } from './person-currency'
import { checkGenerationCursor, type PersonEntry } from './person-entry'
import type { PersonEntrySummary, PersonRecord } from './person-records'
import { STRIP_STEP, type PersonStrip } from './person-strip'
import type { PersonUses } from './person-uses'
import { createSharedTask } from './shared-task'

interface LoadingOptions {
  currency: PersonCurrency
  entry: PersonEntry
  catalogue: PersonCatalogue
  covers: PersonCovers
  uses: PersonUses
  strip: PersonStrip
  revoke(failure: unknown): boolean
  applySummary(summary: PersonEntrySummary): void
  /** The small pictures of the person who has the role on the screen. */
  loadRoleThumbnails(isCurrent: IsCurrent): Promise<void>
  /** Reads ahead what the sheets of the persons show. */
  warmUp(): void
}

/** Fills the row of persons. Each part of it is shown only when its faces are there. */
export function createStripLoading(options: LoadingOptions) {
  const { currency, entry, catalogue, covers, uses, strip, revoke } = options
  /** All faces are there that will be seen first. */
  const ready = ref(false)
  /** The first faces have come, or never will: until then nobody is shown by name alone. */
  const hasFaces = ref(false)
  // A failed preparation is told here even when showMore asked for it; moreState then becomes
  // 'failed' as well.
  const error = ref('')
  const moreState = ref<'loading' | 'failed' | null>(null)
  const preparation = createSharedTask<void>()
  const refreshing = createSharedTask<void>()
  let isOpened = false
  // While this is set, readPage returns at once without reading and without waiting for the read
  // under way.
  let isReadingPage = false

  async function readMore({ api }: PersonWorkbenchClient, place: string, isWanted: IsCurrent) {
    // With null the cursor is left out of the request, which then asks for the first page.
    const read = async (cursor: string | null) => {
      const page = await api.persons({ limit: STRIP_STEP, ...(cursor !== null && { cursor }) })
      return { ...page, nextCursor: page.next_cursor }
    }
    const answer = await readOn(
      {
        keyOf: ({ person_id }: PersonRecord) => person_id,
        read: ({ cursor }: { cursor: string | null }) => answerOf(read(cursor)),
      },
      { cursor: place, shownCount: catalogue.items.value.length, isWanted },
    )
    // Thrown so that readPage treats this failure like one of a plain request.
    if (!answer.ok) throw answer.error
    return answer
  }

  async function readPage(isMore: boolean): Promise<void> {
    const client = currency.client()
    const cursor = catalogue.cursor.value
    if (!client || isReadingPage || (isMore && cursor === null)) return
    const isCurrent = currency.capture('active')
    isReadingPage = true
    covers.forgiveFailures()
    covers.loadDrawn(() => strip.shown.value)
    try {
      const { data: page, isWhole } =
        isMore && cursor !== null
          ? await readMore(client, cursor, isCurrent)
          : { data: entry.takePage() ?? (await client.api.persons({ limit: STRIP_STEP })), isWhole: true }
      if (!isCurrent()) return
      // A page that points back to its own cursor would be read for ever. The catch below turns
      // this into moreState 'failed', before anything is merged.
      if (isMore && page.next_cursor === cursor) throw new Error('人物分页暂未更新')
      catalogue.merge(page, isWhole)
      error.value = ''
      if (!isMore && moreState.value === 'failed') moreState.value = null
    } catch (failure) {
      if (!isCurrent() || revoke(failure)) return
      if (isMore) moreState.value = 'failed'
      else if (!catalogue.ready.value) error.value = '人物库暂未读取，请重新加载'
    } finally {
      // After the currency has changed, a newer read may hold the flag, so a late one leaves it
      // alone. Clearing it is then up to stop; without that, readPage would go on returning early.
      if (isCurrent()) isReadingPage = false
    }
  }

  /**
   * Reads on until somebody comes who wasn't known, and tells whether anybody has: once the first page has been read again,
   * those that follow it are known. A server that repeats its persons would be asked without end.
   */
  async function readNewPersons(isCurrent: IsCurrent): Promise<boolean> {
    const known = new Set(catalogue.items.value.map((person) => person.person_id))
    // The limit grows with the persons known: with 8 known and a step of 4, count runs through 0,
    // 4 and 8, which makes three pages at most.
    for (let count = 0; count < known.size + STRIP_STEP; count += STRIP_STEP) {
      await readPage(true)
      if (!isCurrent()) return false
      if (catalogue.items.value.some((person) => !known.has(person.person_id))) return true
      if (catalogue.cursor.value === null || moreState.value === 'failed') return false
    }
    return false
  }

  /** The first page, and what was done with persons. The wizard may have asked for both already. */
  async function openCatalogue(client: PersonWorkbenchClient, isCurrent: IsCurrent): Promise<void> {
    const { api } = client
    const known = entry.takeDisplay()
    const readPersons = () => api.persons({ limit: STRIP_STEP })
    // The history is read once: if it was applied or restored already, summary stays null and
    // nothing is applied below.
    const isHistoryKnown = entry.isSummaryApplied() || uses.restored.value
    const readSummary = () => (isHistoryKnown ? null : entry.readSummary(api))
    // What the entry had asked for may have failed, in which case it is asked for again here.
    // Nothing is applied until both are there.
    const [page, summary] = await Promise.all([
      known ? known.catalogue.catch(readPersons) : (entry.takePage() ?? readPersons()),
      known ? known.summary.catch(readSummary) : readSummary(),
    ])
    // Thrown so that prepare goes no further; its catch finds isCurrent false too and leaves
    // without an error.
    if (!isCurrent()) throw inactiveRead()
    client.check()
    if (summary) options.applySummary(summary)
    catalogue.open(page)
    isOpened = true
  }

  const lacksFace = (item: PersonLibraryItem): boolean => !covers.isSettled(item)

  /** Asks for the faces among so many, each once. */
  function askForFaces(
    size: number,
    isCurrent: IsCurrent,
    asked: Map<string, Promise<void>>,
    isWanted = lacksFace,
  ): void {
    for (const item of strip.entries.value.slice(0, size)) {
      // The map outlives one call: fill passes the same one after every page, so that only faces
      // not yet asked for are added.
      const key = covers.keyOf(item)
      if (isWanted(item) && !asked.has(key)) asked.set(key, covers.loadOrFail(item, key, isCurrent))
    }
  }

  /** Reads so many persons, and their faces together. */
  async function fill(size: number, isCurrent: IsCurrent): Promise<void> {
    const asked = new Map<string, Promise<void>>()
    askForFaces(size, isCurrent, asked)
    while (strip.entries.value.length < size && catalogue.cursor.value !== null) {
      const hasNew = await readNewPersons(isCurrent)
      if (!isCurrent()) return
      // Nobody new although the list goes on: another round would bring no more. If the list has
      // simply ended, the loop stops and a shorter row is accepted.
      const isStuck = !hasNew && catalogue.cursor.value !== null
      if (isStuck || moreState.value === 'failed') throw new Error('更多人物暂未读取')
      askForFaces(size, isCurrent, asked)
    }
    await Promise.all(asked.values())
  }

  async function prepare(size: number): Promise<void> {
    const client = currency.client()
    if (!client) return
    const isCurrent = currency.capture('active')
    // Kept apart from isCurrent, because a change of role alone makes prepare run again, while a
    // lost currency ends it.
    const isSameRole = currency.capture('active', 'role')
    error.value = ''
    try {
      client.check()
      if (!isOpened) await openCatalogue(client, isCurrent)
      await Promise.all([options.loadRoleThumbnails(isSameRole), fill(size, isCurrent)])
      // Somebody else may have got the role meanwhile.
      await options.loadRoleThumbnails(isSameRole)
      if (!isCurrent()) return
      if (!isSameRole()) return await prepare(size)
      // A row shorter than size passes if the faces it has are settled, and so does an empty one.
      if (!strip.entries.value.slice(0, size).every(covers.isSettled)) throw new Error('人物封面暂未读取')
      client.check()
      ready.value = true
    } catch (failure) {
      if (!isCurrent()) return
      // What was read for has changed, which is no failure.
      if (isInactiveRead(failure)) return prepare(size)
      if (!revoke(failure)) error.value = '人物资产暂未准备好，可重试'
    }
    // Reached after a failure too, so that names don't stay hidden for faces that won't come. The
    // early returns above skip it.
    hasFaces.value = true
  }
  const prepareDisplay = (size = strip.size.value): Promise<void> => preparation.run(() => prepare(size))

  async function readOlderGenerations(isCurrent: IsCurrent): Promise<void> {
    const client = currency.client()
    const cursor = entry.generationCursor.value
    if (!client || !cursor) return
    const older = await client.api.entry(cursor)
    if (!isCurrent()) return
    const next = checkGenerationCursor(older)
    // The cursor must move on, or showMore would fetch the same uses at every call.
    if (next === cursor) throw new Error('更多人物暂未读取')
    uses.learn(older.items, older.sequence)
    entry.generationCursor.value = next
  }

  async function showMore(): Promise<void> {
    if (!currency.client() || moreState.value === 'loading') return
    const isCurrent = currency.capture('active')
    const size = strip.size.value + STRIP_STEP
    const hasHidden = (): boolean => strip.entries.value.length > strip.size.value
    moreState.value = 'loading'
    try {
      await readOlderGenerations(isCurrent)
      // A refresh under way holds isReadingPage, and readNewPersons would then call readPage in
      // vain.
      await refreshing.running()
      if (!isCurrent()) return
      if (!hasHidden()) await readNewPersons(isCurrent)
      if (!isCurrent() || !hasHidden()) return
      // Cleared first, because prepareDisplay doesn't throw when it fails: ready tells afterwards
      // whether it worked. The size grows only then, say from 4 to 8.
      ready.value = false
      await prepareDisplay(size)
      if (!isCurrent()) return
      if (!ready.value) throw new Error('更多人物暂未读取')
      strip.size.value = size
      options.warmUp()
    } catch (failure) {
      if (isCurrent() && !revoke(failure)) moreState.value = 'failed'
    } finally {
      // Only 'loading' is cleared. A 'failed' from readPage or from the catch above must stay to
      // be seen.
      if (isCurrent() && moreState.value === 'loading') moreState.value = null
    }
  }

  async function readAnew(): Promise<void> {
    const isCurrent = currency.capture('active')
    // The persons were read but the preparation failed, so a new first page isn't enough: the
    // catalogue is opened again and the row prepared once more.
    const hadFailed = catalogue.ready.value && error.value !== ''
    if (!catalogue.ready.value) error.value = ''
    await readPage(false)
    if (!isCurrent()) return
    if (hadFailed) {
      isOpened = false
      return prepareDisplay()
    }
    // Not awaited when the row is shown already; the faces then come in after the refresh has
    // ended.
    const faces = askForLostFaces(isCurrent)
    if (hasFaces.value) return
    await faces
    if (isCurrent()) hasFaces.value = true
  }

  /** Also those that couldn't be read before. */
  async function askForLostFaces(isCurrent: IsCurrent): Promise<void> {
    const faces = new Map<string, Promise<void>>()
    askForFaces(strip.size.value, isCurrent, faces, (item) => item.thumbnailFailed || lacksFace(item))
    await Promise.all(faces.values())
  }

  /** Nothing that is on its way is waited for any more. */
  function stop(): void {
    moreState.value = null
    isReadingPage = false
    refreshing.forget()
    preparation.forget()
  }

  // hasFaces and error keep their values here; reset clears them too.
  function startAnew(): void {
    stop()
    isOpened = false
    ready.value = false
  }

  return {
    ready,
    hasFaces,
    error,
    moreState,
    prepareDisplay,
    askForLostFaces: (): Promise<void> => askForLostFaces(currency.capture('active')),
    stop,
    startAnew,
    refresh: async (isMore = false): Promise<void> => {
      if (isMore) return showMore()
      if (currency.client()) await refreshing.run(readAnew)
    },
    /** The wizard needs nothing read ahead. */
    isUnderWay: (): boolean => isOpened || preparation.running() !== undefined,
    reset(): void {
      startAnew()
      hasFaces.value = false
      error.value = ''
    },
  }
}
