/*
 * Gathers one owner's manuscripts from the shared world and brings them up to date on each read.
 * The other two lookups go through that same list, so they settle writings and reviews too. They
 * return the stored objects themselves, and a change made to one lasts.
 */
import type { World } from '../../world'
import { Refusal } from '../../replies'
import { creationOf, type CreationWorld } from '../creation-world'
import { addSampleChats } from '../sample-chats'
import type { Manuscript } from './manuscript'
import { settleReview } from './review'
import { sampleManuscripts } from './sample-manuscripts'
import { storiesOf } from './story-world'
import { settledWritings } from './writings'

/** All stories of somebody as they stand by now, the newest first. */
export function manuscriptsOf(creation: CreationWorld, ownerId: string): Manuscript[] {
  const world = storiesOf(creation)
  if (!world.ownersWithSamples.has(ownerId)) {
    world.ownersWithSamples.add(ownerId)
    world.manuscripts.push(...sampleManuscripts(ownerId))
  }
  // Runs before the filter, so that a manuscript added by it would be in this answer.
  settledWritings(creation, ownerId)
  const own = world.manuscripts.filter((manuscript) => manuscript.ownerId === ownerId)
  own.forEach(settleReview)
  // Sorts the filtered copy; the world's own list keeps its order.
  return own.sort((one, other) => other.finishedAt.localeCompare(one.finishedAt))
}

export function requireManuscript(creation: CreationWorld, ownerId: string, assetId: string): Manuscript {
  const manuscript = manuscriptsOf(creation, ownerId).find((one) => one.assetId === assetId)
  if (!manuscript) throw new Refusal(404, 'asset_not_found', '故事不可用或已不存在')
  return manuscript
}

export const findManuscript = (world: World, ownerId: string, assetId: string): Manuscript | undefined =>
  manuscriptsOf(creationOf(world, addSampleChats), ownerId).find((one) => one.assetId === assetId)
