import { listen, SAMPLE_RATE, type Hearing } from './hearing'

const HEADER_BYTES = 44
const LOUDEST = 32_767

/** Everything that is heard from now on. */
export interface PosedTake {
  readonly startedAt: number
  readonly firstPieceAt: () => number | undefined
  /** Pieces since the last call. */
  drain(): Int16Array<ArrayBuffer>[]
  /** The loudest since the last call, up to 32767. */
  takePeak(): number
  /** Ends it, and gives it as a WAV file, whatever its name will say: so the local back end can hear it. */
  end(): { file: Uint8Array<ArrayBuffer>; pcmBytes: number; durationMs: number }
}

export function startTake(hearing: Hearing): PosedTake {
  const startedAt = Date.now()
  const pieces: Int16Array<ArrayBuffer>[] = []
  let drained = 0
  let peak = 0
  /** Whoever asks between two pieces hears the last one still. */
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
      const file = createWav(pieces)
      const pcmBytes = file.length - HEADER_BYTES
      return { file, pcmBytes, durationMs: Math.round(pcmBytes / 2 / (SAMPLE_RATE / 1000)) }
    },
  }
}

function createWav(pieces: readonly Int16Array[]): Uint8Array<ArrayBuffer> {
  const pcmBytes = pieces.reduce((bytes, piece) => bytes + piece.byteLength, 0)
  const file = new Uint8Array(HEADER_BYTES + pcmBytes)
  const header = new DataView(file.buffer)
  const write = (offset: number, text: string): void => file.set(new TextEncoder().encode(text), offset)
  write(0, 'RIFF')
  header.setUint32(4, file.length - 8, true)
  write(8, 'WAVEfmt ')
  header.setUint32(16, 16, true)
  header.setUint16(20, 1, true)
  header.setUint16(22, 1, true)
  header.setUint32(24, SAMPLE_RATE, true)
  header.setUint32(28, SAMPLE_RATE * 2, true)
  header.setUint16(32, 2, true)
  header.setUint16(34, 16, true)
  write(36, 'data')
  header.setUint32(40, pcmBytes, true)
  let offset = HEADER_BYTES
  for (const piece of pieces) {
    file.set(new Uint8Array(piece.buffer, piece.byteOffset, piece.byteLength), offset)
    offset += piece.byteLength
  }
  return file
}
