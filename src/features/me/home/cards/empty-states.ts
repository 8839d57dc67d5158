export type MineEmptyKind = 'story' | 'drama' | 'promo' | 'premiere' | 'views' | 'likes' | 'favorites'

export interface MineEmptyCopy {
  lines: readonly string[]
  action?: string
}

/** What one reads where a list of the me tab has nothing yet, and where its first entry comes from. */
export const MINE_EMPTY_COPY: Readonly<Record<MineEmptyKind, MineEmptyCopy>> = {
  story: { lines: ['去「创作」和 AI 聊聊', '把你的想法变成一个故事'], action: '去创作' },
  drama: { lines: ['暂无视频', '选择一个故事，把它做成视频'], action: '去故事页' },
  promo: { lines: ['暂无宣发视频', '从已完成的故事生成第一部宣发视频'], action: '去故事页' },
  premiere: { lines: ['暂无首映礼', '选择一部视频，申请你的第一场首映礼'], action: '去选视频' },
  views: { lines: ['去看看感兴趣的故事', '这里会留下你的足迹'] },
  likes: { lines: ['遇到让你心动的故事', '记得为它点个赞'] },
  favorites: { lines: ['收藏打动你的作品', '随时回来重温'] },
}
