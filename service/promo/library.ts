/*
 * Keeps the things and places each owner can reuse across videos, and pages through them. An
 * owner's shelf is built on first access and then stays in `PromoWorld.library`, where later
 * additions change the same array in place. `assetOf` gives a drawn picture the same shape as a
 * shelved one, so `keepInLibrary` can put it in front of the samples.
 */
import type { PromoCandidatePage } from '@/features/promo/workbench/records/asset-use'
import { hashOf } from '../creation/stories/story-world'
import { hasSamples } from '../people'
import type { Thing } from './casting'
import { mediumOf } from './pictures/pictures'
import { FILM_THEMES, picturesOf, PROP_THEMES, type PropTheme, type SceneTheme } from './pictures/themes'
import type { LibraryAsset, PromoWorld } from './promo-world'

export const versionOf = (ref: string) => ({ ref, sha256: hashOf(ref) })

/**
 * Makes one asset for each picture of a theme but the last. `drawThing` goes through the same
 * pictures backwards, so that last one is the first to be drawn. The first asset has the plain
 * name, the second gets " 2" after it.
 */
const shelve = (kind: LibraryAsset['kind'], theme: PropTheme | SceneTheme, name: string): LibraryAsset[] =>
  // What nobody has seen yet is left for those who have something drawn.
  picturesOf(theme)
    .slice(0, -1)
    .map((picture, index) => ({
      id: `${theme}-${picture}`,
      kind,
      theme,
      name: index > 0 ? `${name} ${index + 1}` : name,
      version: versionOf(`library-${theme}-${picture}`),
      media: [mediumOf(picture)],
    }))

/** Things and places that somebody can use in all their videos. */
export function libraryOf({ library }: PromoWorld, ownerId: string): LibraryAsset[] {
  const known = library.get(ownerId)
  if (known) return known
  const props = Object.entries(PROP_THEMES).flatMap(([theme, { name }]) => shelve('prop', theme as PropTheme, name))
  const scenes = Object.entries(FILM_THEMES).flatMap(([theme, { name }]) => shelve('scene', theme as SceneTheme, name))
  library.set(ownerId, hasSamples(ownerId) ? [...props, ...scenes] : [])
  // The entry was set just above, so this second call returns at once with the stored array. It
  // reads nothing but `library`, which is why the partial object is enough.
  return libraryOf({ library } as PromoWorld, ownerId)
}

/** What was drawn, as it will stand in the library. */
export const assetOf = ({ kind, theme, name }: Thing, picture: string): LibraryAsset => ({
  id: `drawn-${picture}`,
  kind,
  theme,
  name,
  version: versionOf(`library-${picture}`),
  media: [mediumOf(picture)],
})

/** What was used in a video stays for the next one. */
export function keepInLibrary(promos: PromoWorld, ownerId: string, asset: LibraryAsset): void {
  const library = libraryOf(promos, ownerId)
  // Keeping the same asset twice changes nothing, and `libraryChanges` counts real additions only.
  if (library.some(({ id }) => id === asset.id)) return
  library.unshift(asset)
  promos.libraryChanges += 1
}

export function describeCandidates(
  assets: readonly LibraryAsset[],
  cursor: unknown,
  limit: number,
): PromoCandidatePage {
  // The cursor is the index of the next asset, as text. With 45 assets and a limit of 20, the
  // pages start at 0, 20 and 40; the last would end at 60, past the list, so its next cursor is
  // null.
  const start = Number(cursor ?? 0)
  const end = start + limit
  const items = assets.slice(start, end).map(({ id, kind, name, version, media, creationMode }) => ({
    id,
    kind,
    display_name: name,
    revision: '1',
    creation_mode: creationMode,
    media,
    library_version: version,
    applicability: 'matching_identity' as const,
    authorization: 'readable' as const,
  }))
  return { items, next_cursor: end < assets.length ? String(end) : null }
}
