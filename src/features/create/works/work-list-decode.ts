import { unwrapData } from './record-readers'

export type WorkKind = 'novel' | 'drama'

type Decoded<T> = { ok: true; data: T } | { ok: false; message: string }

/** One bad or repeated item fails the whole list, so that no work seems to have vanished. */
export function decodeWorkList<Work extends { assetId: string }>(
  reply: unknown,
  kind: WorkKind,
  decodeWorkItem: (value: unknown, kind: WorkKind) => Decoded<Work>,
): Decoded<Work[]> {
  const items = unwrapData(reply)?.items
  if (!Array.isArray(items)) return { ok: false, message: 'works_list_invalid' }
  const works = new Map<string, Work>()
  for (const item of items) {
    const decoded = decodeWorkItem(item, kind)
    if (!decoded.ok) return decoded
    if (works.has(decoded.data.assetId)) return { ok: false, message: 'works_duplicate_asset' }
    works.set(decoded.data.assetId, decoded.data)
  }
  return { ok: true, data: [...works.values()] }
}
