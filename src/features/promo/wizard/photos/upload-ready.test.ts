/*
 * Builds tiny JPEG and PNG files byte by byte and asks `isUploadReadyPhoto` about each. The files
 * have the structure that the check walks through, but no picture that could be decoded. Each
 * helper adds one layer: numbers, then notes, segments or chunks, then a whole file.
 */
import { expect, it } from 'vitest'
import { isUploadReadyPhoto } from './upload-ready'

const text = (value: string): number[] => value.split('').map((character) => character.charCodeAt(0))
const u16 = (value: number): number[] => [value >> 8, value & 0xff]
const u32 = (value: number): number[] => [...u16(value >>> 16), ...u16(value & 0xffff)]

/** Notes of a camera that hold one entry. */
const exif = (orientation: number, { tag = 274, type = 3 } = {}): number[] =>
  [text('MM'), u16(42), u32(8), u16(1), u16(tag), u16(type), u32(1), u16(orientation), u16(0)].flat()
/**
 * The same single entry with the low byte first: 18, 1 is 1 * 256 + 18 = 274, then type 3, a count
 * of 1 and orientation 6.
 */
const littleExif = [text('II'), [42, 0, 8, 0, 0, 0, 1, 0, 18, 1, 3, 0, 1, 0, 0, 0, 6, 0, 0, 0]].flat()

/**
 * The size counts its own two bytes, so one byte of data is written with size 3.
 */
const segment = (marker: number, data: number[]): number[] => [0xff, marker, ...u16(data.length + 2), ...data]
/**
 * Height and width are 64. The number of colours lands at index 5 of the data, where the check
 * reads it.
 */
const frame = (bits: number, colours: number): number[] => segment(0xc0, [bits, 0, 64, 0, 64, colours])
/**
 * A scan header, two bytes in place of picture data, and the end marker. Cutting off the last two
 * bytes makes a photo that breaks off.
 */
const scan = [...segment(0xda, [0]), 7, 7, 0xff, 0xd9]
const jpeg = (...segments: number[][]): number[] => [0xff, 0xd8, ...segments.flat()]

/**
 * The four zeros stand where the checksum belongs; the check doesn't compare it.
 */
const chunk = (name: string, data: number[] = []): number[] => [...u32(data.length), ...text(name), ...data, 0, 0, 0, 0]
const png = (depth: number, colour: number, ...chunks: number[][]): number[] => [
  0x89,
  ...text('PNG\r\n\x1a\n'),
  ...chunk('IHDR', [...u32(64), ...u32(64), depth, colour, 0, 0, 0]),
  ...chunks.flat(),
]
const end = chunk('IEND')
const whole = [chunk('IDAT', [1, 2]), end]

// Each row gives the declared type, the bytes and the expected answer. The note that breaks off
// keeps 16 of its 22 bytes, too few for its one entry. The JPEG declared as a PNG shows that the
// declared type picks the check, which then fails on the signature.
it.each([
  ['a photo in colour', 'image/jpeg', jpeg(frame(8, 3), scan), true],
  [
    'a grey one with an upright note',
    'image/jpg',
    jpeg(segment(0xe1, [...text('Exif\0\0'), ...exif(1)]), frame(8, 1), scan),
    true,
  ],
  [
    'a photo turned by its note',
    'image/jpeg',
    jpeg(segment(0xe1, [...text('Exif\0\0'), ...exif(6)]), frame(8, 3), scan),
    false,
  ],
  [
    'one turned by a note the other way round',
    'image/jpeg',
    jpeg(segment(0xe1, [...text('Exif\0\0'), ...littleExif]), frame(8, 3), scan),
    false,
  ],
  [
    'a note that breaks off',
    'image/jpeg',
    jpeg(segment(0xe1, [...text('Exif\0\0'), ...exif(1).slice(0, 16)]), frame(8, 3), scan),
    false,
  ],
  ['two pictures in one file', 'image/jpeg', jpeg(segment(0xe2, text('MPF\0')), frame(8, 3), scan), false],
  ['colours of a printer', 'image/jpeg', jpeg(frame(8, 4), scan), false],
  ['12 bits', 'image/jpeg', jpeg(frame(12, 3), scan), false],
  ['a photo that breaks off', 'image/jpeg', jpeg(frame(8, 3), scan.slice(0, -2)), false],
  ['a segment longer than the file', 'image/jpeg', [0xff, 0xd8, 0xff, 0xe0, 0xff, 0xff, 0], false],
  ['a drawing', 'image/png', png(8, 6, ...whole), true],
  ['a grey drawing of 16 bits', 'image/png', png(16, 0, ...whole), false],
  ['a palette', 'image/png', png(8, 3, ...whole), false],
  ['a moving picture', 'image/png', png(8, 6, chunk('acTL', [1]), ...whole), false],
  ['a drawing turned by a note', 'image/png', png(8, 6, chunk('eXIf', exif(3)), ...whole), false],
  ['a drawing without an end', 'image/png', png(8, 6, chunk('IDAT', [1])), false],
  ['a photo that calls itself a drawing', 'image/png', jpeg(frame(8, 3), scan), false],
  ['a WebP', 'image/webp', text('RIFF----WEBPVP8 '), false],
])('sends %s as it is: %4$s', async (_, type, bytes, isReady) => {
  expect(await isUploadReadyPhoto(new Blob([Uint8Array.from(bytes)], { type }))).toBe(isReady)
})
