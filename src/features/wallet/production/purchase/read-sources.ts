/*
 * Lists the stories that can be filmed, settles which one is selected, and has its detail and
 * quote read. Opening and refreshing read the payment capability together with the list, then look
 * for the earlier order of a wanted version that isn't listed, and otherwise go on to the quote. A
 * further page goes through the same `show`, so it can change the selection as well. The `listing`
 * field of the shared state tells which read is running, and `load` does nothing unless it is
 * 'idle'.
 */
import { readOn } from '@/components/list/read-rows'
import { showScopedToast } from '@/components/toast/scoped-toast'
import { fetchNovelReleaseDetail } from '@/features/consume/content/fetch-novel-release-detail'
import {
  listProductionSourceStories,
  type MineStoryItem,
  type ProductionStories,
} from '@/features/create/works/mine-stories'
import { resolveProductionSourceVersionId } from '@/features/create/works/production-source'
import { readPaymentCapability } from '../../payments/payment-route'
import type { ProductionSource } from './production-source'
import type { PurchaseCore } from './purchase-core'
import { sourceOf, type PurchaseOf, type StoryVersion } from './purchase-record'
import type { QuoteReading } from './read-quote'
import type { OrderRecovery } from './recover-orders'

const CLOSED = '暂时无法访问可承制的故事，请重试。'
/**
 * A failure without a status counts as 0, so a lost connection isn't taken for a refusal.
 */
const isClosed = (status?: number | null): boolean => [401, 403, 404].includes(status ?? 0)

function toSource(story: MineStoryItem): ProductionSource | null {
  const versionId = resolveProductionSourceVersionId(story)
  const { assetId: storyId, title, publishedReleaseId: releaseId, coverUrl, coverMediaId } = story
  return versionId ? { storyId, versionId, title, releaseId, coverUrl, coverMediaId } : null
}

/** Adds a page. Of a story that comes twice the newer one counts, unless only the older one is published. */
export function mergeSources(
  known: readonly ProductionSource[],
  stories: readonly MineStoryItem[],
): readonly ProductionSource[] {
  // A Map keeps the place of a key whose value is replaced. If b comes again after a and b, it
  // stays second, and the list doesn't jump under its reader.
  const merged = new Map(known.map((source) => [source.storyId, source]))
  for (const story of stories) {
    const source = toSource(story)
    if (source && (source.releaseId || !merged.has(source.storyId))) merged.set(source.storyId, source)
  }
  return [...merged.values()]
}

interface StoriesPage {
  items: readonly MineStoryItem[]
  nextCursor: string | null
}
type StoriesFailure = Extract<ProductionStories, { ok: false }>

/** The stories that can be filmed, and the one of them that is. */
export function createSourceReading(
  core: PurchaseCore,
  requested: StoryVersion,
  recovery: OrderRecovery,
  quotes: QuoteReading,
) {
  const state: PurchaseOf<'listing' | 'detail'> = core.state
  // A requested story is matched by its id alone, so it is found even when its version has changed
  // since the link was made. The version counts only when no story is named.
  const isRequested = (source: StoryVersion): boolean =>
    requested.storyId ? source.storyId === requested.storyId : source.versionId === requested.versionId
  const hasRequest = Boolean(requested.storyId || requested.versionId)
  /** What the server has listed since the last refresh. More may be shown, until all pages are there. */
  let listed: readonly ProductionSource[] = []

  /** Those that follow at `cursor`; for null as many as are shown, or the requested one alone. */
  const readStories = (cursor: string | null, isWanted: () => boolean) =>
    readOn<StoriesPage, StoriesFailure>(
      {
        keyOf: ({ assetId }) => assetId,
        async read({ cursor: place }) {
          const stories = await listProductionSourceStories(isWanted, {
            cursor: place ?? undefined,
            requestedStoryAssetId: requested.storyId,
            requestedVersionId: requested.versionId,
          })
          if (!stories.ok) return stories
          return { ok: true, data: { items: stories.data, nextCursor: stories.resumeCursor ?? null } }
        },
      },
      { cursor, shownCount: state.sources.length, isWanted },
    )

  /** Whose earlier order may have to be found. */
  function findWanted(): StoryVersion | null {
    // The first that applies wins: a version whose orders are being looked up, the requested one,
    // the selected one, and last that of the stored wish, which can outlive the selection.
    if (state.lookedUp) return state.lookedUp
    if (requested.versionId) return requested
    if (state.versionId !== null) return core.selected()
    const entry = state.wish?.entry
    return entry ? { versionId: entry.sourceVersionId, storyId: entry.storyId } : null
  }

  function show(stories: readonly MineStoryItem[], nextCursor: string | null, isFirst: boolean): void {
    // A source that is no longer in `state.sources` is left out, so a version removed since the
    // last page doesn't return through the merge.
    const earlier = isFirst ? [] : listed.filter((source) => state.sources.includes(source))
    listed = mergeSources(earlier, stories)
    // Stories that were shown but haven't been listed again yet stay at the end while more pages
    // follow. With a, b and c shown, a refresh that brings a and b gives a, b, c if there is a
    // cursor, and a, b if there is none.
    const others = state.sources.filter(({ storyId }) => listed.every((one) => one.storyId !== storyId))
    const sources = nextCursor === null ? listed : [...listed, ...others]
    const wanted = hasRequest ? sources.find(isRequested) : undefined
    core.showSources({ sources, nextCursor, isRequestMissing: hasRequest && !wanted })
    const chosen = wanted ?? sourceOf(state, state.versionId) ?? (isFirst ? findOnly() : undefined)
    // When neither the request nor the old selection is in the list, this becomes null and the
    // selection is cleared.
    const versionId = chosen?.versionId ?? null
    if (versionId !== state.versionId) core.select(versionId, { keepsFound: true })
  }

  /** Where there is nothing to choose, nobody is asked. */
  function findOnly(): ProductionSource | undefined {
    const { sources, nextCursor, versionId, wish, lookedUp } = state
    const isOpen = versionId === null && !wish && !lookedUp && !hasRequest
    // A remaining cursor may still bring a second story, so a single one is chosen only when the
    // list is complete.
    return isOpen && nextCursor === null && sources.length === 1 ? sources[0] : undefined
  }

  async function readDetail(): Promise<void> {
    const releaseId = sourceOf(state, state.versionId)?.releaseId
    if (!releaseId) return
    const isCurrent = core.captureSelection()
    const reply = await fetchNovelReleaseDetail(releaseId)
    if (!isCurrent()) return
    // A release that holds another version than the selected one is ignored. Of the failures only
    // 401, 403 and 404 take the shown detail away.
    if (reply.ok && reply.data.versionId === state.versionId) state.detail = reply.data
    else if (!reply.ok && isClosed(reply.status)) state.detail = null
  }

  async function readSelected(isRefresh = false): Promise<void> {
    if (state.versionId === null) return
    // The quote doesn't wait for the detail, which has its own check of the selection.
    void readDetail()
    await quotes.read({ isRefresh })
  }

  async function read(isRefresh: boolean, isCurrent: () => boolean): Promise<void> {
    const [capability, stories] = await Promise.all([
      // Without a network, the known capability stays. It is read once more before anything is paid.
      readPaymentCapability('production-service').catch(() => state.capability),
      readStories(null, isCurrent),
    ])
    if (!isCurrent()) return
    const { fundsScope } = capability
    const knownScope = state.quote?.fundsScope ?? state.capability.fundsScope
    // Both scopes must be known before this counts as a change of funds. A quote for 'sandbox' and
    // a capability of 'real' drop the order and the quote, while null on either side drops
    // nothing. The comparison needs the old capability, so it comes before `takeCapability`.
    if (knownScope && fundsScope && knownScope !== fundsScope) {
      core.forgetOrder()
      core.dropQuote()
    }
    if (fundsScope) recovery.keepFoundIn(fundsScope)
    await core.takeCapability(capability)
    if (!isCurrent()) return

    // Taken before `show`, which may select another version or none.
    const wanted = findWanted()
    if (!stories.ok) {
      // Without a list an earlier order may still be shown. If there is none, the error goes to
      // `load`, which decides what can stay on the page.
      if (isClosed(stories.status)) core.startOver(CLOSED)
      else if (!wanted || !(await recovery.recover(wanted))) throw new Error(stories.message)
      return
    }
    const earlierId = state.versionId
    show(stories.data.items, stories.data.nextCursor, true)
    const isFound = requested.storyId !== '' && !state.isRequestMissing
    // The quote reading looks for the order of a selected version by itself. One that isn't listed
    // never gets there, so its order has to be looked for here.
    const isUnlisted = wanted !== null && !isFound && !sourceOf(state, wanted.versionId)
    if (isUnlisted && (await recovery.recover(wanted))) return
    // The read is a silent refresh only if the version is still the same. For a newly selected one
    // the page shows that it is loading.
    if (isCurrent()) await readSelected(isRefresh && state.versionId === earlierId)
  }

  return {
    readSelected,
    async load(): Promise<void> {
      if (state.listing !== 'idle') return
      const isCurrent = core.capture()
      // Found orders count as something to keep, even if no list has been read yet.
      const isRefresh = state.hasReadSources || state.foundOrders.length > 0
      state.listing = isRefresh ? 'refreshing' : 'opening'
      if (!isRefresh) core.clearNotice()
      try {
        await read(isRefresh, isCurrent)
      } catch {
        // Once a list has been read, a failed refresh keeps it and only asks for the price again.
        if (isCurrent() && state.hasReadSources) await quotes.read({ isRefresh: true })
        else if (isCurrent()) core.startOver('暂时无法读取可承制的故事，请重试。')
      }
      if (isCurrent()) state.listing = 'idle'
    },
    async loadMore(): Promise<void> {
      const isCurrent = core.capture()
      const earlier = core.selected()
      state.listing = 'more'
      const stories = await readStories(state.nextCursor, isCurrent)
      if (!isCurrent()) return
      state.listing = 'idle'
      if (!stories.ok) {
        if (isClosed(stories.status)) core.startOver(CLOSED)
        else showScopedToast('故事加载失败，请重试', isCurrent)
        return
      }
      // A reply marked `isWhole` is treated as a first page: it replaces what was listed instead
      // of adding to it.
      show(stories.data.items, stories.data.nextCursor, stories.isWhole)
      if (core.selected()?.versionId === earlier?.versionId) return
      // The new page has changed the selection, so an order of the former one is looked for first.
      // A failed search counts as no order, and the new selection gets its quote.
      const hasOrder = earlier !== null && (await recovery.recover(earlier).catch(() => false))
      if (!hasOrder && isCurrent()) await readSelected()
    },
  }
}
