/** What one reads where a list of the me tab has nothing yet, and where its first entry comes from. */
export interface MineEmptyCopy {
  /** "/static/mine-ui/empty/…png" */
  picture: string
  lines: readonly string[]
  action?: string
}

/** For what one has watched, liked and collected. */
export const EMPTY_ACTIVITY = {
  views: { picture: 'views', lines: ['去看看感兴趣的故事', '这里会留下你的足迹'] },
  likes: { picture: 'likes', lines: ['遇到让你心动的故事', '记得为它点个赞'] },
  favorites: { picture: 'favorites', lines: ['收藏打动你的作品', '随时回来重温'] },
} as const satisfies Record<string, MineEmptyCopy>
