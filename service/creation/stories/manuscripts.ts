import type { World } from '../../world'
import { creationOf } from '../creation-world'
import { addSampleChats } from '../sample-chats'
import type { Chapter } from './asset-contents'
import { settledWritings } from './writings'

/** A story that was written here, for its owner alone. */
export function findManuscript(
  world: World,
  ownerId: string,
  assetId: string,
): { title: string; chapters: readonly Chapter[] } | undefined {
  const writings = settledWritings(creationOf(world, addSampleChats), ownerId)
  const writing = writings.find(({ manuscript }) => manuscript?.assetId === assetId)
  return writing?.manuscript && { title: writing.story.title, chapters: writing.manuscript.chapters }
}
