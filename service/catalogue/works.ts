/*
 * Joins the separate lists of dramas, stories and trailers into one catalogue and finds a work by
 * its id. The exported list is narrower than the lookup, which also knows the private story,
 * further dramas and whatever people have published in this world.
 */
import { findSamplePerson } from '../people'
import { Refusal } from '../replies'
import { dramas } from './dramas'
import { earlierDramas } from './earlier-dramas'
import { finishedDramaList } from './finished-dramas'
import { promoVideos } from './promo-videos'
import { privateStory, stories } from './stories'
import type { PromoVideo, Story, Work } from './work'

export const works: readonly Work[] = [...dramas, ...stories, ...promoVideos]

/** Where people publish stories and promo videos, too. */
interface Publishing {
  findPublished(releaseId: string): Story | PromoVideo | undefined
}

/**
 * Samples are searched first, so a published work with the same id would stay hidden behind them.
 */
export const findWork = (world: Publishing, releaseId: string): Work | undefined =>
  [...works, privateStory, ...finishedDramaList, ...earlierDramas].find((work) => work.releaseId === releaseId) ??
  world.findPublished(releaseId)

/**
 * The default turns a missing id into an ordinary lookup that ends in the 404.
 */
export function requireWork(world: Publishing, releaseId = ''): Work {
  const work = findWork(world, releaseId)
  if (!work) throw new Refusal(404, 'release_not_found', '作品不存在或已下架')
  return work
}

/**
 * Samples name their owner by sign-in name, which becomes a user id here; an owner who is no
 * sample person is taken to be an id already.
 */
export const ownerIdOf = ({ owner }: Work): string => findSamplePerson(owner)?.userId ?? owner
