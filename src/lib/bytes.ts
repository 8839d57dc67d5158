/** Bytes that a platform call gave in one of several forms; null when there are none. */
export function toNonEmptyBytes(value: unknown): Uint8Array | null {
  const bytes = bytesOf(value)
  return bytes && bytes.length > 0 ? bytes : null
}

function bytesOf(value: unknown): Uint8Array | null {
  if (value instanceof Uint8Array) return value
  if (value instanceof ArrayBuffer) return new Uint8Array(value)
  return ArrayBuffer.isView(value) ? new Uint8Array(value.buffer, value.byteOffset, value.byteLength).slice() : null
}

/** The same bytes as the browser's own calls want them. Nothing is copied, which counts for a recording of minutes. */
export function inOwnBuffer(bytes: Uint8Array): Uint8Array<ArrayBuffer> {
  const { buffer, byteOffset, byteLength } = bytes
  return buffer instanceof ArrayBuffer ? new Uint8Array(buffer, byteOffset, byteLength) : new Uint8Array(bytes)
}

/** One byte for each character. */
export function binaryTextToBytes(text: string): Uint8Array<ArrayBuffer> {
  const bytes = new Uint8Array(text.length)
  for (let index = 0; index < text.length; index += 1) bytes[index] = text.charCodeAt(index)
  return bytes
}

interface Base64Reader {
  /** Newer browsers only. Four times as fast, which counts for a recording of minutes. */
  fromBase64?(text: string): Uint8Array<ArrayBuffer>
}

/** Throws when the text is no base64. */
export function base64ToBytes(text: string): Uint8Array<ArrayBuffer> {
  const reader: Base64Reader & Uint8ArrayConstructor = Uint8Array
  return reader.fromBase64?.(text) ?? binaryTextToBytes(atob(text))
}

/**
 * Goes through something long, piece by piece: between two of them a slow phone can answer a tap. A message port isn't slowed
 * down while the app is hidden, as a timer is.
 */
export async function inPieces(
  length: number,
  size: number,
  take: (start: number, end: number) => void,
): Promise<void> {
  const { port1, port2 } = new MessageChannel()
  const pause = () =>
    new Promise((resolve) => {
      port1.onmessage = resolve
      port2.postMessage(null)
    })
  try {
    for (let start = 0; start < length; start += size) {
      take(start, Math.min(length, start + size))
      await pause()
    }
  } finally {
    port1.close()
  }
}

/** Four characters are three bytes, so each piece can be read alone. */
const PIECE = 4 * 65_536

/** Reads base64 of minutes of sound or film. */
export async function longBase64ToBytes(text: string): Promise<Uint8Array<ArrayBuffer>> {
  // Text that is broken into lines can't be cut by counting.
  if (text.length <= PIECE || /\s/.test(text.slice(0, 100))) return base64ToBytes(text)
  const padding = text.endsWith('==') ? 2 : text.endsWith('=') ? 1 : 0
  const bytes = new Uint8Array((text.length / 4) * 3 - padding)
  await inPieces(text.length, PIECE, (start, end) => bytes.set(base64ToBytes(text.slice(start, end)), (start / 4) * 3))
  return bytes
}

/** The bytes of a "data:" address; null for any other text. */
export function dataUrlToBytes(text: string): Uint8Array<ArrayBuffer> | null {
  const comma = text.indexOf(',')
  return text.startsWith('data:') && comma > 0 ? base64ToBytes(text.slice(comma + 1)) : null
}

/** Some phones hand out more than the file: what follows its declared size is not part of it. */
export function clipBufferToDeclaredSize(bytes: Uint8Array, declaredBytes: number | undefined): Uint8Array {
  const size = Math.floor(declaredBytes ?? 0)
  return Number.isFinite(size) && size > 0 && bytes.length > size ? bytes.slice(0, size) : bytes
}
