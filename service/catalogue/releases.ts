/*
 * Answers requests for a single release: its details, a trailer's preview, the playback of an
 * episode, and the likes and favorites put on it. The detail route finds the work, asks for the
 * session and builds a common reply, to which a novel adds its own part. Likes and favorites are
 * kept in the world as marks of the form "userId releaseId", which the detail reply reads and the
 * two POST routes write. Failed lookups leave as a thrown Refusal, so the code after them can
 * count on having a work.
 */
import type { PublicContentCard } from '@/features/consume/content/public-content-card'
import type { ConsumptionCapability, ReleaseConsumption } from '@/features/consume/content/release-consumption'
import { Refusal, success } from '../replies'
import { signedIn, type Call, type Routes } from '../router'
import { findPublicWork } from '../creation/dramas/dramas'
import { findSession } from '../sessions'
import { notifyOfWork } from '../social/notifications/notices'
import type { World } from '../world'
import { countsOf, describeCard } from './cards'
import { describePlayback } from './descriptors'
import { describePreview } from './entries'
import { episodesOf } from './videos'
import type { Drama, Story, Work } from './work'
import { adaptationOf, describeWish } from './wishes'
import { findWork, ownerIdOf, requireWork } from './works'

/**
 * The card and the chapter count exist only in the ready state, so a reader must check the state
 * first. Unbound means that the work names no story, unavailable that the named one wasn't found
 * as a novel.
 */
type StoryReply =
  | { state: 'ready'; card: PublicContentCard; chapterCount: number }
  | { state: 'unavailable'; reason: 'unpublished' }
  | { state: 'unbound' }

type ReleaseReply = Omit<ReleaseConsumption, 'card' | 'capability' | 'originalStory'> & {
  releaseId: string
  publicContentCard: PublicContentCard
  consumptionCapability: ConsumptionCapability
  isOwn: boolean
  originalStory?: StoryReply
}

function describeRelease(world: World, work: Work, viewerId?: string): ReleaseReply {
  const { releaseId, kind, publishedAt } = work
  const componentIds = partsOf(work)
  // Without a viewer this begins with "undefined", which does no harm because the mark is looked
  // up only when viewerId is set. The format must stay the same as in answerMark.
  const mark = `${viewerId} ${releaseId}`
  return {
    releaseId,
    publishedAt,
    ...countsOf(world, work),
    publicContentCard: describeCard(world, work),
    isOwn: viewerId === ownerIdOf(work),
    ...(viewerId && { viewerLiked: world.likes.has(mark), viewerFavorited: world.favorites.has(mark) }),
    consumptionCapability: { kind, state: 'ready', reasonCode: null, componentIds, episodeCount: componentIds.length },
    ...(kind !== 'novel' && { originalStory: describeOriginal(world, work) }),
  }
}

/**
 * The ids of what can be opened one by one. A novel of three chapters gives its releaseId with
 * -c1, -c2 and -c3, and a trailer gives none. The length of this list is also sent as
 * episodeCount, even for chapters.
 */
function partsOf(work: Work): string[] {
  if (work.kind === 'drama') return episodesOf(work).map(({ episodeId }) => episodeId)
  if (work.kind === 'promo_video') return []
  return Array.from({ length: work.chapterCount }, (_, index) => `${work.releaseId}-c${index + 1}`)
}

function describeOriginal(world: World, work: Exclude<Work, Story>): StoryReply {
  if (!work.storyId) return { state: 'unbound' }
  const story = findWork(world, work.storyId)
  // Covers both an id that leads to nothing and one that leads to another kind of work.
  if (story?.kind !== 'novel') return { state: 'unavailable', reason: 'unpublished' }
  return { state: 'ready', card: describeCard(world, story), chapterCount: story.chapterCount }
}

/** What only stories have. */
function describeStory(world: World, story: Story, viewerId?: string) {
  // The reply holds viewer: null for somebody who isn't signed in, so wished and favorited are
  // worked out but not sent then.
  const { releaseId, chapterCount, wordCount } = story
  const drama = adaptationOf(story)
  const { wished, wishCount } = describeWish(world, story, viewerId)
  const favorited = world.favorites.has(`${viewerId} ${releaseId}`)
  const { playCount, shareCount } = countsOf(world, story)
  return {
    versionId: `${releaseId}-v1`,
    novelDetail: {
      chapterCount,
      wordCount,
      viewCount: playCount,
      shareCount,
      engagement: { wishCount, viewer: viewerId ? { wished, favorited } : null },
      adaptation: drama
        ? { state: 'adapted', dramaReleaseId: drama.releaseId }
        : { state: 'wishable', dramaReleaseId: null },
    },
  }
}

/** Its author may have taken it down. */
function requirePublicWork(world: World, releaseId?: string): Work {
  // An unknown id is refused by requireWork, and a work that isn't public by the check below. Both
  // give the same code and text, so the caller can't tell the two apart.
  const work = findPublicWork(world, requireWork(world, releaseId))
  if (!work) throw new Refusal(404, 'release_not_found', '作品不存在或已下架')
  return work
}

function answerEpisode(call: Call): Response {
  const { world, request, params } = call
  const work = requirePublicWork(world, params.releaseId)
  // False for a work that isn't a drama and undefined for an unknown episode; both end in the same
  // refusal.
  const episode = work.kind === 'drama' && findEpisode(work, params.episodeId)
  if (!episode) throw new Refusal(404, 'episode_not_found', '这一集不存在')
  // Any valid session counts as rewarded here; nothing else is asked of the viewer.
  const isRewarded = Boolean(findSession(world, request))
  return success(
    describePlayback(world, { video: episode, episode, purpose: 'full_episode', protocol: 'hls', isRewarded }),
  )
}

const findEpisode = (drama: Drama, wanted?: string) => episodesOf(drama).find(({ episodeId }) => episodeId === wanted)

/** Keeps or takes away a mark that somebody puts on a work. */
const answerMark = (kind: 'likes' | 'favorites') =>
  signedIn(({ world, account, body }) => {
    // A missing releaseId turns into the text "undefined", which finds no work and is refused with
    // 404.
    const { releaseId } = requireWork(world, String(body.releaseId))
    if (typeof body.enabled !== 'boolean') throw new Refusal(400, 'validation_error')
    const mark = `${account.userId} ${releaseId}`
    // This has to come before the mark is added, or it would look like an old one. Enabling a mark
    // twice therefore sends one notice, but taking it away and setting it again sends another.
    if (body.enabled && !world[kind].has(mark)) {
      notifyOfWork(world, kind === 'likes' ? 'like' : 'favorite', account.userId, releaseId)
    }
    if (body.enabled) world[kind].add(mark)
    else world[kind].delete(mark)
    // The same three parts, kind, user and release, make the interactionId in the collections, so
    // a client can match both.
    return success({ interactionId: `${kind} ${mark}`, releaseId, state: body.enabled ? 'enabled' : 'disabled' })
  })

export const releaseRoutes: Routes = {
  'GET /api/v1/releases/:releaseId': (call) => {
    const { world, request, params } = call
    const work = requirePublicWork(world, params.releaseId)
    const viewerId = findSession(world, request)?.userId
    const release = describeRelease(world, work, viewerId)
    return success(work.kind === 'novel' ? { ...release, ...describeStory(world, work, viewerId) } : release)
  },
  'GET /api/v1/releases/:releaseId/promo-preview': ({ world, params }) => {
    const work = requireWork(world, params.releaseId)
    if (work.kind !== 'promo_video') throw new Refusal(404, 'preview_not_found')
    return success(describePreview(world, work, false))
  },
  'GET /api/v1/releases/:releaseId/episodes/:episodeId/playback-descriptor': answerEpisode,

  'POST /api/v1/likes': answerMark('likes'),
  'POST /api/v1/favorites': answerMark('favorites'),
}
