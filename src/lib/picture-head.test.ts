/*
 * Checks format and size as read from hand-made headers, from real files and from content of other
 * kinds.
 */
import { readFileSync } from 'node:fs'
import { expect, it } from 'vitest'
import { readPictureHead } from './picture-head'

/**
 * One character becomes one byte, so '\xff' stands for the byte 0xff.
 */
const bytes = (text: string): Uint8Array => Uint8Array.from(text, (character) => character.charCodeAt(0))
/**
 * The four bytes after the first 0x2f read as 0x0095c12f, low byte first: the lowest 14 bits are
 * 303 and the next 14 are 599, each one less than the side.
 */
const lossless = 'RIFF....WEBPVP8L....\x2f\x2f\xc1\x95\x00'

// The camera's JPEG has a segment to jump over and a filling 0xff before its frame marker; the
// later one claims a segment that runs past the end.
it.each([
  ['a PNG', '\x89PNG\r\n\x1a\n....IHDR\x00\x00\x75\x30\x00\x00\x75\x30', { width: 30_000, height: 30_000 }],
  [
    "a camera's JPEG",
    '\xff\xd8\xff\xe1\x00\x04..\xff\xff\xc2\x00\x11\x08\x0b\xb8\x0f\xa0',
    { width: 4000, height: 3000 },
  ],
  ['a JPEG that says it later', '\xff\xd8\xff\xe1\xff\xff..', undefined],
  ['a lossless WebP', lossless.padEnd(30, '.'), { width: 304, height: 600 }],
  ['a WebP with more to it', 'RIFF....WEBPVP8X........\x2f\x75\x00\x0f\x27\x00', { width: 30_000, height: 10_000 }],
])('tells the size of %s', (_, text, size) => {
  expect(readPictureHead(bytes(text)).size).toEqual(size)
})

it('reads real files', () => {
  // Relative paths are resolved from the working directory, so the tests must start at the
  // project's root.
  const read = (path: string) => readPictureHead(readFileSync(path))
  expect(read('service/promo/pictures/files/qinghe-young.webp')).toMatchObject({ format: 'webp' })
  expect(read('service/cast/sample-photo.jpg')).toEqual({ format: 'jpeg', size: { width: 720, height: 960 } })
  expect(read('public/static/lumo-logo.png')).toEqual({ format: 'png', size: { width: 256, height: 256 } })
})

it.each(['GIF89a\x01\x00', '....ftypheic', '%PDF-1.7', '<svg>', ''])('knows that %j is none of them', (text) => {
  expect(readPictureHead(bytes(text)).format).toBe('other')
})
