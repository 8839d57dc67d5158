import { getAccountState } from '@/features/account/account-state'
import { captureSessionCurrency } from '@/features/account/session-currency'
import { hasConsumerSession } from '@/features/account/session-guard'
import { waysFromHere } from '@/platform/page-host'
import { reactive, ref, watch } from 'vue'
import { engagementCache, type EngagementKind } from '../../content/engagement-cache'
import { readEngagement, writeEngagement } from '../../content/engagement-state'
import type { FeedItem } from '../../content/feed-item'
import { fetchConsumptionLate } from '../../content/late-consumption'
import type { PublicContentCard } from '../../content/public-content-card'
import type { HomeFeedCore } from './home-feed-core'

const NAMES: Record<EngagementKind, string> = { like: '点赞', favorite: '收藏' }
const TOASTS: Record<EngagementKind, { on: string; off: string; foundOff: string }> = {
  like: { on: '已点赞', off: '已取消点赞', foundOff: '当前未点赞' },
  favorite: { on: '已收藏', off: '已取消收藏', foundOff: '当前未收藏' },
}

type ToggleResult =
  | { ok: true; state: boolean; isRecovered: boolean }
  /** "ignored" tells nobody: the viewer tapped twice, or is somebody else by now. */
  | { ok: false; message: string; isIgnored: boolean }

/** Likes and favourites. What the server doesn't confirm is looked up before anything else is claimed. */
export function createFeedEngagement(core: HomeFeedCore) {
  const { view, memory } = core
  const revision = ref(0)
  /** What has been tapped and waits for the server. */
  const pending = reactive(new Set<string>())

  function project(item: FeedItem): FeedItem {
    if (item.itemType !== 'content') return item
    const viewerLiked = engagementCache.get(item.releaseId, 'like') ?? item.viewerLiked
    const viewerFavorited = engagementCache.get(item.releaseId, 'favorite') ?? item.viewerFavorited
    if (viewerLiked === item.viewerLiked && viewerFavorited === item.viewerFavorited) return item
    const step = viewerLiked === item.viewerLiked ? 0 : viewerLiked ? 1 : -1
    const likeCount = item.likeCount === null ? null : Math.max(0, item.likeCount + step)
    return { ...item, viewerLiked, viewerFavorited, likeCount }
  }

  const stopListening = engagementCache.subscribe(() => {
    if (getAccountState().getSessionGeneration() !== memory.sessionGeneration || !hasConsumerSession()) return
    revision.value += 1
    view.items.value = view.items.value.map(project)
  })

  /** Works that were loaded for a guest who has become known since. Each learns their likes when it comes on stage. */
  let loadedForGuest = new Set<string>()

  async function readOwnLikes(): Promise<void> {
    const releaseId = core.activeContentItem()?.releaseId ?? ''
    if (!loadedForGuest.delete(releaseId)) return
    const isCurrent = captureSessionCurrency()
    const result = await fetchConsumptionLate(releaseId)
    if (!isCurrent()) return
    if (!result.ok) return void loadedForGuest.add(releaseId)
    view.items.value = view.items.value.map((item) => {
      if (item.itemType !== 'content' || item.releaseId !== releaseId) return item
      // What they have tapped meanwhile is newer. The number of likes has counted theirs all along.
      const isTapped = (kind: EngagementKind): boolean => engagementCache.get(releaseId, kind) !== undefined
      const { viewerLiked = false, viewerFavorited = false } = result.data
      return {
        ...item,
        viewerLiked: isTapped('like') ? item.viewerLiked : viewerLiked,
        viewerFavorited: isTapped('favorite') ? item.viewerFavorited : viewerFavorited,
      }
    })
  }
  const stopFollowing = watch(view.activeIndex, readOwnLikes)

  async function toggle({ releaseId }: PublicContentCard, kind: EngagementKind): Promise<ToggleResult> {
    const item = view.items.value.find((shown) => shown.itemType === 'content' && shown.releaseId === releaseId)
    if (item?.itemType !== 'content') return { ok: false, message: '作品不在当前列表中', isIgnored: false }
    const account = getAccountState()
    const generation = account.getSessionGeneration()
    const isCurrent = (): boolean => account.getSessionGeneration() === generation
    const commit = engagementCache.begin(releaseId, kind, isCurrent)
    if (!commit) return { ok: false, message: '操作处理中', isIgnored: true }
    const unconfirmed = (isIgnored = false): ToggleResult => ({
      ok: false,
      message: `暂时无法确认${NAMES[kind]}状态，请重试`,
      isIgnored,
    })
    const pendingKey = keyOf(releaseId, kind)
    pending.add(pendingKey)
    try {
      const known = engagementCache.get(releaseId, kind)
      if (known === null) {
        const found = await readEngagement(releaseId, kind)
        if (!isCurrent()) return unconfirmed(true)
        if (found === null) return unconfirmed()
        commit(found)
        return { ok: true, state: found, isRecovered: true }
      }
      const isOn = known ?? (kind === 'like' ? item.viewerLiked : item.viewerFavorited)
      const written = await writeEngagement(releaseId, kind, !isOn)
      if (!isCurrent()) return unconfirmed(true)
      const state = written.state ?? (await readEngagement(releaseId, kind))
      if (!isCurrent()) return unconfirmed(true)
      commit(state)
      if (state === !isOn) return { ok: true, state, isRecovered: false }
      return written.message ? { ok: false, message: written.message, isIgnored: false } : unconfirmed()
    } finally {
      pending.delete(pendingKey)
      commit()
    }
  }

  async function toggleAndTell(card: PublicContentCard, kind: EngagementKind): Promise<void> {
    if (!core.requireSession(NAMES[kind])) return
    const { toast } = waysFromHere()
    const result = await toggle(card, kind)
    if (!result.ok) {
      if (!result.isIgnored) toast({ text: result.message, about: `《${card.title}》` })
      return
    }
    const { on, off, foundOff } = TOASTS[kind]
    toast({ text: result.state ? on : result.isRecovered ? foundOff : off })
  }

  return {
    project,
    like: (card: PublicContentCard) => toggleAndTell(card, 'like'),
    favorite: (card: PublicContentCard) => toggleAndTell(card, 'favorite'),
    interactionUnconfirmed(releaseId: string, kind: EngagementKind): boolean {
      // Read, so that components are drawn again with every change.
      return revision.value >= 0 && engagementCache.get(releaseId, kind) === null
    },
    interactionPending: (releaseId: string, kind: EngagementKind): boolean => pending.has(keyOf(releaseId, kind)),
    /** A guest has become known, and their list stays. */
    readAsKnown(): void {
      loadedForGuest = new Set(view.items.value.map(({ releaseId }) => releaseId ?? ''))
      void readOwnLikes()
    },
    dispose(): void {
      stopListening()
      stopFollowing()
    },
  }
}

const keyOf = (releaseId: string, kind: EngagementKind): string => `${kind}:${releaseId}`
