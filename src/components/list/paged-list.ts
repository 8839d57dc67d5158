import { onScopeDispose, shallowRef, type ShallowRef } from 'vue'
import { firstOfEach } from '@/lib/first-of-each'
import { readRows, type AnyFailure, type AnyPage, type CursorOf, type ItemOf, type PageAsk } from './read-rows'

type Edit<Page extends AnyPage> = (items: readonly ItemOf<Page>[]) => readonly ItemOf<Page>[]

/** The first page, or one further down. */
type Load = 'first' | 'more'

export interface PagedListOptions<Page extends AnyPage, Why extends AnyFailure, Query> {
  /** Reads one page. */
  read(ask: PageAsk<Page> & { query: Query; signal: AbortSignal }): Promise<{ ok: true; data: Page } | Why>
  keyOf(item: ItemOf<Page>): string
  /** Whose list it is: an account and its session. Nothing is read for ''. */
  owner?(): string
  /** What the list is asked for with, such as a text. */
  query?(): Query
  /** After "clear" the rows are gone. */
  judge?(why: Why): 'clear' | undefined
  /** Rows have gone between two pages, so that some may be missing. Then the list is read from its top. */
  hasMoved?(before: NoInfer<Page>, now: NoInfer<Page>): boolean
}

export interface PagedListState<Page extends AnyPage, Why extends AnyFailure = AnyFailure> {
  readonly items: readonly ItemOf<Page>[]
  readonly nextCursor: CursorOf<Page> | null
  /** The newest answer, for its other members. */
  readonly page: Page | null
  readonly running: Load | null
  readonly failed: { readonly load: Load; readonly why: Why } | null
}

export interface PagedList<Page extends AnyPage, Why extends AnyFailure = AnyFailure> {
  readonly state: Readonly<ShallowRef<PagedListState<Page, Why>>>
  /**
   * Reads as many rows as are shown, also while others are read, and changes them together: nobody loses their place. If it
   * breaks off, what it has read stands above the older rows. Like the others it tells whether the newest load worked.
   */
  refresh(): Promise<boolean>
  /** Goes before a refresh, which begins anew after it. For scrolling, too: after a failure it asks for nothing. */
  loadMore(): Promise<boolean>
  /** Does again what failed. */
  retry(): Promise<boolean>
  /** Reads what is missing or old. After a write call `refresh`: what runs may be older. */
  ensure(): Promise<boolean>
  expire(): void
  /** Changes rows here, and in an answer that is under way: what was removed doesn't come back. */
  edit(change: Edit<Page>): void
  /** Shows what is known without asking, as if it had just been read. */
  put(page: Page): void
  /** Drops what runs. The rows stay. */
  stop(): void
  clear(): void
  /** Forgets the rows if they are somebody else's. Call it at every change of session. */
  sync(): void
}

interface Run<Page extends AnyPage> {
  load: Load
  /** How many rows there should be in the end. */
  rowCount: number
  aborter: AbortController
  edits: Edit<Page>[]
  isOld: boolean
  /** The list as it was. */
  older: PagedListState<Page>
  /** What has come so far. */
  read: Page | null
}

/** Then the server may have forgotten the place below the rows, though nobody says so. */
const MOST_FAILURES = 2

/**
 * A list that comes in pages. Only its newest load changes it; each row stands once, at its first place and with its newest
 * content; and further pages belong to what the rows above them were asked for with. Where the server can't go on from the
 * last row, all rows are read from the top, and nobody has to hear of it.
 */
export function createPagedList<Page extends AnyPage, Why extends AnyFailure, Query = undefined>(
  options: PagedListOptions<Page, Why, Query>,
): PagedList<Page, Why> {
  const nothing: PagedListState<Page, Why> = { items: [], nextCursor: null, page: null, running: null, failed: null }
  const state = shallowRef(nothing)
  const owner = (): string => options.owner?.() ?? 'everybody'
  const query = (): Query => options.query?.() as Query
  const subject = (): string => JSON.stringify([owner(), query()])

  /** What the rows belong to. */
  let shown = { owner: '', subject: '' }
  let isFresh = false
  let run: Run<Page> | null = null
  /** Further rows go before it. */
  let isRefreshDue = false
  /** How often reading on from the last row has failed. */
  let failures = 0
  /** One promise for all loads that overtake each other. */
  let ended = Promise.resolve(false)
  let tellEnd: (hasWorked: boolean) => void = () => {}

  const change = (changes: Partial<PagedListState<Page, Why>>): void =>
    void (state.value = { ...state.value, ...changes })

  function forgetRows(): void {
    state.value = { ...nothing, running: state.value.running }
    isFresh = false
    failures = 0
  }

  function stop(): void {
    run?.aborter.abort()
    run = null
    isRefreshDue = false
    if (state.value.running) change({ running: null })
    tellEnd(false)
  }

  function clear(): void {
    stop()
    forgetRows()
    shown = { owner: '', subject: '' }
  }

  async function load(kind: Load, rowCount: number): Promise<boolean> {
    isRefreshDue = kind === 'more' && (isRefreshDue || run !== null)
    run?.aborter.abort()
    if (!run) ended = new Promise((resolve) => (tellEnd = resolve))
    const own: Run<Page> = {
      load: kind,
      rowCount,
      aborter: new AbortController(),
      edits: [],
      isOld: false,
      older: state.value,
      read: null,
    }
    run = own
    change({ running: kind, failed: null })
    const answer = await readFor(own)
    if (run !== own) return ended
    if (owner() !== shown.owner) {
      clear()
      return false
    }
    run = null
    const tell = tellEnd
    if (answer.ok) take(answer.data, answer.isWhole, own)
    else fail(answer, own)
    const hasWorked = answer.ok && isRefreshDue ? await refresh() : answer.ok
    tell(hasWorked)
    return hasWorked
  }

  function readFor(own: Run<Page>): ReturnType<typeof readRows<Page, Why>> {
    const [asked, { signal }] = [query(), own.aborter]
    const isAnew = own.load === 'first' || failures === MOST_FAILURES
    if (isAnew) failures = 0
    return readRows(
      {
        ...options,
        read(ask) {
          own.read = ask.before
          return options.read({ ...ask, query: asked, signal })
        },
      },
      { rowCount: own.rowCount, above: isAnew ? undefined : own.older, isWanted: () => !signal.aborted },
    )
  }

  const edited = (items: Page['items'], { edits }: Run<Page>): readonly ItemOf<Page>[] =>
    edits.reduce<readonly ItemOf<Page>[]>((rows, edit) => edit(rows), items)

  function take(page: Page, isWhole: boolean, own: Run<Page>): void {
    if (isWhole) {
      isFresh = !own.isOld
      isRefreshDue = false
    }
    failures = 0
    const nextCursor = page.nextCursor as CursorOf<Page> | null
    state.value = { items: edited(page.items, own), nextCursor, page, running: null, failed: null }
  }

  /** What a refresh has read before it broke off stands above the older rows, which still say where the list goes on. */
  function takePart(read: Page, own: Run<Page>): void {
    const { page, items } = own.older
    if (!page) return
    const withOlder = (older: Page['items']) => firstOfEach([...read.items, ...older], options.keyOf)
    change({ items: edited(withOlder(items), own), page: { ...page, items: withOlder(page.items) } })
  }

  function fail(why: Why, own: Run<Page>): void {
    if (own.load === 'more') failures += 1
    else if (own.read) takePart(own.read, own)
    const isCleared = options.judge?.(why) === 'clear'
    if (isCleared) forgetRows()
    change({ running: null, failed: { load: isCleared ? 'first' : own.load, why } })
  }

  function put(page: Page): void {
    clear()
    shown = { owner: owner(), subject: subject() }
    isFresh = true
    change({ items: page.items, nextCursor: page.nextCursor as CursorOf<Page> | null, page })
  }

  async function refresh(): Promise<boolean> {
    const wanted = { owner: owner(), subject: subject() }
    // Whoever waits for further rows gets them from the load that overtakes theirs.
    let rowCount = Math.max(state.value.items.length, run?.rowCount ?? 0)
    if (wanted.subject !== shown.subject) {
      forgetRows()
      rowCount = 0
    }
    shown = wanted
    isFresh = false
    if (wanted.owner) return load('first', rowCount)
    stop()
    return false
  }

  async function loadMore(): Promise<boolean> {
    if (run?.load === 'more') return ended
    if (subject() !== shown.subject) return refresh()
    const { nextCursor, failed } = state.value
    if (nextCursor !== null) return failed?.load !== 'more' && readMore()
    // A list without rows waits for its first page.
    return run !== null && (await ended) && loadMore()
  }

  const readMore = (): Promise<boolean> => load('more', state.value.items.length + 1)

  async function retry(): Promise<boolean> {
    if (run) return ended
    return state.value.failed?.load === 'more' && subject() === shown.subject ? readMore() : refresh()
  }

  async function ensure(): Promise<boolean> {
    if (subject() !== shown.subject) return refresh()
    if (run?.load === 'first') return ended
    return isFresh || refresh()
  }

  function expire(): void {
    isFresh = false
    if (run) run.isOld = true
  }

  function edit(changeItems: Edit<Page>): void {
    run?.edits.push(changeItems)
    change({ items: changeItems(state.value.items) })
  }

  function sync(): void {
    if (owner() !== shown.owner) clear()
  }

  onScopeDispose(stop, true)
  return {
    state,
    refresh,
    loadMore,
    retry,
    ensure,
    expire,
    edit,
    put,
    stop,
    clear,
    sync,
  }
}
