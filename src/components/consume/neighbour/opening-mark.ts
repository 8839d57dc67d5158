import type { MediaIdentity } from './next-video-task'

/** Told in a card's video region when a prepared video shows its opening picture there. */
export const WARM_OPENING = 'lumo-warm-opening'
/** Told there when the card's own video has really painted. */
export const PLAYBACK_PAINTED = 'lumo-playback-painted'

export interface WarmOpening extends MediaIdentity {
  readonly video: HTMLVideoElement
}

interface MarkedVideo extends HTMLVideoElement {
  lumoOpeningIdentity?: MediaIdentity
}

export const videoRegionOf = (element: Element | null): HTMLElement | null =>
  element?.closest<HTMLElement>('[data-video-region]') ?? null

/** Says which video's beginning the element shows, so that others can copy the picture. */
export function markOpening(video: MarkedVideo, { mediaId, generation }: MediaIdentity, root: Element): void {
  video.lumoOpeningIdentity = { mediaId, generation }
  video.dataset.preparedOpening = ''
  const detail: WarmOpening = { mediaId, generation, video }
  videoRegionOf(root)?.dispatchEvent(new CustomEvent(WARM_OPENING, { detail }))
}

export function unmarkOpening(video: MarkedVideo): void {
  delete video.lumoOpeningIdentity
  delete video.dataset.preparedOpening
}

export function findOpening(region: Element, identity: MediaIdentity): HTMLVideoElement | undefined {
  const videos = [...region.querySelectorAll<MarkedVideo>('video[data-prepared-opening]')]
  return videos.find((video) => isSameMedia(video.lumoOpeningIdentity, identity))
}

export function isSameMedia(one: MediaIdentity | undefined, other: MediaIdentity): boolean {
  return one?.mediaId === other.mediaId && one.generation === other.generation
}
