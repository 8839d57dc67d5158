/*
 * Sets the attributes and inline styles that let a video pass for a picture, and hides the
 * controls that web views add. A new video starts transparent; one taken over stays visible and
 * keeps its poster.
 */
import type { RenderSurface } from './render-surface'

const TRANSPARENT_PIXEL = 'data:image/gif;base64,R0lGODlhAQABAIAAAAAAAP///yH5BAEAAAAALAAAAAABAAEAAAIBRAA7'

const ATTRIBUTES = {
  playsinline: 'true',
  'webkit-playsinline': 'true',
  'x5-playsinline': 'true',
  'x5-video-player-type': 'h5',
  'x5-video-player-fullscreen': 'false',
  disablepictureinpicture: 'true',
  controlslist: 'nodownload nofullscreen noremoteplayback',
}

/**
 * The empty part yields the rule for the whole control panel, the others rules for its pieces.
 */
const HIDDEN_CONTROLS = ['', '-enclosure', '-start-playback-button', '-overlay-play-button']
  .map((part) => `video::-webkit-media-controls${part} { display: none !important }`)
  .join('\n')

/** Makes a video look like a picture that moves: no controls, no touch, and nothing to see before its first frame. */
export function configureVideo(video: HTMLVideoElement, surface: RenderSurface, isTaken: boolean): void {
  video.preload = surface.preloadMode
  video.autoplay = false
  video.controls = false
  video.muted = false
  video.volume = 1
  video.disableRemotePlayback = true
  for (const [name, value] of Object.entries(ATTRIBUTES)) video.setAttribute(name, value)
  // Without a poster address, a transparent pixel fills the place.
  if (!isTaken) video.poster = surface.posterUrl || TRANSPARENT_PIXEL
  const fit = surface.fit === 'contain' ? 'contain' : 'cover'
  // Assigning cssText replaces all earlier inline styles, so a change to opacity must come after
  // this call.
  video.style.cssText = `position: absolute; inset: 0; width: 100%; height: 100%; object-fit: ${fit}; pointer-events: none; background: transparent; opacity: ${isTaken ? 1 : 0}`
}

/** Some web views draw a play button over every video. */
export function hideControlsIn(root: HTMLElement): void {
  // The marked style element is looked for first, so repeated calls add it once per root.
  if (root.querySelector('[data-home-video-control-style]')) return
  const style = document.createElement('style')
  style.dataset.homeVideoControlStyle = '1'
  style.textContent = HIDDEN_CONTROLS
  root.append(style)
}
