/*
 * Turns a parsed share link into the texts, picture, route and stats of its card.
 * resolveShareContent picks a resolver by the kind of the link; most resolvers ask
 * shareConnections, whose members may not be there yet. A resolver returns just the fields that it
 * knows, and the defaults of the link fill the rest. Undefined or a rejection leads to FALLBACK,
 * so callers get a complete card either way.
 */
import { DEFAULT_WECHAT_SHARE_IMAGE_URL } from '@/lib/share-url'
import { withQuery } from '@/lib/query'
import { fetchPremiereLiveShare } from './premiere-live-share'
import { defaultShareStats, formatShareCount, PROMO_SHARE_CAPTION, type ShareStat } from './share-caption'
import { shareConnections, type SharedReleaseCard } from './share-connections'
import type { ShareKindLabel } from './share-kinds'
import { SHARE_LINK_LABELS, type ShareLink } from './share-link'

/** What a card or a poster shows for a link. */
export interface ShareCardContent {
  title: string
  description: string
  coverUrl: string | null
  coverMediaId?: string | null
  /** For releases what they are: "novel", "drama", "promo_video". Otherwise the kind of the link. */
  kind: string
  kindLabel: ShareKindLabel
  /** "" when the card opens nothing. */
  route: string
  available: boolean
  posterStats?: ShareStat[]
}

/**
 * Undefined means that nothing can be shown. A field that is left out takes its default in
 * resolveShareContent.
 */
type Resolver = (link: ShareLink, isFresh: boolean) => Promise<Partial<ShareCardContent> | undefined>

const RELEASE_KINDS: Readonly<Record<string, { kindLabel: ShareKindLabel; page: string }>> = {
  novel: { kindLabel: '故事', page: '/pages/consume/novel-detail' },
  drama: { kindLabel: '视频', page: '/pages/consume/drama-detail' },
  promo_video: { kindLabel: '宣发视频', page: '/pages/consume/promo-video-detail' },
}

const LIVE_TEXTS = { waiting: '等待正片放映', live: '正在放映，点击观看', ended: '正片放映已结束' } as const

const resolvePremiere: Resolver = async ({ id }) => {
  const premiere = await shareConnections.fetchPremiere?.(id)
  // A cancelled premiere is treated like one that could not be read.
  if (!premiere || premiere.state === 'cancelled') return undefined
  const { title, publicStatusText: description, coverUrl = null, coverMediaId } = premiere
  return { title, description, coverUrl, coverMediaId }
}

const RESOLVERS: Readonly<Record<ShareLink['kind'], Resolver>> = {
  async profile({ id }, isFresh) {
    const profile = await shareConnections.fetchProfile?.(id, { isFresh })
    // This catches a missing profile as well as one of another user, since undefined never equals
    // the id.
    if (profile?.userId !== id) return undefined
    const posterStats = [
      { label: '关注', value: formatShareCount(profile.followingCount) },
      { label: '粉丝', value: formatShareCount(profile.followerCount) },
      { label: '获赞', value: formatShareCount(profile.likeCount) },
    ]
    const { displayName: title, bio: description, avatarUrl: coverUrl } = profile
    return { title, description, coverUrl, posterStats }
  },
  async release({ id }) {
    const card = await shareConnections.fetchRelease?.(id)
    const kind = card && RELEASE_KINDS[card.contentKind]
    // The id is compared too, so an answer for r2 is not shown under a link to r1. A content kind
    // without a row in RELEASE_KINDS is refused as well, because there would be no page to open.
    const isShown = card?.releaseId === id && card.availability === 'available' && card.lifecycle === 'published'
    if (!card || !kind || !isShown) return undefined
    const { title, coverUrl = null, coverMediaId } = card
    return {
      title,
      description: card.contentKind === 'promo_video' ? PROMO_SHARE_CAPTION : card.subtitle,
      coverUrl,
      coverMediaId,
      kind: card.contentKind,
      kindLabel: kind.kindLabel,
      route: withQuery(kind.page, { releaseId: id }),
      posterStats: releaseStats(card),
    }
  },
  async interview({ id }) {
    const title = await shareConnections.fetchInterviewTitle?.(id)
    // Only undefined counts as missing; an empty title still gives an available card.
    return title === undefined ? undefined : { title, description: '邀请你补充故事，点击查看采访邀请' }
  },
  download: async () => ({
    title: 'Tavlo',
    description: '记录Orlenta，留住每个Tavlo',
    coverUrl: DEFAULT_WECHAT_SHARE_IMAGE_URL,
  }),
  async premiere_live({ id }) {
    const status = await fetchPremiereLiveShare(id)
    // Returning the fallback here, instead of undefined, keeps the label of a live premiere on the
    // card. Its empty route and available: false replace the defaults when resolveShareContent
    // spreads them.
    if (!status.ok) return { ...FALLBACK, kindLabel: SHARE_LINK_LABELS.premiere_live }
    const { title, state } = status.data
    return { title, description: LIVE_TEXTS[state] }
  },
  premiere: resolvePremiere,
  premiere_poster: resolvePremiere,
}

function releaseStats({ contentKind, ownerDisplayName, likeCount, favoriteCount }: SharedReleaseCard): ShareStat[] {
  // A novel gets words instead of counts; its likes and favorites are not used.
  if (contentKind !== 'novel') return defaultShareStats(likeCount, favoriteCount)
  return [
    { label: '类型', value: '真实故事' },
    { label: '作者', value: ownerDisplayName || '—' },
    { label: '阅读', value: 'TavloAPP' },
  ]
}

const FALLBACK = {
  title: '分享内容暂不可查看',
  description: '内容可能已失效或暂时不可访问',
  coverUrl: null,
  kindLabel: '分享链接',
  route: '',
  available: false,
} as const

/** Never fails: what can't be shown says so. */
export async function resolveShareContent(link: ShareLink, isFresh = false): Promise<ShareCardContent> {
  // The link alone doesn't say what a release is, so novel is assumed until the card arrives. For
  // a drama, the resolver's own kind then replaces it.
  const kind = link.kind === 'release' ? 'novel' : link.kind
  // The resolvers are async functions, so what they throw arrives as a rejection too and is caught
  // here.
  const content = await RESOLVERS[link.kind](link, isFresh).catch(() => undefined)
  if (!content) return { ...FALLBACK, kind }
  const { title = '', description = '' } = content
  const kindLabel = link.kind === 'release' ? '作品' : SHARE_LINK_LABELS[link.kind]
  // The order matters: defaults come first so that content can override them. Title and
  // description come last, because content may hold them as undefined, which would otherwise
  // replace the empty strings.
  return { coverUrl: null, kind, kindLabel, route: link.route, available: true, ...content, title, description }
}
