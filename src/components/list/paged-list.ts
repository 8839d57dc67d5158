import { onScopeDispose, shallowRef, type ShallowRef } from 'vue'

interface AnyPage {
  readonly items: readonly unknown[]
  readonly nextCursor: unknown
}
interface AnyFailure {
  readonly ok: false
}
type ItemOf<Page extends AnyPage> = Page['items'][number]
type CursorOf<Page extends AnyPage> = NonNullable<Page['nextCursor']>
type Edit<Page extends AnyPage> = (items: readonly ItemOf<Page>[]) => readonly ItemOf<Page>[]

/** The first page, or one further down. */
type Load = 'first' | 'more'

export interface PagedListOptions<Page extends AnyPage, Why extends AnyFailure, Query> {
  /** `cursor` is null for the first page. */
  read(ask: {
    cursor: CursorOf<Page> | null
    query: Query
    signal: AbortSignal
  }): Promise<{ ok: true; data: Page } | Why>
  keyOf(item: ItemOf<Page>): string
  /** Whose list it is: an account and its session. Nothing is read for ''. */
  owner?(): string
  /** What the list is asked for with, such as a text. */
  query?(): Query
  /** After "clear" the rows are gone; after "restart" only the first page can be asked for. */
  judge?(why: Why): 'clear' | 'restart' | undefined
  /** Whether the rows below the first page may stay when it was read again. */
  joins?(before: Page, now: Page): boolean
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
  /** Reads the first page, also while another one is read. Like the others it tells whether the newest load worked. */
  refresh(): Promise<boolean>
  /** Reads all rows that are shown once more, also those of further pages, and changes them together: nobody loses their place. */
  reread(): Promise<boolean>
  /** For scrolling, too: after a failure it asks for nothing. */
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
  aborter: AbortController
  edits: Edit<Page>[]
  isOld: boolean
}

/**
 * A list that comes in pages. Only its newest load changes it; each row stands once, at its first place and with its newest
 * content; and further pages belong to what the rows above them were asked for with.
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
  let firstPage: Page | null = null
  let isFresh = false
  let run: Run<Page> | null = null
  /** One promise for all loads that overtake each other. */
  let ended = Promise.resolve(false)
  let tellEnd: (hasWorked: boolean) => void = () => {}

  const change = (changes: Partial<PagedListState<Page, Why>>): void =>
    void (state.value = { ...state.value, ...changes })

  function forgetRows(): void {
    state.value = { ...nothing, running: state.value.running }
    firstPage = null
    isFresh = false
  }

  function stop(): void {
    run?.aborter.abort()
    run = null
    if (state.value.running) change({ running: null })
    tellEnd(false)
  }

  function clear(): void {
    stop()
    forgetRows()
    shown = { owner: '', subject: '' }
  }

  async function load(kind: Load, rowCount = 0): Promise<boolean> {
    run?.aborter.abort()
    if (!run) ended = new Promise((resolve) => (tellEnd = resolve))
    const own: Run<Page> = { load: kind, aborter: new AbortController(), edits: [], isOld: false }
    run = own
    const cursor = kind === 'more' ? state.value.nextCursor : null
    change({ running: kind, failed: null })
    const answer = await readRows(rowCount, cursor, own.aborter.signal)
    if (run !== own) return ended
    if (owner() !== shown.owner) {
      clear()
      return false
    }
    run = null
    if (answer.ok) take(answer.data, own)
    else fail(answer, kind)
    tellEnd(answer.ok)
    return answer.ok
  }

  async function readRows(rowCount: number, start: CursorOf<Page> | null, signal: AbortSignal) {
    const read = (cursor: CursorOf<Page> | null) => options.read({ cursor, query: query(), signal })
    let answer = await read(start)
    while (answer.ok && answer.data.nextCursor !== null && answer.data.items.length < rowCount && !signal.aborted) {
      const { items, nextCursor } = answer.data
      const next = await read(nextCursor as CursorOf<Page>)
      answer = next.ok ? { ok: true, data: { ...next.data, items: [...items, ...next.data.items] } } : next
    }
    return answer
  }

  function take(page: Page, { load: kind, edits, isOld }: Run<Page>): void {
    const { items: known, nextCursor: knownCursor } = state.value
    const added = edits.reduce<readonly ItemOf<Page>[]>((items, edit) => edit(items), page.items)
    const isJoined = kind === 'first' && firstPage !== null && options.joins?.(firstPage, page) === true
    // What has left the first page isn't one of the rows below it.
    const above = new Set(isJoined ? [...(firstPage?.items ?? []), ...added].map(options.keyOf) : [])
    const below = isJoined ? known.filter((item) => !above.has(options.keyOf(item))) : []
    const rows = new Map<string, ItemOf<Page>>()
    for (const item of [...(kind === 'more' ? known : []), ...added, ...below]) rows.set(options.keyOf(item), item)
    if (kind === 'first') {
      firstPage = page
      isFresh = !isOld
    }
    const nextCursor = isJoined ? knownCursor : (page.nextCursor as CursorOf<Page> | null)
    state.value = { items: [...rows.values()], nextCursor, page, running: null, failed: null }
  }

  function fail(why: Why, kind: Load): void {
    const verdict = options.judge?.(why)
    if (verdict === 'clear') forgetRows()
    if (verdict === 'restart') {
      firstPage = null
      change({ nextCursor: null })
    }
    change({ running: null, failed: { load: verdict === 'clear' ? 'first' : kind, why } })
  }

  function put(page: Page): void {
    clear()
    shown = { owner: owner(), subject: subject() }
    firstPage = page
    isFresh = true
    change({ items: page.items, nextCursor: page.nextCursor as CursorOf<Page> | null, page })
  }

  async function refresh(rowCount = 0): Promise<boolean> {
    const wanted = { owner: owner(), subject: subject() }
    if (wanted.subject !== shown.subject) forgetRows()
    shown = wanted
    isFresh = false
    if (wanted.owner) return load('first', rowCount)
    stop()
    return false
  }

  async function loadMore(): Promise<boolean> {
    if (run) return run.load === 'more' ? ended : (await ended) && loadMore()
    if (subject() !== shown.subject) return refresh()
    return state.value.nextCursor !== null && state.value.failed?.load !== 'more' && load('more')
  }

  async function retry(): Promise<boolean> {
    if (run) return ended
    const { failed, nextCursor } = state.value
    const isNext = failed?.load === 'more' && nextCursor !== null && subject() === shown.subject
    return isNext ? load('more') : refresh()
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
    refresh: () => refresh(),
    reread: () => refresh(state.value.items.length),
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
