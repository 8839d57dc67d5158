/*
 * Checks the drawn picture down to its bytes, and which texts count as a code. `fileOf` draws
 * through `renderQrImage` and gives back the PNG file; `read` unpacks its rows and lets jsQR look
 * at them. The remaining tests feed wrong contents to the drawing and wrong or older texts to the
 * parsers.
 */
import { inflateSync } from 'node:zlib'
import jsQR from 'jsqr'
import { expect, it } from 'vitest'
import { renderQrImage } from './qr-image'
import { buildProfileQrPayload, isProfileQrCode, parseFriendQr, parseProfileQr } from './qr-payload'

/**
 * Holds one of each kind of character that a code may have: small and capital letter, hyphen,
 * underscore and digit.
 */
const CODE = 'a-Z_0'.padEnd(43, 'k')
const payload = buildProfileQrPayload({ code: CODE })
const friendQr = (card: object, end = ''): string =>
  `lumo:friend-qr:v1:${Buffer.from(JSON.stringify(card)).toString('base64url')}${end}`
/**
 * `r` has spaces around it and must come back with them, since only blank text is refused. `more`
 * is a key the schema doesn't know and must do no harm.
 */
const card = { i: 'friend_qr_scan', r: ' r ', t: 't', e: '2026-12-24T13:00:00Z', more: 1 }

async function fileOf(...question: Parameters<typeof renderQrImage>): Promise<Buffer> {
  const image = await renderQrImage(...question)
  if (!image.ok) throw new Error(image.message)
  return Buffer.from(image.dataUrl.replace('data:image/png;base64,', ''), 'base64')
}

/** What a reader sees that looks at the picture on black. */
function read(file: Buffer): string | undefined {
  // The pixel data starts after 8 bytes of signature, 25 of header chunk and 8 of length and type:
  // 41. It is 93120 bytes long, so it ends at 93161.
  const rows = inflateSync(file.subarray(41, 93161))
  const side = 240
  // Starts as zeros, which is black. The 176 dots lie in the middle of 240, leaving (240 − 176) /
  // 2 = 32 on each side.
  const pixels = new Uint8ClampedArray(side * side * 4)
  for (let y = 0; y < 176; y += 1) {
    for (let x = 0; x < 176; x += 1) {
      pixels.set(rows.subarray(y * 529 + 1 + x * 3, y * 529 + 4 + x * 3), ((y + 32) * side + x + 32) * 4)
    }
  }
  // Inversion is off, so the code must be found as dark on light.
  return jsQR(pixels, side, side, { inversionAttempts: 'dontInvert' })?.data
}

it('draws the same file on every phone', async () => {
  const file = await fileOf(payload)
  expect(file).toHaveLength(93177)
  expect(file.subarray(0, 33).toString('hex')).toBe(
    '89504e470d0a1a0a0000000d49484452000000b0000000b0080200000020d57309',
  )
  expect(file.subarray(33, 48).toString('hex')).toBe('00016bc0494441547801' + '00ffff0000')
  expect(file.subarray(-12).toString('hex')).toBe('0000000049454e44ae426082')
  // Unpacked, each of the 176 rows has one filter byte and 176 × 3 colour bytes, 529 together,
  // which makes 93104.
  const rows = inflateSync(file.subarray(41, 93161))
  // A symbol of 33 modules: the first is five dots wide and a bit, and dark.
  expect([rows.length, rows[1 + 5 * 3], rows[529 * 6 + 1 + 6 * 3]]).toEqual([93104, 17, 255])
})

it('saves a picture that can be read on the black of an album', async () => {
  expect(read(await fileOf(payload, { forAlbum: true }))).toBe(payload.value)
})

it.each([
  ['another code', { ...payload, revision: 'b'.repeat(43) }],
  ['no code', { ...payload, revision: '' }],
  ['a friend code of another kind', { ...payload, intent: 'friend_qr_scan' }],
  ['an unknown purpose', { ...payload, intent: 'watch' }],
])('draws nothing for %s', async (_name, content) => {
  expect(await renderQrImage(content)).toEqual({ ok: false, message: '二维码内容无效' })
})

it.each(['k'.repeat(42), 'k'.repeat(44), `${'k'.repeat(42)}+`, `${'k'.repeat(42)} `])('refuses the code %s', (code) => {
  expect([isProfileQrCode(code), parseProfileQr(`lumo:profile-qr:v1:${code}`)]).toEqual([false, null])
  expect(() => buildProfileQrPayload({ code })).toThrow('invalid_profile_qr')
})

// The second row ended in 2020 and is still accepted: the parser checks the form of `e`, not the
// clock.
it.each([
  [friendQr(card), { ok: true, revision: ' r ', token: 't' }],
  [friendQr({ ...card, e: '2020-12-24T12:00:00Z' }), { ok: true }],
  [friendQr({ ...card, i: 'profile_qr_view' }), { reasonCode: 'invalid' }],
  [friendQr({ ...card, r: ' ' }), { reasonCode: 'invalid' }],
  [friendQr(card, '='), { reasonCode: 'invalid' }],
  ['lumo:friend-qr:v1:', { reasonCode: 'invalid' }],
  ['https://example.test', { reasonCode: 'invalid' }],
])('reads the older card %s', (text, expected) => {
  expect(parseFriendQr(text)).toMatchObject(expected)
})
