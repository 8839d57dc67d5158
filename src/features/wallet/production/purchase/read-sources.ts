import { showScopedToast } from '@/components/toast/scoped-toast'
import { fetchNovelReleaseDetail } from '@/features/consume/content/fetch-novel-release-detail'
import { listProductionSourceStories, type MineStoryItem } from '@/features/create/works/mine-stories'
import { resolveProductionSourceVersionId } from '@/features/create/works/production-source'
import { readPaymentCapability } from '../../payments/payment-route'
import type { ProductionSource } from './production-source'
import { sourceOf, type PurchaseCore, type StoryVersion } from './purchase-core'
import type { QuoteReading } from './read-quote'
import type { OrderRecovery } from './recover-orders'

const CLOSED = '暂时无法访问可承制的故事，请重试。'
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
  const merged = new Map(known.map((source) => [source.storyId, source]))
  for (const story of stories) {
    const source = toSource(story)
    if (source && (source.releaseId || !merged.has(source.storyId))) merged.set(source.storyId, source)
  }
  return [...merged.values()]
}

/** The stories that can be filmed, and the one of them that is. */
export function createSourceReading(
  core: PurchaseCore,
  requested: StoryVersion,
  recovery: OrderRecovery,
  quotes: QuoteReading,
) {
  const { state } = core
  const isRequested = (source: StoryVersion): boolean =>
    requested.storyId ? source.storyId === requested.storyId : source.versionId === requested.versionId
  const hasRequest = Boolean(requested.storyId || requested.versionId)
  /** What the server has listed since the last refresh. More may be shown, until all pages are there. */
  let listed: readonly ProductionSource[] = []

  /** Whose earlier order may have to be found. */
  function findWanted(): StoryVersion | null {
    const { lookedUp, versionId, order } = state
    if (lookedUp) return lookedUp
    if (requested.versionId) return requested
    if (versionId) return core.selected()
    const entry = order.submission?.entry
    return entry ? { versionId: entry.sourceVersionId, storyId: entry.storyId } : null
  }

  function show(stories: readonly MineStoryItem[], nextCursor: string, isFirst: boolean): void {
    const earlier = isFirst ? [] : listed.filter((source) => state.sources.includes(source))
    listed = mergeSources(earlier, stories)
    const others = state.sources.filter(({ storyId }) => listed.every((one) => one.storyId !== storyId))
    Object.assign(state, { sources: nextCursor ? [...listed, ...others] : listed, nextCursor, hasReadSources: true })
    const wanted = hasRequest ? state.sources.find(isRequested) : undefined
    state.isRequestMissing = hasRequest && !wanted
    const versionId =
      (wanted ?? sourceOf(state, state.versionId) ?? (isFirst ? findOnly() : undefined))?.versionId ?? ''
    if (versionId !== state.versionId) core.select(versionId, { keepsFound: true })
  }

  /** Where there is nothing to choose, nobody is asked. */
  function findOnly(): ProductionSource | undefined {
    const { sources, nextCursor, versionId, order, lookedUp } = state
    const isFree = !versionId && !order.submission && !lookedUp && !hasRequest && !nextCursor
    return isFree && sources.length === 1 ? sources[0] : undefined
  }

  async function readDetail(): Promise<void> {
    const releaseId = sourceOf(state, state.versionId)?.releaseId
    if (!releaseId) return
    const isCurrent = core.captureSelection()
    const reply = await fetchNovelReleaseDetail(releaseId)
    if (!isCurrent()) return
    if (reply.ok && reply.data.versionId === state.versionId) state.detail = reply.data
    else if (!reply.ok && isClosed(reply.status)) state.detail = null
  }

  async function readSelected(isRefresh = false): Promise<void> {
    if (!state.versionId) return
    void readDetail()
    await quotes.read({ isRefresh })
  }

  async function read(isRefresh: boolean, isCurrent: () => boolean): Promise<void> {
    const [capability, stories] = await Promise.all([
      // Without a network, the known capability stays. It is read once more before anything is paid.
      readPaymentCapability('production-service').catch(() => state.capability),
      listProductionSourceStories(isCurrent, {
        requestedStoryAssetId: requested.storyId,
        requestedVersionId: requested.versionId,
      }),
    ])
    if (!isCurrent()) return
    const { fundsScope } = capability
    const knownScope = state.quote?.fundsScope ?? state.capability.fundsScope
    if (knownScope && fundsScope && knownScope !== fundsScope) {
      core.forgetOrder()
      state.quote = null
    }
    if (fundsScope) state.foundOrders = state.foundOrders.filter((one) => one.fundsScope === fundsScope)
    await core.takeCapability(capability)
    if (!isCurrent()) return

    const wanted = findWanted()
    if (!stories.ok) {
      if (isClosed(stories.status)) core.startOver(CLOSED)
      else if (!wanted || !(await recovery.recover(wanted))) throw new Error(stories.message)
      return
    }
    const earlierId = state.versionId
    show(stories.data, stories.resumeCursor ?? '', true)
    const isFound = requested.storyId !== '' && !state.isRequestMissing
    const isUnlisted = wanted !== null && !isFound && !sourceOf(state, wanted.versionId)
    if (isUnlisted && (await recovery.recover(wanted))) return
    if (isCurrent()) await readSelected(isRefresh && state.versionId === earlierId)
  }

  return {
    readSelected,
    async load(): Promise<void> {
      if (state.isReadingSources || state.isReadingMore) return
      const isCurrent = core.capture()
      const isRefresh = state.hasReadSources || state.foundOrders.length > 0
      Object.assign(state, { isReadingSources: true, isOpening: !isRefresh })
      if (!isRefresh) state.error = ''
      try {
        await read(isRefresh, isCurrent)
      } catch {
        if (isCurrent() && state.hasReadSources) await quotes.read({ isRefresh: true })
        else if (isCurrent()) core.startOver('暂时无法读取可承制的故事，请重试。')
      }
      if (isCurrent()) Object.assign(state, { isReadingSources: false, isOpening: false })
    },
    async loadMore(): Promise<void> {
      const isCurrent = core.capture()
      const earlier = core.selected()
      state.isReadingMore = true
      const stories = await listProductionSourceStories(isCurrent, { cursor: state.nextCursor })
      if (!isCurrent()) return
      state.isReadingMore = false
      if (!stories.ok) {
        if (isClosed(stories.status)) core.startOver(CLOSED)
        else showScopedToast('故事加载失败，请重试', isCurrent)
        return
      }
      show(stories.data, stories.resumeCursor ?? '', false)
      if (state.versionId === earlier.versionId) return
      const hasOrder = await recovery.recover(earlier).catch(() => false)
      if (!hasOrder && isCurrent()) await readSelected()
    },
  }
}
