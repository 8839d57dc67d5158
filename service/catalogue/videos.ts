import type { Shot } from '../films/cut'
import type { FilmName } from '../films/films'
import { dramas } from './dramas'
import { earlierDramas } from './earlier-dramas'
import { finishedDramaList } from './finished-dramas'
import { promoVideos } from './promo-videos'
import type { Drama, PromoVideo } from './work'

export interface Video {
  /** It also names the video in its addresses. */
  mediaId: string
  shots: readonly Shot[]
}

export interface Episode extends Video {
  episodeId: string
}

const PREVIEW_SHOTS = 4

/** Each number gives another order and 28 to 48 seconds; every second one begins in the middle of a scene. */
function cutScenes(films: readonly FilmName[], number: number): Shot[] {
  const length = 6 - ((number - 1) % 3)
  const scenes = Array.from({ length }, (_, scene) => films[(number - 1 + scene) % films.length])
  const shots = scenes.flatMap((film): Shot[] => (film ? [`${film}-1`, `${film}-2`] : []))
  return shots.slice(1 - (number % 2))
}

export const episodesOf = ({ releaseId, films, episodeCount }: Drama): Episode[] =>
  Array.from({ length: episodeCount }, (_, index) => {
    const episodeId = `${releaseId}-e${index + 1}`
    return { episodeId, mediaId: episodeId, shots: cutScenes(films, index + 1) }
  })

/** What the feed plays: how an episode begins, or a trailer. Every third drama gives a whole episode away. */
export function previewOf(work: Drama | PromoVideo): Video & { episode?: Episode; isWhole: boolean } {
  const mediaId = `${work.releaseId}-preview`
  if (work.kind === 'promo_video') {
    return { mediaId: work.previewId ?? mediaId, shots: cutScenes(work.films, 3), isWhole: true }
  }
  const episode = episodesOf(work)[work.preview.episode - 1]
  const isWhole = dramas.indexOf(work) % 3 === 2
  const shots = episode?.shots.slice(0, isWhole ? undefined : PREVIEW_SHOTS) ?? []
  return { mediaId, shots, episode, isWhole }
}

/** What a premiere shows of a drama, clip after clip. */
export const premiereFilmOf = (drama: Drama): Video => ({
  mediaId: `${drama.releaseId}-premiere`,
  shots: episodesOf(drama)
    .slice(0, 5)
    .flatMap(({ shots }) => shots),
})

export const findVideo = (mediaId: string): Video | undefined =>
  [...dramas, ...promoVideos].map(previewOf).find((preview) => preview.mediaId === mediaId) ??
  [...dramas, ...finishedDramaList, ...earlierDramas]
    .flatMap(episodesOf)
    .find((episode) => episode.mediaId === mediaId) ??
  [...dramas, ...finishedDramaList].map(premiereFilmOf).find((film) => film.mediaId === mediaId)
