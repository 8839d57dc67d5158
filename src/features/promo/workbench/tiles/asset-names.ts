import type { PromoAssetKind } from './stage-requirement'

const KIND_NOUNS = { character: '人物', prop: '道具', scene: '场景' } as const

export const kindNoun = (kind: PromoAssetKind): string => KIND_NOUNS[kind]

const KIND_PREFIXES = {
  prop: /^(?:关键)?道具\s*[·•|：:]\s*/,
  scene: /^场景\s*[·•|：:]\s*/,
} as const

/** Remarks about a shot or a year, which say nothing about the thing itself. */
const SIDE_REMARK = /^(?:左起|从左|贯穿|与.+同款|\d{4}年(?:$|[，,\s]))/

/** What the server calls an asset, as people would say it. */
export function cleanAssetName(name: string, kind: PromoAssetKind): string {
  if (kind === 'character') return name.trim() || kindNoun(kind)
  const cleaned = name
    .trim()
    .replace(KIND_PREFIXES[kind], '')
    .replace(/[（(]([^（()）]*)[）)]/g, (whole, remark: string) => (SIDE_REMARK.test(remark.trim()) ? '' : whole))
    .split(/[·•|]/)
    .map((piece) => piece.trim())
    .filter(Boolean)
    .join('·')
  return cleaned || kindNoun(kind)
}

function withoutBrackets(name: string): string {
  let depth = 0
  let kept = ''
  for (const character of name) {
    if ('(（'.includes(character)) depth += 1
    else if (')）'.includes(character)) depth = Math.max(0, depth - 1)
    else if (depth === 0) kept += character
  }
  return kept
}

/** What the pictures of a prop or a scene are called, before they get their numbers. */
export function objectNameStem(name: string, kind: PromoAssetKind): string {
  const stem = cleanAssetName(withoutBrackets(name), kind)
  return /^(?:道具|场景)\s\d+$/.test(stem) ? kindNoun(kind) : stem
}

const ROLE_LABELS: Readonly<Record<string, string>> = { face: '面部', front: '正面', side: '侧面', back: '背面' }

export const imageRoleLabel = (role?: string | null): string => ROLE_LABELS[role ?? ''] ?? '图片'
