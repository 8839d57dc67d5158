import { createHash } from 'node:crypto'
import { readFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { fileURLToPath } from 'node:url'
import type { PromoRendition } from '@/features/promo/workbench/records/image-payload'
import type { PromoMediaRef } from '@/features/promo/workbench/records/fields'
import { readStill } from '../../films/films'
import { Refusal } from '../../replies'

/** The longest side and the size of a whole picture are free, those of its small ones aren't. */
const ENDINGS = { preview: '-preview', thumbnail: '-thumbnail' } as const
type Order = keyof typeof ENDINGS

// A `new URL()` would be rewritten to a web address in tests that pose a browser.
const FILES = join(dirname(fileURLToPath(import.meta.url)), 'files')

function readFile(name: string): Buffer | undefined {
  try {
    return readFileSync(join(FILES, `${name}.webp`))
  } catch {
    return undefined
  }
}

/**
 * Drawn by `dev/artwork/promo`; places are stills of the sample films. What follows a dot makes a new file of a picture, so
 * that a second drawing has a digest of its own.
 */
function readPicture(reference: string): Buffer | undefined {
  const [name = '', copy] = reference.split('.')
  if (!/^[a-z]+(-[a-z]+)?(-\d)?$/.test(name)) return undefined
  const still = readStill(name)
  const bytes = still ? Buffer.from(still) : readFile(name)
  return bytes && copy ? Buffer.concat([bytes, Buffer.from(copy)]) : bytes
}

const digestOf = (content: Buffer | string): string => createHash('sha256').update(content).digest('hex')
const typeOf = (bytes: Buffer): 'image/jpeg' | 'image/webp' => (bytes[0] === 0xff ? 'image/jpeg' : 'image/webp')

const describe = (bytes: Buffer) => ({
  mime_type: typeOf(bytes),
  url: `data:${typeOf(bytes)};base64,${bytes.toString('base64')}`,
  sha256: digestOf(bytes),
  byte_count: bytes.length,
})

const known = new Map<string, PromoMediaRef>()

/** Names a picture by what its file holds. */
export function mediumOf(reference: string, role = 'main'): PromoMediaRef {
  const bytes = known.has(reference) ? undefined : readPicture(reference)
  const medium = known.get(reference) ?? {
    media_version_ref: reference,
    // A picture that is lost has a name all the same.
    sha256: digestOf(bytes ?? reference),
    byte_count: String(bytes?.length ?? 1),
  }
  known.set(reference, medium)
  return { ...medium, role }
}

/** The picture itself, in a "data:" address. */
export function describePicture(reference: string): ReturnType<typeof describe> {
  const whole = readPicture(reference)
  if (!whole) throw new Refusal(404, 'promo_workbench_media_missing')
  return describe(whole)
}

/** The picture itself, or a small one where there is one. */
export function answerPicture(reference: string, order?: string | null): Response {
  const whole = describePicture(reference)
  const wanted = order === 'preview' || order === 'thumbnail' ? order : undefined
  const small = wanted && readFile(`${reference.split('.')[0]}${ENDINGS[wanted]}`)
  return Response.json(small ? describeSmall(reference, small, wanted) : whole)
}

function describeSmall(reference: string, bytes: Buffer, order: Order): PromoRendition {
  const { role: _role, ...source } = mediumOf(reference)
  return {
    ...describe(bytes),
    rendition: `${order}.v1`,
    source: { ...source, role: undefined },
    width: bytes.readUIntLE(24, 3) + 1,
    height: bytes.readUIntLE(27, 3) + 1,
  }
}
