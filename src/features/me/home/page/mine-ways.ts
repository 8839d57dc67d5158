/*
 * Decides where each wish on the me tab leads, without going there itself. The result is a page, a
 * page that needs a session, a few words to show, or null when nothing should happen. `MINE_WAYS`
 * covers what follows from the event's details alone. `productionWay` and `premiereWay` stand
 * apart because they also need a lookup of film orders or the premiere's present state.
 */
import { assetCardRoute, dramaPlayerRoute, novelReadRoute } from '@/features/consume/detail/work-routes'
import type { MineStoryItem } from '@/features/create/works/mine-stories'
import { productionPurchaseUrl, resolveProductionSourceVersionId } from '@/features/create/works/production-source'
import type { WorkItem } from '@/features/create/works/work-item'
import type { MyPremiereItem } from '@/features/launch/apply/my-premieres'
import { launchPageOf } from '@/features/launch/launch-targets'
import { activityItemRoute } from '@/features/me/activity/activity-item'
import { productionOrderUrl } from '@/features/wallet/production/story-production'
import type { FilmOf } from '@/features/wallet/production/use-story-films'
import { withQuery } from '@/lib/query'
import { describePremiere, type PremiereActionKind } from '../cards/premiere-card'
import type { MineHomeEvents } from '../mine-home-events'
import { MINE_PAGES } from '../mine-pages'

/** A page, or a few words where there is none. */
export type MineWay = { page: string; needsSession?: true } | { say: string } | null

/**
 * The mark makes the caller open the page through the session guard instead of directly.
 */
const guarded = (page: string): MineWay => ({ page, needsSession: true })
/**
 * For routes that can't always be built: a missing one turns into a message, so that the tap gets
 * an answer.
 */
const orSay = (page: string | null, words = '作品信息暂不可用'): MineWay => (page ? { page } : { say: words })

/** A story that isn't public yet opens where its cover and its texts are made. */
function ownWorkPage(work: MineStoryItem | WorkItem): string {
  // Only a novel can be a draft here. A work of any other kind goes to its card even when it has
  // no published release.
  const isDraft = work.kind === 'novel' && !work.publishedReleaseId
  return isDraft ? withQuery('/pages/create/story-info-editor', { assetId: work.assetId }) : assetCardRoute(work)
}

/** Where a wish leads that was told on the me tab. */
export const MINE_WAYS = {
  'open-add-friend': () => ({ page: MINE_PAGES.friend }),
  'open-my-qr': () => ({ page: MINE_PAGES.qr }),
  'open-relationships': (list) => ({ page: withQuery('/pages/social/relationship-center', { tab: list }) }),
  'open-profile-edit': (field) => ({ page: withQuery(MINE_PAGES.profileEdit, { field }) }),
  'open-settings': () => guarded(MINE_PAGES.settings),
  'open-help': () => guarded(MINE_PAGES.help),

  'open-my-assets': () => guarded(MINE_PAGES.assets),
  'open-my-cast-roles': () => guarded(MINE_PAGES.cast),
  'open-my-interviews': () => guarded(MINE_PAGES.interviews),
  'open-earnings': () => ({ page: MINE_PAGES.earnings }),
  'open-points': () => ({ page: MINE_PAGES.points }),
  'open-points-tasks': () => guarded(MINE_PAGES.pointsTasks),
  'open-orders': () => guarded(MINE_PAGES.orders),

  'open-history': () => ({ page: MINE_PAGES.history }),
  'open-my-comments': () => ({ page: MINE_PAGES.comments }),
  'open-activity-resource': (item) => {
    // Without a route the tap is silent, unlike `orSay`, which would tell the person something.
    const page = activityItemRoute(item)
    return page ? { page } : null
  },
  'open-promo-record': (kind) => (kind === 'sponsor' ? { page: MINE_PAGES.sponsor } : { say: '功能升级中' }),

  'open-work': (work) => ({ page: ownWorkPage(work) }),
  'read-story': (story) => orSay(novelReadRoute(story)),
  'hot-work': ({ publishedReleaseId }) => {
    // An id made only of blanks counts as missing: "  " is trimmed to an empty string and leads to
    // the message, not to a page with an empty `releaseId`.
    const releaseId = publishedReleaseId?.trim()
    return releaseId ? { page: withQuery('/pages/biz/hot-promo', { releaseId }) } : { say: '作品尚未发布' }
  },
  'watch-drama': (video) => ({ page: dramaPlayerRoute(video) ?? ownWorkPage(video) }),
  'open-premiere': (premiereId) => premierePage('my-launch-detail', premiereId),
} satisfies { [Event in keyof MineHomeEvents]?: (...details: MineHomeEvents[Event]) => MineWay }

/** A story that is being filmed leads to its order. */
export function productionWay(story: MineStoryItem, filmOf: FilmOf): MineWay {
  // The order is looked up by story and by source version, so a film made from a different version
  // of the story doesn't stand in for this one.
  const film = filmOf(story.assetId, resolveProductionSourceVersionId(story))
  // With a film the way leads to its order, without one to the purchase page. If no address can be
  // made, the default words are shown.
  return orSay(film ? productionOrderUrl(film.orderId) : productionPurchaseUrl(story))
}

function premierePage(kind: 'my-launch-detail' | 'invite-support' | 'invite-watch', premiereId: string): MineWay {
  const page = launchPageOf({ kind, premiereId })
  return page ? { page } : null
}

/** What can be done for a premiere depends on how far it is, which may have changed since its card was drawn. */
export function premiereWay(premiere: MyPremiereItem, action: Exclude<PremiereActionKind, 'enter'>): MineWay {
  const { id, dramaId } = premiere
  // The action must be the one that the premiere offers now. If a card was drawn while booking was
  // open and the premiere has since become `scheduled`, "invite-support" no longer matches
  // "invite-watch", and the result is null.
  if (describePremiere(premiere).action?.kind !== action) return null
  // The two remaining actions bear the same names as their launch pages, so the action can be
  // passed on as the page's kind.
  if (action !== 'reapply') return premierePage(action, id)
  // Applying again needs the video. Without its id the person is told so, since the action itself
  // was valid.
  return orSay(dramaId ? launchPageOf({ kind: 'conference-apply', dramaId }) : null, '作品信息暂不可用，请稍后重试')
}
