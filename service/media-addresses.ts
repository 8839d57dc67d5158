import { createHmac, timingSafeEqual } from 'node:crypto'
import { MEDIA_ORIGIN } from '../dev/media-places'
import { Refusal } from './replies'

/** So long can an address of a video be used. */
export const ADDRESS_MS = 10 * 60_000

// Guards nothing: everybody may watch sample videos. It is here so that addresses end, and outlive a restart until then.
const KEY = 'sample videos'

const signatureOf = (path: string, until: string): Buffer =>
  createHmac('sha256', KEY).update(`${path} ${until}`).digest()

/** What a path of the local back end needs behind it; `untilMs` makes each address a new one. */
export const signedQuery = (path: string, untilMs: number): string =>
  `?until=${untilMs}&sig=${signatureOf(path, String(untilMs)).toString('hex')}`

export const signMediaAddress = (path: string, untilMs: number): string =>
  MEDIA_ORIGIN + path + signedQuery(`/media${path}`, untilMs)

export function checkAddress({ pathname, searchParams }: URL): void {
  const until = searchParams.get('until') ?? ''
  const signature = Buffer.from(searchParams.get('sig') ?? '', 'hex')
  const expected = signatureOf(pathname, until)
  const isSigned = signature.length === expected.length && timingSafeEqual(signature, expected)
  if (!isSigned) throw new Refusal(403, 'address_invalid')
  if (Number(until) <= Date.now()) throw new Refusal(403, 'address_expired')
}

/** When a signed address was given out, or nothing for another one. */
export function givenAtMs({ searchParams }: URL): number | undefined {
  const until = searchParams.has('sig') ? Number(searchParams.get('until')) : NaN
  return Number.isFinite(until) ? until - ADDRESS_MS : undefined
}
