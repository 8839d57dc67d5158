/*
 * Turns taps on like and favourite into writes and shows a new state only once the server has
 * confirmed it. `toggle` commits the outcome to the shared engagement cache, whose subscription
 * then projects it onto the items of the feed. Pending and unread marks use one key of kind and
 * release. When a guest becomes known, `readAsKnown` marks the works in the list, and a marked
 * work is looked up when it comes on stage.
 */
import { getAccountState } from '@/features/account/account-state'
import { captureSessionCurrency } from '@/features/account/session-currency'
import { hasConsumerSession } from '@/features/account/session-guard'
import { tellFailure } from '@/features/account/tell-failure'
import { waysFromHere } from '@/platform/page-host'
import { reactive, ref, watch } from 'vue'
import { titleInMarks } from '@/lib/work-title'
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

/**
 * `isRecovered` means that the state was only looked up after an unclear tap, and nothing was
 * written.
 */
type ToggleResult = { ok: true; state: boolean; isRecovered: boolean } | { ok: false; message: string }

/** Nobody has to hear of it: the viewer tapped twice, or is somebody else by now. */
const IGNORED: ToggleResult = { ok: false, message: '' }

/** Likes and favourites. What the server doesn't confirm is looked up before anything else is claimed. */
export function createFeedEngagement(core: HomeFeedCore) {
  const { view, memory } = core
  const revision = ref(0)
  /** What has been tapped and waits for the server. */
  const pending = reactive(new Set<string>())
  /** What a guest who has become known likes among the works that were there before. It is read when a work comes on stage. */
  let unread = new Set<string>()

  function project(item: FeedItem): FeedItem {
    if (item.itemType !== 'content') return item
    // Both an unknown and an unconfirmed state in the cache fall back to what the item says, so an
    // open question never changes the heart.
    const viewerLiked = engagementCache.get(item.releaseId, 'like') ?? item.viewerLiked
    const viewerFavorited = engagementCache.get(item.releaseId, 'favorite') ?? item.viewerFavorited
    // Once an item carries the cached state it is returned as it is, so projecting again doesn't
    // count a like twice.
    if (viewerLiked === item.viewerLiked && viewerFavorited === item.viewerFavorited) return item
    // A like that nobody had read before has been counted all along.
    const isSameCount = viewerLiked === item.viewerLiked || unread.has(keyOf(item.releaseId, 'like'))
    // From 7 likes a new one gives 8 and one taken back 6; from 0 it stays 0. A null count remains
    // null.
    const step = isSameCount ? 0 : viewerLiked ? 1 : -1
    const likeCount = item.likeCount === null ? null : Math.max(0, item.likeCount + step)
    return { ...item, viewerLiked, viewerFavorited, likeCount }
  }

  const stopListening = engagementCache.subscribe(() => {
    // Changes made under another session than that of this list, or without a signed-in viewer,
    // don't touch the items.
    if (getAccountState().getSessionGeneration() !== memory.sessionGeneration || !hasConsumerSession()) return
    revision.value += 1
    view.items.value = view.items.value.map(project)
  })

  async function readOwnLikes(): Promise<void> {
    const releaseId = core.activeContentItem()?.releaseId ?? ''
    const isUnread = (kind: EngagementKind): boolean => unread.has(keyOf(releaseId, kind))
    if (!isUnread('like') && !isUnread('favorite')) return
    const isCurrent = captureSessionCurrency()
    const result = await fetchConsumptionLate(releaseId)
    if (!isCurrent() || !result.ok) return
    const { viewerLiked = false, viewerFavorited = false, likeCount } = result.data
    // A state in the cache may come from a tap during the request, so it goes before the reply.
    const newest = (kind: EngagementKind, value: boolean): boolean => engagementCache.get(releaseId, kind) ?? value
    view.items.value = view.items.value.map((item) => {
      if (item.itemType !== 'content' || item.releaseId !== releaseId) return item
      // The marks are looked at again after the wait: a tap in the meantime has removed its mark,
      // and the reply then leaves that kind alone. The server's count is taken without a step, as
      // it includes the viewer's like.
      return {
        ...item,
        ...(isUnread('like') && { viewerLiked: newest('like', viewerLiked), likeCount: likeCount ?? item.likeCount }),
        ...(isUnread('favorite') && { viewerFavorited: newest('favorite', viewerFavorited) }),
      }
    })
    // Reached only after a successful look-up, so a failed one is tried again when the work next
    // comes on stage.
    unread.delete(keyOf(releaseId, 'like'))
    unread.delete(keyOf(releaseId, 'favorite'))
  }
  const stopFollowing = watch(view.activeIndex, readOwnLikes)

  async function toggle({ releaseId }: PublicContentCard, kind: EngagementKind): Promise<ToggleResult> {
    const item = view.items.value.find((shown) => shown.itemType === 'content' && shown.releaseId === releaseId)
    if (item?.itemType !== 'content') return { ok: false, message: '作品不在当前列表中' }
    const account = getAccountState()
    const generation = account.getSessionGeneration()
    const isCurrent = (): boolean => account.getSessionGeneration() === generation
    const commit = engagementCache.begin(releaseId, kind, isCurrent)
    // The cache has refused the change, as it does for a second tap while the first is still open.
    if (!commit) return IGNORED
    const unconfirmed: ToggleResult = { ok: false, message: `暂时无法确认${NAMES[kind]}状态，请重试` }
    const pendingKey = keyOf(releaseId, kind)
    pending.add(pendingKey)
    // What they tap now is newer.
    unread.delete(pendingKey)
    try {
      const known = engagementCache.get(releaseId, kind)
      // Null means that the last change ended unconfirmed. Writing the opposite of a guess could
      // undo what the viewer wanted, so this tap only finds out the state.
      if (known === null) {
        const found = await readEngagement(releaseId, kind)
        if (!isCurrent()) return IGNORED
        if (found === null) return unconfirmed
        commit(found)
        return { ok: true, state: found, isRecovered: true }
      }
      // If the cache knows nothing, the item shown to the viewer decides what the opposite is.
      const isOn = known ?? (kind === 'like' ? item.viewerLiked : item.viewerFavorited)
      const written = await writeEngagement(releaseId, kind, !isOn)
      if (!isCurrent()) return IGNORED
      // Read only if the write didn't name the state. If this gives null too, committing it leaves
      // the question open for the next tap.
      const state = written.state ?? (await readEngagement(releaseId, kind))
      if (!isCurrent()) return IGNORED
      commit(state)
      // Counts as done only if the state is the one asked for. A like that is found to be still
      // off is reported as a failure.
      if (state === !isOn) return { ok: true, state, isRecovered: false }
      return written.message ? { ok: false, message: written.message } : unconfirmed
    } finally {
      // Runs on every way out, also after an ignored reply or an error, so neither the pending
      // mark nor the begun change stays behind.
      pending.delete(pendingKey)
      commit()
    }
  }

  async function toggleAndTell(card: PublicContentCard, kind: EngagementKind): Promise<void> {
    if (!core.requireSession(NAMES[kind])) return
    // Taken before the wait, while the viewer is still where they tapped.
    const { toast } = waysFromHere()
    const isOnStage = (): boolean => core.activeContentItem()?.releaseId === card.releaseId
    const result = await tellFailure(titleInMarks(card.title), toggle(card, kind), isOnStage)
    if (!result.ok) {
      // Beside its card the work needs no name.
      if (result.message && isOnStage()) toast({ text: result.message, isFailure: true })
      return
    }
    const { on, off, foundOff } = TOASTS[kind]
    // A state of off has two texts: one for a like taken back just now, one for a like that the
    // look-up didn't find.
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
      const releaseIds = view.items.value.map((item) => item.releaseId ?? '')
      // Replaces the marks of any earlier list. Both kinds are marked separately, so a tap on one
      // leaves the other to be read.
      unread = new Set(releaseIds.flatMap((releaseId) => [keyOf(releaseId, 'like'), keyOf(releaseId, 'favorite')]))
      void readOwnLikes()
    },
    dispose(): void {
      stopListening()
      stopFollowing()
    },
  }
}

const keyOf = (releaseId: string, kind: EngagementKind): string => `${kind}:${releaseId}`
