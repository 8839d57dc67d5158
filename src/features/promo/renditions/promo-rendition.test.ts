/*
 * Checks that a picture becomes a record, that JSON passes through, and that unfit pictures are
 * refused. A small client stands in for the real one and answers with the given data and headers.
 */
import { expect, it } from 'vitest'
import { fetchPromoRendition } from './promo-rendition'

const clientWith = (data: unknown, headers: Record<string, string> = {}) => ({
  request: async () => ({ data, status: 200, requestId: 'r', headers: new Headers(headers) }),
})
/**
 * The bytes after the given start are zero.
 */
const pictureOf = (bytes: number, ...start: number[]): Uint8Array => {
  const picture = new Uint8Array(bytes)
  picture.set(start)
  return picture
}
const JPEG = [0xff, 0xd8, 0xff]

// The three bytes ff d8 ff are '/9j/' in base64. The width becomes a number and a missing height
// 0, while the source's byte count stays text.
it('makes of a picture the record that others get as JSON', async () => {
  const headers = { 'X-Promo-Rendition': 'thumbnail.v1', 'X-Promo-Width': '120', 'X-Promo-Source-Bytes': '900' }
  const record = await fetchPromoRendition(clientWith(pictureOf(3, ...JPEG), headers), '/p', 'thumbnail')
  expect(record).toMatchObject({
    url: 'data:image/jpeg;base64,/9j/',
    byte_count: 3,
    width: 120,
    height: 0,
    sha256: '',
    source: { media_version_ref: '', byte_count: '900' },
  })
  const json = { url: 'data:…' }
  expect(await fetchPromoRendition(clientWith(json), '/p', 'preview')).toBe(json)
})

// The limit itself, 98,304, is allowed and one byte more is not. Each bad row breaks a single
// condition.
it.each([
  ['of the greatest size', 98_304, JPEG, 'thumbnail.v1', true],
  ['that is too large', 98_305, JPEG, 'thumbnail.v1', false],
  ['that is a PNG', 900, [0x89, 0x50, 0x4e], 'thumbnail.v1', false],
  ['of another rendition', 900, JPEG, 'preview.v1', false],
])('judges a picture %s', async (_what, bytes, start, name, isGood) => {
  const client = clientWith(pictureOf(bytes, ...start), { 'X-Promo-Rendition': name })
  // A rejection becomes a value here, so one check serves both outcomes.
  const outcome = await fetchPromoRendition(client, '/p', 'thumbnail').catch((error: unknown) => error)
  expect(outcome instanceof TypeError).toBe(!isGood)
})
