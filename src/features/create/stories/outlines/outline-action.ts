import { withQuery } from '@/lib/query'
import type { OutlineRecord } from './outline-record'

export interface OutlinePrimaryAction {
  kind: 'view' | 'edit' | 'unavailable'
  label: string
  url: string
}

export const outlineReturnToChatText = '这份大纲暂不能从此处生成故事，请回到创作聊天继续。'

type OutlineFacts = Pick<OutlineRecord, 'outlineId' | 'published' | 'generatedAssetId' | 'releaseId'>

/** The one next step for an outline: its story is there to be read, or to be edited, or there is none yet. */
export function resolveOutlinePrimaryAction(outline: OutlineFacts, visualSeed = false): OutlinePrimaryAction {
  const seed = { visualSeed: visualSeed && '1' }
  const releaseId = outline.releaseId?.trim()
  const novelId = outline.generatedAssetId?.trim()
  if (outline.published && releaseId) {
    const url = withQuery('/pages/consume/novel-detail', { releaseId, ...seed })
    return { kind: 'view', label: '查看故事详情', url }
  }
  if (novelId) {
    const url = withQuery('/pages/create/novel-editor', { novelId, outlineId: outline.outlineId.trim(), ...seed })
    return { kind: 'edit', label: '编辑发布故事', url }
  }
  return { kind: 'unavailable', label: '生成故事', url: '' }
}
