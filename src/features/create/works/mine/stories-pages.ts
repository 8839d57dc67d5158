import type { MineStoriesPage, MineStoryItem } from '../mine-stories'

/** One record for each story. A published one takes the place of any other, and joins the end when it wasn't before. */
export function mergeStories(...pages: readonly (readonly MineStoryItem[])[]): MineStoryItem[] {
  const merged = new Map<string, MineStoryItem>()
  for (const story of pages.flat()) {
    const known = merged.get(story.assetId)
    if (known && !story.publishedReleaseId) continue
    if (known && !known.publishedReleaseId) merged.delete(story.assetId)
    merged.set(story.assetId, story)
  }
  return [...merged.values()]
}

/** The page that follows at `cursor`, joined to what there is. A server that leads in a circle is refused. */
export function appendPage(shown: MineStoriesPage, cursor: string, page: MineStoriesPage): MineStoriesPage {
  const cursors = [...shown.cursors, cursor]
  if (page.nextCursor !== null && cursors.includes(page.nextCursor)) throw new Error('故事游标重复')
  return { items: mergeStories(shown.items, page.items), nextCursor: page.nextCursor, cursors }
}

/** Reads the list anew, and as many pages after the first as before. */
export async function readPages(
  count: number,
  readPage: (cursor?: string) => Promise<MineStoriesPage>,
): Promise<MineStoriesPage> {
  const first = await readPage()
  let shown: MineStoriesPage = { ...first, items: mergeStories(first.items), cursors: [] }
  while (shown.cursors.length < count && shown.nextCursor) {
    const cursor = shown.nextCursor
    shown = appendPage(shown, cursor, await readPage(cursor))
  }
  return shown
}
