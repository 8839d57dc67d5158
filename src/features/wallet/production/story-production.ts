import * as v from 'valibot'
import { getConsumerApiClient } from '@/api/consumer-auth'
import { decodeOrNull, trimmedOrNull } from '@/lib/decode'
import { withQuery } from '@/lib/query'
import { productionStateOf } from './production-states'

const pageSchema = v.object({ items: v.array(v.unknown()), nextCursor: v.nullish(v.string()) })
const orderSchema = v.fallback(
  v.object({
    orderId: trimmedOrNull,
    state: trimmedOrNull,
    sourceVersionId: trimmedOrNull,
    storyAssetId: trimmedOrNull,
  }),
  {
    orderId: null,
    state: null,
    sourceVersionId: null,
    storyAssetId: null,
  },
)

/** An order under which a story is filmed. What it doesn't name is null. */
export type FilmingOrder = v.InferOutput<typeof orderSchema>

export interface ProducedStory {
  /** Empty where only the version is known. */
  assetId: string
  versionId: string | null
}

/** A film as its author's buttons name it. */
export interface StoryFilm {
  orderId: string
  /** "视频制作中" */
  label: string
}

/** All orders under which the signed-in author's stories are filmed; null when they can't be read. */
export async function fetchFilmingOrders(): Promise<readonly FilmingOrder[] | null> {
  const orders: FilmingOrder[] = []
  const seen = new Set<string>()
  let cursor: string | undefined
  try {
    do {
      const path = withQuery('/api/v1/production-orders', { limit: 100, cursor })
      const page = decodeOrNull(pageSchema, (await getConsumerApiClient().request(path)).data)
      if (!page) return null
      orders.push(...page.items.map((item) => v.parse(orderSchema, item)))
      cursor = page.nextCursor || undefined
      if (cursor && seen.has(cursor)) return null
      if (cursor) seen.add(cursor)
    } while (cursor)
  } catch {
    return null
  }
  return orders.filter(({ state }) => !['unpaid', 'over'].includes(productionStateOf(state).phase))
}

export function findFilm(orders: readonly FilmingOrder[], { assetId, versionId }: ProducedStory): StoryFilm | null {
  const order = orders.find(
    ({ orderId, sourceVersionId, storyAssetId }) =>
      orderId !== null &&
      ((versionId !== null && sourceVersionId === versionId) || (assetId !== '' && storyAssetId === assetId)),
  )
  if (!order?.orderId) return null
  return { orderId: order.orderId, label: `视频${productionStateOf(order.state).label}` }
}

export type StoryProduction =
  /** `isUncertain`: one of the orders names no story, and may be for this one. */
  | { state: 'available'; isUncertain: boolean }
  | { state: 'blocked'; film: StoryFilm }
  /** The orders can't be read. */
  | { state: 'error' }

/** Whether a story can be filmed, or already is. */
export async function findStoryProduction(story: ProducedStory): Promise<StoryProduction> {
  const orders = await fetchFilmingOrders()
  if (!orders) return { state: 'error' }
  const film = findFilm(orders, story)
  if (film) return { state: 'blocked', film }
  return { state: 'available', isUncertain: orders.some(({ storyAssetId }) => storyAssetId === null) }
}

export const productionOrderUrl = (id: string): string => withQuery('/pages/me/production-order-detail', { id })
