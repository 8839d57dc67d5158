/*
 * Turns a microphone into 16-bit samples of one channel. The stream and an audio worklet are
 * opened side by side; the worklet posts full pieces to the page, which hands them on until the
 * caller closes. Where the browser finds no input device, oscillators supply the stream instead,
 * and the rest of the path stays the same.
 */
import type { Pose } from '../pose'

export type Hearing = Pick<Pose, 'microphone' | 'takeSeconds'>

export const SAMPLE_RATE = 16_000
/**
 * At 16,000 samples a second, 1600 last 0.1 seconds and take 3200 bytes.
 */
export const SAMPLES_PER_PIECE = 1600

/** Clean-ups meant for calls take a steady voice away after half a second. */
const AS_IT_IS = { echoCancellation: false, noiseSuppression: false, autoGainControl: false }

/**
 * Samples are clamped before scaling, because a 16-bit array wraps around: 1.2 would become 39320
 * and be stored as -26216. A last piece that isn't full is never posted.
 */
const WORKLET = `registerProcessor('pieces', class extends AudioWorkletProcessor {
  piece = new Int16Array(${SAMPLES_PER_PIECE})
  filled = 0
  process([[samples] = []]) {
    for (const sample of samples ?? []) {
      this.piece[this.filled++] = Math.max(-1, Math.min(1, sample)) * 32767
      if (this.filled < this.piece.length) continue
      this.port.postMessage(this.piece)
      this.piece = new Int16Array(${SAMPLES_PER_PIECE})
      this.filled = 0
    }
    return true
  }
})`

/** Hands out sound in pieces of a tenth of a second, until it is closed. */
export function listen({ microphone }: Hearing, onPiece: (pcm: Int16Array<ArrayBuffer>) => void): { close(): void } {
  const context = new AudioContext({ sampleRate: SAMPLE_RATE })
  let stream: MediaStream | undefined
  let isClosed = false

  async function open(): Promise<void> {
    const module = URL.createObjectURL(new Blob([WORKLET], { type: 'text/javascript' }))
    const [opened] = await Promise.all([openMicrophone(context), context.audioWorklet.addModule(module)])
    URL.revokeObjectURL(module)
    stream = opened
    // The caller may have closed while the browser was still asking for permission. There was no
    // stream to stop then, so closing is repeated now that there is one.
    if (isClosed) return close()
    const pieces = new AudioWorkletNode(context, 'pieces', { numberOfOutputs: 0 })
    pieces.port.onmessage = ({ data }: MessageEvent<Int16Array<ArrayBuffer>>) => {
      // Posed silence keeps the pace of real sound: as many pieces arrive, filled with zeros.
      if (!isClosed) onPiece(microphone === 'silence' ? data.fill(0) : data)
    }
    context.createMediaStreamSource(opened).connect(pieces)
  }

  function close(): void {
    isClosed = true
    for (const track of stream?.getTracks() ?? []) track.stop()
    if (context.state !== 'closed') context.close().catch(() => undefined)
  }

  // The caller already has its close function by now, so a failure is only logged and no piece
  // ever arrives.
  open().catch((error) => console.warn('The posed phone hears nothing', error))
  return { close }
}

/**
 * Bound to its owner, because browsers reject the call without it.
 */
const askBrowser = navigator.mediaDevices?.getUserMedia.bind(navigator.mediaDevices)

/** A machine without a microphone hears somebody murmur, so that everything can be tried there. */
export async function openMicrophone(context = new AudioContext()): Promise<MediaStream> {
  try {
    return await askBrowser({ audio: AS_IT_IS })
  } catch (error) {
    // Only a missing device is replaced. A denied permission, for one, goes on to the caller.
    if (error instanceof Error && error.name === 'NotFoundError') return murmur(context)
    throw error
  }
}

/** A low voice that speaks three syllables a second. */
function murmur(context: AudioContext): MediaStream {
  const voice = new OscillatorNode(context, { type: 'sawtooth', frequency: 140 })
  const mouth = new BiquadFilterNode(context, { type: 'bandpass', frequency: 700, Q: 1.2 })
  const breath = new GainNode(context, { gain: 0.4 })
  const syllables = new OscillatorNode(context, { type: 'sine', frequency: 3 })
  const melody = new OscillatorNode(context, { type: 'sine', frequency: 0.7 })
  const air = new MediaStreamAudioDestinationNode(context, { channelCount: 1 })
  voice.connect(mouth).connect(breath).connect(air)
  // A connection to a parameter adds to its own value. The loudness therefore swings between 0.05
  // and 0.75, and the pitch, by the line below, between 115 and 165 hertz.
  syllables.connect(new GainNode(context, { gain: 0.35 })).connect(breath.gain)
  melody.connect(new GainNode(context, { gain: 25 })).connect(voice.frequency)
  for (const source of [voice, syllables, melody]) source.start()
  return air.stream
}
