/*
 * Drives prepareVideo through one warm-up with a fake video whose frames the test delivers by
 * hand.
 */
import { expect, it, vi } from 'vitest'
import { createDecodeQueue } from './decode-queue'
import { prepareVideo } from './prepared-video.view'

const task = { feedItemId: 'rain', targetRootId: 'host', mediaId: 'rain', generation: 1, sourceUrl: 'https://a/b.mp4' }

it('winds a video back that has moved on between its first frame and the pause', () => {
  let showFrame: ((now: number, frame: { mediaTime: number }) => void) | undefined
  const root = document.body.appendChild(document.createElement('div'))
  const video = Object.assign(document.createElement('video'), {
    requestVideoFrameCallback: (callback: typeof showFrame) => ((showFrame = callback), 1),
    cancelVideoFrameCallback: () => undefined,
    play: async () => undefined,
    // Pausing lands at 0.02 s, although the frame was reported for 0. That is beyond the rewind
    // threshold, so the video must be wound back first.
    pause: () => void (video.currentTime = 0.02),
  })
  // The next element created is the one that prepareVideo makes for itself.
  vi.spyOn(document, 'createElement').mockReturnValueOnce(video)
  const prepared = prepareVideo({
    task: { ...task, expiresAtMs: Date.now() + 60_000 },
    root,
    resource: 1,
    queue: createDecodeQueue(),
    isEnvironmentGood: () => true,
    record: () => undefined,
    onFailed: (reason) => expect.fail(reason),
  })
  video.currentTime = 0
  video.dispatchEvent(new Event('loadedmetadata'))
  showFrame?.(0, { mediaTime: 0 })
  video.dispatchEvent(new Event('seeked'))
  // This calls the second callback, requested before the rewind; its frame at 0 makes the video
  // ready.
  showFrame?.(0, { mediaTime: 0 })
  expect(prepared.isAtStart()).toBe(true)
  prepared.detach()
  root.remove()
})
