/*
 * Works out which story a promo video came from when the video itself doesn't say. Without a
 * version id it asks the video's own release; with one it picks the owner's newest matching
 * release from the list and reads that again without a login. The answer is a state to show, and
 * `undefined` means that there is nothing to go by.
 */
import * as v from 'valibot'
import { failureFacts } from '@/api/api-client-error'
import { getConsumerApiClient } from '@/api/consumer-auth'
import { decodeNovelReleaseDetail } from '@/features/consume/content/novel-release-detail'
import { fetchReleaseConsumption } from '@/features/consume/content/release-consumption'
import { filled, readableEntries, textOrEmpty } from '@/lib/decode'
import type { PromoOriginalStory, PromoVideoMeta } from '../../creations/promo-video'

type Video = Pick<PromoVideoMeta, 'novelVersionId' | 'releaseId' | 'ownerUserId'>

const FORBIDDEN = [401, 403, 404]

const releaseSchema = v.object({
  releaseId: filled,
  versionId: v.string(),
  ownerUserId: v.string(),
  lifecycle: v.literal('published'),
  accessPolicy: v.literal('public'),
  publishedAt: textOrEmpty,
  createdAt: textOrEmpty,
})
const releasesSchema = v.object({ items: readableEntries(releaseSchema) })

/** The story that a video was made from, for a server that doesn't tell it with the video. Nothing when nobody knows. */
export async function findOriginalStory(video: Video): Promise<PromoOriginalStory | undefined> {
  const { novelVersionId, releaseId, ownerUserId } = video
  // `null` is a clear answer, no novel. A missing or blank id only leaves the question open, so
  // the release is tried next.
  if (novelVersionId === null) return { state: 'unbound' }
  if (!novelVersionId?.trim()) return releaseId ? storyOfRelease(releaseId) : undefined
  if (!ownerUserId?.trim()) return { state: 'unavailable' }
  try {
    // The `await` keeps a rejected request inside this `try`; a bare return would let it past the
    // `catch`.
    return await findPublicStory(novelVersionId, ownerUserId)
  } catch (error) {
    // A failure without a status counts as 0, which isn't in the list, and so becomes 'error'.
    const isForbidden = FORBIDDEN.includes(failureFacts(error).status ?? 0)
    return { state: isForbidden ? 'unavailable' : 'error' }
  }
}

async function storyOfRelease(releaseId: string): Promise<PromoOriginalStory | undefined> {
  const release = await fetchReleaseConsumption(releaseId)
  return release.ok ? release.data.originalStory : undefined
}

async function findPublicStory(versionId: string, ownerUserId: string): Promise<PromoOriginalStory> {
  const client = getConsumerApiClient()
  const { items } = v.parse(releasesSchema, (await client.request('/api/v1/releases')).data)
  const instantOf = (one: (typeof items)[number]): string => one.publishedAt || one.createdAt
  // Newest first: for '2024-03' against '2024-05' the comparator gives 1 - 0 = 1, which puts March
  // behind May. Equal instants give 0 and keep the list's order.
  const [newest] = items
    .filter((one) => one.versionId === versionId && one.ownerUserId === ownerUserId)
    .sort((one, other) => Number(instantOf(one) < instantOf(other)) - Number(instantOf(one) > instantOf(other)))
  if (!newest) return { state: 'unavailable' }

  // As everybody sees it, not as its author does.
  const path = `/api/v1/releases/${encodeURIComponent(newest.releaseId)}`
  const detail = decodeNovelReleaseDetail((await client.request(path, { auth: 'anonymous' })).data)
  const { card, chapterCount } = detail
  const isIt = detail.releaseId === newest.releaseId && detail.versionId === versionId
  const isPublic = card.accessPolicy === 'public' && card.availability === 'available'
  return isIt && isPublic ? { state: 'ready', card, chapterCount } : { state: 'unavailable' }
}
