/*
 * Checks long base64 against the same bytes, unbroken and in lines of 76 characters.
 */
import { expect, it } from 'vitest'
import { longBase64ToBytes } from './bytes'

// 196,608 bytes fill one piece of 262,144 characters exactly; one byte more needs a second, padded
// piece.
it.each([1, 2, 3, 65_536 * 3, 65_536 * 3 + 1, 500_000])(
  'reads %i bytes whole, however long their text is',
  async (size) => {
    const bytes = Uint8Array.from({ length: size }, (_, index) => (index * 7) % 256)
    const text = Buffer.from(bytes).toString('base64')
    expect(Buffer.compare(await longBase64ToBytes(text), bytes)).toBe(0)
    const lines = text.replace(/.{76}/g, '$&\n')
    expect(Buffer.compare(await longBase64ToBytes(lines), bytes)).toBe(0)
  },
)
