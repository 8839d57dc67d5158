/**
 * UTF-8 as the service computes digests over it: half of a surrogate pair becomes three bytes of its own, where
 * `TextEncoder` would write a replacement character.
 */
export function encodeUtf8(text: string): Uint8Array<ArrayBuffer> {
  const bytes: number[] = []
  for (const character of text) {
    const code = character.codePointAt(0) ?? 0
    const follower = (shift: number) => 0x80 | ((code >> shift) & 0x3f)
    if (code < 0x80) bytes.push(code)
    else if (code < 0x800) bytes.push(0xc0 | (code >> 6), follower(0))
    else if (code < 0x10000) bytes.push(0xe0 | (code >> 12), follower(6), follower(0))
    else bytes.push(0xf0 | (code >> 18), follower(12), follower(6), follower(0))
  }
  return Uint8Array.from(bytes)
}

/** Gives null for anything but unpadded base64url of UTF-8 text. */
export function decodeBase64UrlUtf8(text: string): string | null {
  if (!/^[\w-]*$/.test(text)) return null
  // One character left over is only 6 bits and no byte; `atob` refuses it.
  const whole = text.length % 4 === 1 ? text.slice(0, -1) : text
  const binary = atob(whole.replaceAll('-', '+').replaceAll('_', '/'))
  return decodeUtf8(Uint8Array.from(binary, (character) => character.charCodeAt(0)))
}

// `TextDecoder` refuses the halves of surrogate pairs that `encodeUtf8` writes.
function decodeUtf8(bytes: Uint8Array): string | null {
  let text = ''
  let rest = bytes
  while (rest.length > 0) {
    const [lead = 0] = rest
    const length = characterLength(lead)
    const followers = rest.subarray(1, length)
    if (length === 0 || followers.length < length - 1 || followers.some((byte) => byte >> 6 !== 0b10)) return null
    const leadBits = length === 1 ? lead : lead & (0x7f >> length)
    const code = followers.reduce((bits, byte) => (bits << 6) | (byte & 0x3f), leadBits)
    if (code > 0x10ffff) return null
    text += String.fromCodePoint(code)
    rest = rest.subarray(length)
  }
  return text
}

/** How many bytes a character has that begins with this one; 0 when none does. */
function characterLength(lead: number): number {
  if (lead < 0x80) return 1
  if (lead >> 5 === 0b110) return 2
  if (lead >> 4 === 0b1110) return 3
  return lead >> 3 === 0b11110 ? 4 : 0
}

/** Standard base64 with padding. */
export function encodeBase64(bytes: Uint8Array): string {
  let binary = ''
  // A call takes a limited number of arguments, and pictures have millions of bytes.
  for (let start = 0; start < bytes.length; start += 0x8000) {
    binary += String.fromCharCode(...bytes.subarray(start, start + 0x8000))
  }
  return btoa(binary)
}
