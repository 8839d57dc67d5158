/*
 * Finds a picture small enough for a WeChat card. listCovers yields candidates lazily, and
 * findWechatThumbnail tries each before it asks for the next, so a request is made only when the
 * earlier pictures failed. Each wait has a limit, and a failure or a late answer counts as nothing
 * found. The search also ends when isCurrent turns false.
 */
import { settleWithin } from '@/lib/settle-within'
import { getCoverFileCache } from '@/platform/cover-file-cache'
import type { ShareCardContent } from '../share-card-content'
import { shareConnections, type SharedCover } from '../share-connections'
import type { ShareKindLabel } from '../share-kinds'
import type { ShareLink } from '../share-link'
import { prepareWechatThumbnail } from '../wechat-thumbnail'
import type { NativeShareProps } from './native-share-types'

const TRY_MS = 2500
const CACHE_MS = 500
const READ_MS = 3500

/**
 * Missing work gives undefined like a failure does, so optional connections can be passed in
 * without a check.
 */
const orNothing = <T>(work: Promise<T> | undefined, limitMs: number): Promise<T | undefined> =>
  settleWithin(Promise.resolve(work), limitMs, () => new Error('too late')).catch(() => undefined)

/**
 * isCurrent is asked again and again during the search; once false, no further picture is tried.
 */
export interface ThumbnailSearch {
  props: NativeShareProps
  target: ShareLink | null
  kindLabel: ShareKindLabel
  loadContent(): Promise<ShareCardContent> | undefined
  isCurrent(): boolean
}

/** Tries one picture after the other until a small one can be made. Nothing found: WeChat shows the app's logo. */
export async function findWechatThumbnail(
  search: ThumbnailSearch,
  prepare = prepareWechatThumbnail,
): Promise<string | undefined> {
  // Holds trimmed addresses, as the same cover often comes from several sources.
  const tried = new Set<string>()

  async function tryPicture(source: string | null | undefined): Promise<string | undefined> {
    const picture = source?.trim()
    if (!picture || tried.has(picture) || !search.isCurrent()) return undefined
    // Noted before the attempt, so a picture that failed isn't tried again either.
    tried.add(picture)
    return orNothing(prepare(picture, search.isCurrent), TRY_MS)
  }

  async function tryCover({ coverUrl, coverMediaId }: SharedCover): Promise<string | undefined> {
    const cached = coverMediaId
      ? await orNothing(getCoverFileCache().readShareCover(coverMediaId), CACHE_MS)
      : undefined
    // The cached file goes first; the address is tried when there is none or it can't be made
    // small.
    return (await tryPicture(cached)) ?? tryPicture(coverUrl)
  }

  // Leaving this loop also ends the generator, so the sources after the current one are never
  // asked.
  for await (const cover of listCovers(search)) {
    const found = await (typeof cover === 'string' ? tryPicture(cover) : tryCover(cover))
    // Asked before the next cover is fetched.
    if (found || !search.isCurrent()) return found
  }
  return undefined
}

/** The best first; each is only asked for when those before gave nothing. */
async function* listCovers(search: ThumbnailSearch): AsyncGenerator<SharedCover | string> {
  const { props, target, kindLabel } = search
  if (props.posterSource) yield props.posterSource
  // The page makes its own picture here, and any other cover would show something else than that
  // picture.
  if (props.posterAction) return
  if (props.shareCover) yield props.shareCover
  yield* props.alternateCovers ?? []
  // Too late, failed or not offered: the list goes on as if it were empty.
  yield* (await orNothing(props.loadShareCovers?.(), TRY_MS)) ?? []
  const content = await orNothing(search.loadContent(), READ_MS)
  if (content?.available) yield content
  // The content may tell that this is a promo video when the label doesn't, so it has to be read
  // first.
  if (target?.kind === 'release' && (kindLabel === '宣发视频' || content?.kind === 'promo_video')) {
    // An empty string is skipped by tryPicture.
    yield (await orNothing(shareConnections.fetchPromoPoster?.(target.id), READ_MS)) ?? ''
  } else if (props.premiereId) {
    const premiere = await orNothing(shareConnections.fetchPremiere?.(props.premiereId), READ_MS)
    // The reply must be for the premiere that was asked for, and a cancelled one gives no cover.
    if (premiere?.premiereId === props.premiereId && premiere.state !== 'cancelled') yield premiere
  } else if (props.releaseId && props.capabilityToken && !target) {
    // Only without a link target: the release is then read with its capability token.
    const card = await orNothing(shareConnections.fetchRelease?.(props.releaseId, props.capabilityToken), READ_MS)
    if (card?.releaseId === props.releaseId && card.availability === 'available') yield card
  }
}
