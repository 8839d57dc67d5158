import { onScopeDispose, shallowReactive, watch } from 'vue'
import type { PersonalLibraryClient } from './library-client'
import type { LibraryAsset } from './library-records'

const MOST_AT_ONCE = 3

export const thumbnailKeyOf = ({ id, current_version_id: version }: LibraryAsset): string => `${id}:${version}`

/** Small pictures of what is in view, and of nothing else. `shown`: the assets of which some may be in view. */
export function useLibraryThumbnails(client: PersonalLibraryClient, shown: () => readonly LibraryAsset[]) {
  /** Null where there is none. */
  const pictures = shallowReactive(new Map<string, string | null>())
  const running = new Map<string, AbortController>()
  /** In the order in which they came into view. */
  const visible = new Set<string>()
  let assets = new Map<string, LibraryAsset>()

  function drop(key: string): void {
    pictures.delete(key)
    running.get(key)?.abort()
    running.delete(key)
  }

  function readNext(): void {
    for (const id of visible) {
      const asset = assets.get(id)
      if (running.size >= MOST_AT_ONCE) return
      if (asset && !pictures.has(thumbnailKeyOf(asset)) && !running.has(thumbnailKeyOf(asset))) void read(asset)
    }
  }

  async function read(asset: LibraryAsset): Promise<void> {
    const key = thumbnailKeyOf(asset)
    const own = new AbortController()
    running.set(key, own)
    const picture = await client.thumbnail(asset.id, asset.current_version_id ?? '', own.signal).catch(() => null)
    if (running.get(key) !== own) return
    running.delete(key)
    pictures.set(key, picture)
    readNext()
  }

  const hasPicture = ({ current_version_id: version, status }: LibraryAsset): boolean =>
    version !== null && !status.archived && !status.disabled

  watch(
    shown,
    (all) => {
      assets = new Map(all.filter(hasPicture).map((asset) => [asset.id, asset]))
      const keys = new Set([...assets.values()].map(thumbnailKeyOf))
      for (const key of [...pictures.keys(), ...running.keys()]) if (!keys.has(key)) drop(key)
      readNext()
    },
    { immediate: true },
  )
  onScopeDispose(() => {
    visible.clear()
    for (const key of Array.from(running.keys())) drop(key)
  })

  return {
    pictures: pictures as ReadonlyMap<string, string | null>,
    /** A tile has come into view, or has left it. */
    see(id: string, isVisible: boolean): void {
      const asset = assets.get(id)
      if (isVisible) visible.add(id)
      else visible.delete(id)
      if (asset && !isVisible) drop(thumbnailKeyOf(asset))
      readNext()
    },
    /** What came can't be drawn. */
    fail: (asset: LibraryAsset): void => void pictures.set(thumbnailKeyOf(asset), null),
  }
}
