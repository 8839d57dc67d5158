import { createWav, WAV_HEADER_BYTES } from '../../wav-file'
import { listen, SAMPLE_RATE, SAMPLES_PER_PIECE, type Hearing } from './hearing'

const LOUDEST = 32_767

/** Everything that is heard from now on. */
export interface PosedTake {
  readonly startedAt: number
  readonly firstPieceAt: () => number | undefined
  /** Pieces since the last call. */
  drain(): Int16Array<ArrayBuffer>[]
  /** The loudest since the last call, up to 32767. */
  takePeak(): number
  /** Ends it, and gives it as a WAV file, also if its name will say otherwise: so the local back end can hear it. */
  end(): { file: Uint8Array<ArrayBuffer>; pcmBytes: number; durationMs: number }
}

export function startTake(hearing: Hearing): PosedTake {
  const startedAt = Date.now()
  const pieces: Int16Array<ArrayBuffer>[] = []
  let drained = 0
  let peak = 0
  /** Between two pieces the last one counts. */
  let isPeakTaken = true
  let firstPieceAt: number | undefined
  const ear = listen(hearing, (pcm) => {
    firstPieceAt ??= Date.now()
    pieces.push(pcm)
    peak = pcm.reduce((loudest, sample) => Math.max(loudest, Math.abs(sample)), isPeakTaken ? 0 : peak)
    isPeakTaken = false
  })
  return {
    startedAt,
    firstPieceAt: () => firstPieceAt,
    drain() {
      const fresh = pieces.slice(drained)
      drained = pieces.length
      return fresh
    },
    takePeak() {
      isPeakTaken = true
      return Math.min(LOUDEST, peak)
    },
    end() {
      ear.close()
      const file = createWav(stretch(pieces, hearing.takeSeconds), SAMPLE_RATE)
      const pcmBytes = file.length - WAV_HEADER_BYTES
      return { file, pcmBytes, durationMs: Math.round(pcmBytes / 2 / (SAMPLE_RATE / 1000)) }
    },
  }
}

function stretch(pieces: readonly Int16Array[], seconds: number): readonly Int16Array[] {
  const wanted = Math.round((seconds * SAMPLE_RATE) / SAMPLES_PER_PIECE)
  if (pieces.length === 0 || pieces.length >= wanted) return pieces
  return Array.from({ length: wanted }, (_, index) => pieces[index % pieces.length] ?? new Int16Array())
}
