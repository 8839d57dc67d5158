/*
 * Turns a catalogue work into what the feed shows of it: describeCard builds the public card,
 * taking its cover from coverOf, and countsOf works out the figures. Both read the world at the
 * moment of the call, so a changed account or a new like shows in the next reply. Neither of them
 * changes the world.
 */
import type { PublicContentCard } from '@/features/consume/content/public-content-card'
import { MEDIA_ORIGIN } from '../../dev/media-places'
import { countComments } from '../kept-comments'
import type { World } from '../world'
import type { Work } from './work'
import { ownerIdOf } from './works'

export const stillAddress = (name: string): string => `${MEDIA_ORIGIN}/stills/${name}.jpg`

export function describeCard(world: World, work: Work): PublicContentCard {
  const { releaseId, kind, title, subtitle, tags } = work
  const ownerUserId = ownerIdOf(work)
  // When the account is gone, the card keeps the owner's id but gets a stock name and no avatar.
  const owner = world.accounts.get(ownerUserId)
  return {
    releaseId,
    title,
    subtitle,
    tags,
    ownerUserId,
    contentKind: kind,
    ...coverOf(work),
    ownerDisplayName: owner?.name ?? '已注销用户',
    ownerAvatarUrl: owner?.avatarUrl ?? null,
    accessPolicy: kind === 'novel' && work.shareToken ? 'private' : 'public',
    lifecycle: 'published',
    availability: 'available',
    ...(kind === 'promo_video' && { showAiLabel: true }),
    filingNumber: (kind === 'drama' && work.filingNumber) || null,
  }
}

function coverOf(work: Work): Pick<PublicContentCard, 'coverUrl' | 'coverMediaId' | 'coverSource'> {
  const { kind, cover } = work
  if (!cover) return { coverUrl: null, coverMediaId: null, coverSource: '' }
  // A cover is either an object with its own address or the name of a still, which then serves as
  // media id too.
  if (typeof cover === 'object') return { coverUrl: cover.url, coverMediaId: cover.mediaId, coverSource: cover.source }
  return { coverUrl: stillAddress(cover), coverMediaId: cover, coverSource: kind === 'promo_video' ? 'ai' : 'upload' }
}

/** Of a thousand who watch, so many do more. */
const PER_THOUSAND = { likeCount: 61, favoriteCount: 23, shareCount: 7 }

type Counts = Record<keyof typeof PER_THOUSAND | 'commentCount' | 'playCount', number>

export function countsOf(world: World, { releaseId, views, title }: Work): Counts {
  // Longer titles are talked about more. It only keeps the figures from looking calculated.
  const warmth = 0.8 + (title.length % 7) / 10
  // A title of 5 characters has a warmth of 0.8 + 0.5 = 1.3, so 40,000 views make 40,000 * 61 *
  // 1.3 / 1000 = 3172 likes.
  const count = (perThousand: number): number => Math.round((views * perThousand * warmth) / 1000)
  // The space is part of the match: without it, an id that is the tail of a longer one would be
  // given that one's marks too.
  const marksIn = (marks: Set<string>): number => [...marks].filter((mark) => mark.endsWith(` ${releaseId}`)).length
  return {
    playCount: views + [...world.qualifiedViews.values()].filter((viewed) => viewed === releaseId).length,
    likeCount: count(PER_THOUSAND.likeCount) + marksIn(world.likes),
    favoriteCount: count(PER_THOUSAND.favoriteCount) + marksIn(world.favorites),
    shareCount: count(PER_THOUSAND.shareCount) + marksIn(world.shares),
    commentCount: countComments(world, releaseId),
  }
}
