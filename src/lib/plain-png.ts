/** What a picture is made of, row by row: three bytes for each dot. */
export interface Dots {
  width: number
  height: number
  /**
   * `rowsOf` takes this off its object before calling it, so it can't rely on `this`. Values
   * should lie within 0 to 255: a byte array wraps 256 to 0.
   */
  colourAt(x: number, y: number): readonly [red: number, green: number, blue: number]
}

const SIGNATURE = [137, 80, 78, 71, 13, 10, 26, 10]
const TRUECOLOUR = [8, 2, 0, 0, 0]
/**
 * A stored block gives its length in 16 bits, so longer data has to be split.
 */
const LONGEST_BLOCK = 0xffff

/** A PNG file written without a canvas: the same picture is the same file on every phone. Nothing is compressed. */
export function encodePlainPng(dots: Dots): Uint8Array {
  const size = [...bigEndian(dots.width), ...bigEndian(dots.height)]
  return join([
    SIGNATURE,
    chunk('IHDR', [...size, ...TRUECOLOUR]),
    chunk('IDAT', storeInZlib(rowsOf(dots))),
    chunk('IEND', []),
  ])
}

/** Each row begins with a 0: no filter. */
function rowsOf({ width, height, colourAt }: Dots): Uint8Array {
  // A picture of 2 by 3 dots takes 3 * (1 + 6) = 21 bytes.
  const rows = new Uint8Array(height * (1 + width * 3))
  let at = 0
  for (let y = 0; y < height; y += 1) {
    // Steps over the filter byte, which is 0 already in a new array.
    at += 1
    for (let x = 0; x < width; x += 1) {
      rows.set(colourAt(x, y), at)
      at += 3
    }
  }
  return rows
}

function storeInZlib(data: Uint8Array): Uint8Array {
  const pieces: ArrayLike<number>[] = [[0x78, 0x01]]
  for (let start = 0; start < data.length; start += LONGEST_BLOCK) {
    const block = data.subarray(start, start + LONGEST_BLOCK)
    const isLast = start + block.length === data.length
    const { length } = block
    // The last-block flag, then the length and its complement, both low byte first. 70,000 bytes
    // become blocks of 65,535 and 4,465, and only the second is flagged.
    pieces.push([isLast ? 1 : 0, length & 0xff, length >> 8, ~length & 0xff, (~length >> 8) & 0xff], block)
  }
  return join([...pieces, bigEndian(adler32(data))])
}

function chunk(type: string, data: ArrayLike<number>): Uint8Array {
  // The checksum covers the type and the data, while the length in front counts the data alone.
  const named = join([Array.from(type, (letter) => letter.charCodeAt(0)), data])
  return join([bigEndian(data.length), named, bigEndian(crc32(named))])
}

function adler32(data: Uint8Array): number {
  let [low, high] = [1, 0]
  for (const byte of data) {
    low = (low + byte) % 65521
    high = (high + low) % 65521
  }
  // Multiplied, not shifted: `<<` would give a negative number once `high` reaches 32768.
  return high * 65536 + low
}

function crc32(data: Uint8Array): number {
  let crc = 0xffffffff
  for (const byte of data) {
    crc ^= byte
    for (let bit = 0; bit < 8; bit += 1) crc = crc & 1 ? (crc >>> 1) ^ 0xedb88320 : crc >>> 1
  }
  // `~` gives a signed number; `>>> 0` makes it unsigned again.
  return ~crc >>> 0
}

/**
 * Highest byte first: 258 becomes 0, 0, 1, 2.
 */
const bigEndian = (value: number): number[] => [24, 16, 8, 0].map((shift) => (value >>> shift) & 0xff)

function join(pieces: readonly ArrayLike<number>[]): Uint8Array {
  const whole = new Uint8Array(pieces.reduce((length, piece) => length + piece.length, 0))
  let at = 0
  for (const piece of pieces) {
    whole.set(piece, at)
    at += piece.length
  }
  return whole
}
