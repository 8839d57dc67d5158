/*
 * Finds a published promo video by its release id, across accounts, and shapes it for readers.
 * Each search goes through filmsOf, which settles reviews that are due, so a film can appear here
 * without its maker having looked at it first.
 */
import { promoVideos } from '../../catalogue/promo-videos'
import type { PromoVideo } from '../../catalogue/work'
import { creationOf } from '../../creation/creation-world'
import { addSampleChats } from '../../creation/sample-chats'
import { sampleTellers } from '../../creation/stories/sample-manuscripts'
import type { World } from '../../world'
import { promosIn } from '../promo-world'
import { filmsOf, publicStoryIdOf } from './films'

/** A promo video that its maker has published, as everybody sees it. */
export function findReleasedFilm(world: World, releaseId: string): PromoVideo | undefined {
  const creation = creationOf(world, addSampleChats)
  // Sample tellers are added because their films enter the map with their first read. The set
  // keeps an owner found in both places from being searched twice.
  for (const ownerId of new Set([...promosIn(creation).films.keys(), ...sampleTellers()])) {
    const account = world.accounts.get(ownerId)
    const film = account && filmsOf({ creation, account }).find((one) => one.releaseId === releaseId)
    // The catalogue video behind the preview supplies the playable films, while title, intro and
    // cover come from the maker's film. Without a match the search goes on.
    const sample = promoVideos.find((video) => `${video.releaseId}-preview` === film?.playableId)
    if (!account || !film?.publishedAt || !sample) continue
    // The author of the release is noted in the world as part of a successful search.
    world.authors.set(releaseId, ownerId)
    const { title, intro, publishedAt, playableId } = film
    return {
      kind: 'promo_video',
      releaseId,
      title,
      subtitle: intro,
      tags: [],
      owner: ownerId,
      publishedAt,
      views: 0,
      cover: film.covers.current,
      films: sample.films,
      previewId: playableId,
      storyId: publicStoryIdOf({ creation, account }, film),
    }
  }
  return undefined
}
