import { appFrame } from './frame'

export interface VideoContext {
  play(): void
  pause(): void
  stop(): void
  seek(positionSeconds: number): void
}

/** Drives the video element that a component shows under this id. Calls before it is there do nothing. */
export function createVideoContextAdapter(surfaceId: string): VideoContext {
  const withVideo = (action: (video: HTMLVideoElement) => void): void => {
    const surface = appFrame()?.querySelector(`#${CSS.escape(surfaceId)}`)
    const video = surface instanceof HTMLVideoElement ? surface : surface?.querySelector('video')
    if (video) action(video)
  }
  return {
    // The element itself reports a refusal to the player that shows it.
    play: () => withVideo((video) => void video.play().catch(() => undefined)),
    pause: () => withVideo((video) => video.pause()),
    stop: () =>
      withVideo((video) => {
        video.pause()
        video.currentTime = 0
      }),
    seek: (positionSeconds) => withVideo((video) => void (video.currentTime = positionSeconds)),
  }
}
