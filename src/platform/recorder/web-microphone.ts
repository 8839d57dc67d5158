/** What a browser hears. It asks the user itself. */
export interface WebMicrophone {
  /**
   * Fails with "NotAllowedError" when the user doesn't want it. Records in the first of the given formats that the browser
   * knows, and fails where it knows none.
   */
  open(formats?: readonly string[]): Promise<WebRecording>
}

export interface WebRecording {
  /** Gives everything in one piece; nothing when nothing was recorded. Fails when the browser does. */
  readonly audio: Promise<Blob | undefined>
  stop(): void
  /** Ends the recording, and the browser's sign that somebody listens. */
  close(): void
  /** How much there is of each pitch, from low to high, each from 0 to 1. Nothing where the browser can't tell. */
  readSpectrum?(): number[]
}

const TYPES = ['audio/webm;codecs=opus', 'audio/webm']
const PITCHES = 40

/** Nothing in browsers that can't record. */
export const webMicrophone = (): WebMicrophone | undefined =>
  typeof MediaRecorder === 'function' ? { open } : undefined

async function open(formats?: readonly string[]): Promise<WebRecording> {
  // Some phones' browsers know neither of the usual ones. They record in their own way then.
  const mimeType = (formats ?? TYPES).find((type) => MediaRecorder.isTypeSupported(type))
  if (formats && !mimeType) throw new Error('no_known_recording_format')
  const stream = await navigator.mediaDevices.getUserMedia({ audio: true })
  try {
    return record(stream, mimeType)
  } catch (error) {
    endStream(stream)
    throw error
  }
}

/** Until then the browser shows that somebody listens. */
function endStream(stream: MediaStream): void {
  for (const track of stream.getTracks()) track.stop()
}

function record(stream: MediaStream, mimeType: string | undefined): WebRecording {
  const recorder = new MediaRecorder(stream, { mimeType, audioBitsPerSecond: 48_000 })
  recorder.start()
  // Nothing fails from here on.
  const spectrum = openSpectrum(stream)
  const pieces: Blob[] = []
  // Whoever closes or reloads the page now would lose what they have said.
  const askFirst = (): boolean => true
  window.onbeforeunload = askFirst
  const close = (): void => {
    // An earlier recording may end after the next one has begun.
    if (window.onbeforeunload === askFirst) window.onbeforeunload = null
    spectrum?.close()
    endStream(stream)
  }
  const audio = new Promise<Blob | undefined>((resolve, reject) => {
    recorder.addEventListener('dataavailable', ({ data }) => data.size > 0 && pieces.push(data))
    recorder.addEventListener('stop', () =>
      resolve(pieces.length > 0 ? new Blob(pieces, { type: recorder.mimeType }) : undefined),
    )
    recorder.addEventListener('error', () => reject(new Error('web_recorder_failed')))
  }).finally(close)
  // After an early close nobody waits for the sound.
  audio.catch(() => undefined)
  const stop = (): void => {
    if (recorder.state !== 'inactive') recorder.stop()
  }
  return {
    audio,
    stop,
    close() {
      stop()
      close()
    },
    readSpectrum: spectrum?.read,
  }
}

interface Spectrum {
  read(): number[]
  close(): void
}

/** Nothing where the browser has no sound to spare: it can record all the same. */
function openSpectrum(stream: MediaStream): Spectrum | undefined {
  let context: AudioContext | undefined
  try {
    context = new AudioContext()
    return createSpectrum(context, stream)
  } catch {
    context?.close().catch(() => undefined)
    return undefined
  }
}

function createSpectrum(context: AudioContext, stream: MediaStream): Spectrum {
  const analyser = context.createAnalyser()
  analyser.fftSize = 256
  analyser.smoothingTimeConstant = 0.65
  const source = context.createMediaStreamSource(stream)
  source.connect(analyser)
  const levels = new Uint8Array(analyser.frequencyBinCount)
  return {
    read() {
      analyser.getByteFrequencyData(levels)
      return Array.from({ length: PITCHES }, (_, index) => {
        return (levels[Math.floor((index * levels.length) / PITCHES)] ?? 0) / 255
      })
    },
    close() {
      source.disconnect()
      context.close().catch(() => undefined)
    },
  }
}
