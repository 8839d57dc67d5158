/*
 * Chooses and orders the entries of a feed. The recommended order is fixed at load: a work's place
 * is its share of the way through its own list, where dramas count from 0 and the others from 1,
 * so a drama leads. The other feeds are put together on each call and include the stories told in
 * the world.
 */
import type { World } from '../world'
import { dramas } from './dramas'
import { promoVideos } from './promo-videos'
import { stories } from './stories'
import type { Work } from './work'
import { ownerIdOf, works } from './works'

export interface Ad {
  kind: 'ad'
  campaignId: string
}

export type Entry = Work | Ad

const AD_PLACES = [8, 25]

/** Every kind is spread over the whole list, and dramas come first. */
const mixed: readonly Work[] = [dramas, promoVideos, stories]
  .flatMap((list, kind) => list.map((work, index) => ({ work, place: (index + (kind && 1)) / list.length })))
  .sort((one, other) => one.place - other.place)
  .map(({ work }) => work)

/**
 * Places count works, not entries: the ad for 25 lands at index 26, behind the earlier ad.
 */
const recommended: readonly Entry[] = mixed.flatMap((work, index): Entry[] =>
  AD_PLACES.includes(index) ? [{ kind: 'ad', campaignId: `campaign-${index}` }, work] : [work],
)

const byDate = (one: Work, other: Work): number => Date.parse(other.publishedAt) - Date.parse(one.publishedAt)

/** What somebody gets to see, in an order that stays while they page through it. */
export function listEntries(world: World, query: URLSearchParams, viewerId: string | undefined): readonly Entry[] {
  const feed = query.get('feed_type')
  // An empty or blank tag or text filters nothing.
  const [kind, tag, text] = [query.get('content_kind'), query.get('tag')?.trim(), query.get('query')?.trim()]
  const isMeant = (work: Work): boolean =>
    (!kind || work.kind === kind) && (!tag || work.tags.includes(tag)) && (!text || textOf(world, work).includes(text))
  // Ads stay whatever the filter, so a search without matches still returns them.
  if (feed === 'recommend') return recommended.filter((entry) => entry.kind === 'ad' || isMeant(entry))
  const found = [...works, ...world.listToldStories()].filter(isMeant)
  if (feed !== 'following') return found
  // Only this feed is sorted by date, newest first.
  return found.filter((work) => world.follows.has(`${viewerId} ${ownerIdOf(work)}`)).sort(byDate)
}

const textOf = (world: World, work: Work): string =>
  [work.title, work.subtitle, ...work.tags, world.accounts.get(ownerIdOf(work))?.name].join(' ')
