import type { ViewContext, ViewModule } from '@/platform/view-link'

export interface WaveformWatched {
  /** A whole sound file. */
  request: { id: number; encoded: Uint8Array<ArrayBuffer> }
}
export interface WaveformCalls {
  /** Null: it can't be read. */
  receiveWaveform: { id: number; peaks: number[] | null }
}

const BARS = 30
/** Keeps a whisper from looking like a shout. */
const QUIETEST_PEAK = 0.06

/** Says how loud a recording is from its beginning to its end, in bars from 0 to 1. */
export function ceremonyWaveformDecoder({ call }: ViewContext<WaveformCalls>): ViewModule<WaveformWatched> {
  return {
    async change(_name, { id, encoded }) {
      call('receiveWaveform', { id, peaks: await measure(encoded).catch(() => null) })
    },
    destroy: () => undefined,
  }
}

async function measure(encoded: Uint8Array<ArrayBuffer>): Promise<number[]> {
  const sound = await new OfflineAudioContext(1, 1, 16_000).decodeAudioData(encoded.buffer)
  return peaksOf(Array.from({ length: sound.numberOfChannels }, (_, channel) => sound.getChannelData(channel)))
}

export function peaksOf(channels: readonly Float32Array[]): number[] {
  const loudest = Array.from({ length: BARS }, (_, bar) => Math.max(0, ...channels.map((sound) => peakOf(sound, bar))))
  const highest = Math.max(QUIETEST_PEAK, ...loudest)
  return loudest.map((peak) => Math.sqrt(peak / highest))
}

function peakOf(sound: Float32Array, bar: number): number {
  const start = Math.floor((bar * sound.length) / BARS)
  const end = Math.max(start + 1, Math.floor(((bar + 1) * sound.length) / BARS))
  return sound
    .subarray(start, end)
    .reduce((peak, sample) => (Number.isFinite(sample) ? Math.max(peak, Math.abs(sample)) : peak), 0)
}
