/**
 * Builds a WAV file in memory: a header of 44 bytes, followed by the samples of all pieces in
 * their order.
 */
export const WAV_HEADER_BYTES = 44

/** A file of plain sound: one channel of 16 bits a sample. */
export function createWav(pieces: readonly Int16Array[], sampleRate: number): Uint8Array<ArrayBuffer> {
  const pcmBytes = pieces.reduce((bytes, piece) => bytes + piece.byteLength, 0)
  const file = new Uint8Array(WAV_HEADER_BYTES + pcmBytes)
  const header = new DataView(file.buffer)
  const write = (offset: number, text: string): void => file.set(new TextEncoder().encode(text), offset)
  write(0, 'RIFF')
  // The size counts only what follows this field, hence minus 8: with 100 bytes of sound the file
  // has 144 and this says 136. "true" writes little-endian, as RIFF demands.
  header.setUint32(4, file.length - 8, true)
  write(8, 'WAVEfmt ')
  header.setUint32(16, 16, true)
  header.setUint16(20, 1, true)
  header.setUint16(22, 1, true)
  header.setUint32(24, sampleRate, true)
  // Bytes per second, at 2 bytes a sample and one channel: 16 000 samples give 32 000.
  header.setUint32(28, sampleRate * 2, true)
  header.setUint16(32, 2, true)
  header.setUint16(34, 16, true)
  write(36, 'data')
  header.setUint32(40, pcmBytes, true)
  let offset = WAV_HEADER_BYTES
  for (const piece of pieces) {
    // A piece may be a view of part of a larger buffer. Without its offset and length, samples
    // from outside the piece would be copied too.
    file.set(new Uint8Array(piece.buffer, piece.byteOffset, piece.byteLength), offset)
    offset += piece.byteLength
  }
  return file
}
