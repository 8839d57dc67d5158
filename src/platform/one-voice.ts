/** The sound that is heard now: only one is at a time. */
let speaker: { silence(): void } | undefined
let isListening = false

/**
 * One voice is heard at a time. Call it when one begins to speak: the one before it and all videos with a sound stop. A
 * video that sounds later stops this one, by `silence`. Gives the function that says that it has ended.
 */
export function takeVoice(silence: () => void): () => void {
  const own = { silence }
  const previous = speaker
  speaker = own
  previous?.silence()
  listenForVideos()
  for (const video of document.querySelectorAll('video')) if (isHeard(video)) video.pause()
  return () => {
    if (speaker === own) speaker = undefined
  }
}

const isHeard = ({ paused, muted, volume }: HTMLVideoElement): boolean => !paused && !muted && volume > 0

function listenForVideos(): void {
  if (isListening) return
  isListening = true
  // These events don't rise, but they can be caught on their way down.
  for (const type of ['playing', 'volumechange']) document.addEventListener(type, yieldToVideo, { capture: true })
}

function yieldToVideo({ target }: Event): void {
  if (!speaker || !(target instanceof HTMLVideoElement) || !isHeard(target)) return
  const silenced = speaker
  speaker = undefined
  silenced.silence()
}
