import type { PortraitFilm, WideFilm } from '../films/films'

interface Release {
  releaseId: string
  title: string
  subtitle: string
  tags: string[]
  /** The sign-in name of its author, or the id of somebody who has told it here. */
  owner: string
  publishedAt: string
  /** How often it was watched or read. All other counts follow from it. */
  views: number
  /** The cover: one of the two best pictures of a film. */
  cover: FilmCover
}

type FilmCover = `${PortraitFilm | WideFilm}-cover-${1 | 2}`

/** A cover that isn't taken from a film. */
export interface OwnCover {
  mediaId: string
  url: string
  source: 'ai' | 'upload'
}

export interface Drama extends Release {
  kind: 'drama'
  /** What its episodes are cut of. Wide and tall films don't mix. */
  films: PortraitFilm[] | WideFilm[]
  episodeCount: number
  /** The episode that the feed shows a part of, as a file or as a stream. */
  preview: { episode: number; title: string; summary: string; isStreamed?: true }
  /** The story that it was made from, which may have been withdrawn. */
  storyId?: string
  filingNumber?: string
}

export interface Story extends Omit<Release, 'cover'> {
  kind: 'novel'
  cover: FilmCover | OwnCover | null
  chapterCount: number
  wordCount: number
  /** A story that isn't public opens with this word of its link. */
  shareToken?: string
  /** The text of one that was told and published here. */
  chapters?: readonly { title: string; body: string }[]
}

/** A short trailer that the maker of a story had drawn. */
export interface PromoVideo extends Omit<Release, 'cover'> {
  kind: 'promo_video'
  cover: FilmCover | OwnCover
  films: PortraitFilm[] | WideFilm[]
  /** The sample that stands for the film of somebody who has made it here. */
  previewId?: string
  storyId: string
}

export type Work = Drama | Story | PromoVideo
