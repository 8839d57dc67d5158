export function randomBytes(length: number): Uint8Array<ArrayBuffer> {
  return crypto.getRandomValues(new Uint8Array(length))
}

/** Lower-case hexadecimal characters, exactly as many as asked for. */
export function randomHex(length: number): string {
  const bytes = randomBytes(Math.ceil(length / 2))
  return Array.from(bytes, (byte) => byte.toString(16).padStart(2, '0'))
    .join('')
    .slice(0, length)
}

/** Digits and lower-case letters, for ids that only have to differ. */
export function randomBase36(length: number): string {
  return Array.from(randomBytes(length), (byte) => (byte % 36).toString(36)).join('')
}

export function createUuid(): string {
  // Browsers offer their own only on secure origins, not on a phone that opens a computer's plain http address.
  if (typeof crypto.randomUUID === 'function') return crypto.randomUUID()
  const time = Date.now().toString(16).slice(0, 8)
  return `${randomHex(8)}-${randomHex(4)}-4${randomHex(3)}-${randomHex(4)}-${time}${randomHex(4)}`
}
