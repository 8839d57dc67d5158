/*
 * Turns the manuscripts that their owners have released into stories of the catalogue. Both ways
 * in start from the releases that are online, collected over all tellers, and describe gives each
 * the shape readers get. The list holds only public releases, while a lookup by release id finds
 * the others that are online as well.
 */
import type { Story } from '../../catalogue/work'
import { sampleTellers } from './sample-manuscripts'
import type { World } from '../../world'
import { creationOf } from '../creation-world'
import { addSampleChats } from '../sample-chats'
import { editionOf, type Manuscript } from './manuscript'
import { manuscriptsOf } from './manuscripts'
import { storiesOf } from './story-world'

/** A story that its teller has published, as readers have it. */
export function findToldStory(world: World, releaseId: string): Story | undefined {
  const manuscript = onlineManuscripts(world).find(({ release }) => release?.releaseId === releaseId)
  if (!manuscript) return undefined
  // Records whose release this is as part of the lookup; listing the stories doesn't do so.
  world.authors.set(releaseId, manuscript.ownerId)
  return describe(manuscript)
}

/** The stories that are online for everybody, as readers have them. */
export const listToldStories = (world: World): Story[] =>
  onlineManuscripts(world)
    .filter(({ releasePreset }) => releasePreset === 'public')
    .flatMap((manuscript) => describe(manuscript) ?? [])

function onlineManuscripts(world: World): Manuscript[] {
  const creation = creationOf(world, addSampleChats)
  // A set, because a teller with two manuscripts would otherwise have all of them listed twice.
  // Sample tellers are added since they may have no manuscript in the world yet.
  const tellers = new Set([...storiesOf(creation).manuscripts.map(({ ownerId }) => ownerId), ...sampleTellers()])
  return [...tellers].flatMap((ownerId) => manuscriptsOf(creation, ownerId)).filter(({ release }) => release?.isOnline)
}

function describe(manuscript: Manuscript): Story | undefined {
  const { release, ownerId } = manuscript
  if (!release) return undefined
  // A release with an edition of its own is shown as that edition; otherwise one is made from the
  // manuscript as it is now. The word count below leaves out white space, so "天冷了 记得" counts as 5.
  const { title, intro, tags, cover, chapters } = release.edition ?? editionOf(manuscript)
  return {
    kind: 'novel',
    releaseId: release.releaseId,
    title,
    subtitle: intro,
    tags,
    owner: ownerId,
    publishedAt: release.publishedAt,
    views: 0,
    cover,
    chapters,
    chapterCount: chapters.length,
    wordCount: chapters.reduce((sum, { body }) => sum + body.replace(/\s/g, '').length, 0),
  }
}
