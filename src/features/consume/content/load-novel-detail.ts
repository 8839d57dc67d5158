/*
 * Loads a story's detail in two steps: a stored copy is painted as soon as it is read, and the
 * server's answer replaces it later. A good answer is painted, then written to the page cache if
 * the card is public, or else the old entry is dropped. A refusal also drops the entry, while any
 * other failure leaves it and reports that the state is unknown. What is stored is a snapshot
 * without the viewer's own data, and it is decoded again on every read, so a copy that no longer
 * fits counts as none.
 */
import { isObjectRecord } from '@/lib/object-record'
import { getPageCache, PAGE_CACHE_DOMAIN_NOVEL_DETAIL, PAGE_CACHE_TTL_MS, type PageCache } from '@/platform/page-cache'
import type { NovelDetailResult } from './fetch-novel-release-detail'
import {
  decodeNovelAdaptation,
  readId,
  readSafeCount,
  type NovelAdaptation,
  type NovelReleaseDetail,
} from './novel-release-detail'
import { nonNegativeSafeIntOrNull } from './public-counts'
import { decodePublicContentCard, isContentCardAvailable, type PublicContentCard } from './public-content-card'

/**
 * Part of each cache call and also written into the snapshot itself, where `decodeSnapshot`
 * compares it. Raise it when the stored shape changes, so that older copies are passed over.
 */
const SCHEMA_VERSION = 2
/**
 * Statuses that take the story away from this viewer. A failure without a status has null here,
 * which isn't in the list, so it leaves the stored copy alone.
 */
const REFUSALS: readonly (number | null)[] = [401, 403, 404]

/** What of a story is the same for everybody. It is kept on the phone, and shown before the server answers. */
export interface NovelDetailSnapshot {
  schemaVersion: typeof SCHEMA_VERSION
  releaseId: string
  versionId: string
  /** Never with its owner's picture. */
  card: PublicContentCard
  chapterCount: number
  wordCount: number
  publicSummary?: NovelPublicSummary
}

export interface NovelPublicSummary {
  wishCount: number
  adaptation: NovelAdaptation
  viewCount?: number
  shareCount?: number
}

export type NovelDetailOutcome =
  | { kind: 'network'; detail: NovelReleaseDetail }
  | { kind: 'unavailable'; snapshot: null; message: string }
  /** Nobody knows what the server would say; what was painted stays. */
  | { kind: 'interaction_unknown'; snapshot: NovelDetailSnapshot | null; message: string }

export interface NovelDetailLoad {
  releaseId: string
  pageCache?: PageCache
  fetchDetail: (releaseId: string) => Promise<NovelDetailResult>
  /** Called with the stored copy, if there is one, and with the server's answer. A caller that has loaded anew ignores both. */
  paintStatic: (snapshot: NovelDetailSnapshot) => void
}

export async function loadNovelDetail(load: NovelDetailLoad): Promise<NovelDetailOutcome> {
  const { pageCache = getPageCache(), fetchDetail, paintStatic } = load
  const id = load.releaseId.trim()
  if (!id) return { kind: 'unavailable', snapshot: null, message: '缺少合法作品 ID' }
  // Started before the cache is read, so that the two run side by side and the stored copy costs
  // the request no time.
  const asked = fetchDetail(id)
  const entry = await pageCache.read(PAGE_CACHE_DOMAIN_NOVEL_DETAIL, id, SCHEMA_VERSION)
  const known = entry && decodeSnapshot(entry.data, id)
  // This has to come before the answer is awaited: the server's snapshot is then painted last and
  // wins.
  if (known) paintStatic(known)

  const result = await asked
  const forget = (): Promise<void> => pageCache.drop(PAGE_CACHE_DOMAIN_NOVEL_DETAIL, id, SCHEMA_VERSION)
  if (result.ok) {
    const snapshot = snapshotOf(result.data)
    paintStatic(snapshot)
    // Neither cache call is awaited here, so the outcome doesn't wait for storage.
    if (!isPublic(snapshot.card)) void forget()
    else void pageCache.write(PAGE_CACHE_DOMAIN_NOVEL_DETAIL, id, SCHEMA_VERSION, snapshot, PAGE_CACHE_TTL_MS)
    return { kind: 'network', detail: result.data }
  }
  const { message } = result
  // With a 503, for example, the caller gets the snapshot that was painted, or null if there was
  // none.
  if (!REFUSALS.includes(result.status)) return { kind: 'interaction_unknown', snapshot: known, message }
  // Awaited, unlike above: once the outcome is "unavailable", the drop has finished and the next
  // opening finds no copy.
  await forget()
  return { kind: 'unavailable', snapshot: null, message }
}

const isPublic = (card: PublicContentCard): boolean => card.accessPolicy === 'public' && isContentCardAvailable(card)

/**
 * Works on a copy, because the same card is still handed to the caller inside `detail`, where the
 * picture must stay.
 */
function withoutOwnerAvatar(card: PublicContentCard): PublicContentCard {
  const plain = { ...card }
  delete plain.ownerAvatarUrl
  return plain
}

/**
 * Leaves out `engagement.viewer` and `favoriteCount`. Counts that are null lose their key: 800
 * views and no share count give a summary with `viewCount: 800` and no `shareCount`.
 */
function snapshotOf(detail: NovelReleaseDetail): NovelDetailSnapshot {
  const { releaseId, versionId, card, chapterCount, wordCount, engagement, adaptation, viewCount, shareCount } = detail
  return {
    schemaVersion: SCHEMA_VERSION,
    releaseId,
    versionId,
    chapterCount,
    wordCount,
    card: withoutOwnerAvatar(card),
    publicSummary: {
      wishCount: engagement.wishCount,
      adaptation: { ...adaptation },
      ...(viewCount !== null && { viewCount }),
      ...(shareCount !== null && { shareCount }),
    },
  }
}

/**
 * Gives null for a copy of another version or another story, for a card that isn't a public novel,
 * and for any field that fails to decode. The caller then just waits for the server, so nothing
 * here may throw.
 */
function decodeSnapshot(value: unknown, requestedId: string): NovelDetailSnapshot | null {
  if (!isObjectRecord(value) || value.schemaVersion !== SCHEMA_VERSION) return null
  try {
    const releaseId = readId(value.releaseId, 'releaseId')
    const card = withoutOwnerAvatar(decodePublicContentCard(value.card))
    const isRight = releaseId === requestedId && card.releaseId === releaseId && card.contentKind === 'novel'
    if (!isRight || !isPublic(card)) return null
    const publicSummary = decodeSummary(value.publicSummary)
    return {
      schemaVersion: SCHEMA_VERSION,
      releaseId,
      versionId: readId(value.versionId, 'versionId'),
      card,
      chapterCount: readSafeCount(value.chapterCount, 'chapterCount'),
      wordCount: readSafeCount(value.wordCount, 'wordCount'),
      ...(publicSummary && { publicSummary }),
    }
  } catch {
    return null
  }
}

/**
 * A summary that can't be read costs only itself: the snapshot is still painted without it. The
 * wish count and the adaptation are required, while a view or share count that can't be used is
 * merely left out.
 */
function decodeSummary(value: unknown): NovelPublicSummary | undefined {
  if (!isObjectRecord(value)) return undefined
  const viewCount = nonNegativeSafeIntOrNull(value.viewCount)
  const shareCount = nonNegativeSafeIntOrNull(value.shareCount)
  try {
    return {
      wishCount: readSafeCount(value.wishCount, 'wishCount'),
      adaptation: decodeNovelAdaptation(value.adaptation),
      ...(viewCount !== null && { viewCount }),
      ...(shareCount !== null && { shareCount }),
    }
  } catch {
    return undefined
  }
}
