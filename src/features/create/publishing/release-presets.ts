import { isFilled } from '@/lib/text-values'

const UNKNOWN_SCOPE = '发布范围待确认'

/** Who may see a published work. "other": only newer versions know, and only they offer it. */
export type ReleasePreset = 'public' | 'friends' | 'private' | 'other'

export interface ReleasePresetOption {
  id: Exclude<ReleasePreset, 'other'>
  label: string
  hint: string
}

export const RELEASE_PRESETS: readonly ReleasePresetOption[] = [
  { id: 'public', label: '公开发布', hint: '所有人可看，展示在主页与推荐位' },
  { id: 'friends', label: '好友可见', hint: '仅好友可看，不出现在公开推荐' },
  { id: 'private', label: '仅自己可见', hint: '只有自己能看，不提交公开审核' },
]

export function parseReleasePreset(value: unknown): ReleasePreset | null {
  const known = RELEASE_PRESETS.find(({ id }) => id === value)?.id
  return known ?? (isFilled(value) ? 'other' : null)
}

/** Older works carry only a visibility; the preset, where there is one, says more. */
export function resolveReleasePreset(work: { releasePreset?: unknown; visibility?: unknown }): ReleasePreset {
  const preset = parseReleasePreset(work.releasePreset)
  if (preset && preset !== 'other') return preset
  if (work.visibility === 'friends') return 'friends'
  if (work.visibility === 'private' || work.visibility === 'private_draft') return 'private'
  return preset ?? 'public'
}

export function releasePresetLabel(visibility: unknown, releasePreset: unknown): string {
  const preset = resolveReleasePreset({ visibility, releasePreset })
  return { public: '公开发布', friends: '好友可见', private: '仅自己可见', other: UNKNOWN_SCOPE }[preset]
}

/** A release for friends travels as a public candidate; the preset is sent beside it. */
export function releasePresetVisibility(preset: ReleasePreset): 'private_draft' | 'public_candidate' {
  return preset === 'private' ? 'private_draft' : 'public_candidate'
}

export function releasePresetNeedsReview(preset: ReleasePreset): boolean {
  return preset !== 'private'
}

const PUBLISH_SCOPE_LABELS = new Map<unknown, string>([
  ['public', '公开发布'],
  ['anonymous', '匿名发布'],
  ['private', '隐私发布'],
  ['friends', '好友可见'],
  ['unlisted', '链接可见'],
])

export function publishScopeLabel(scope: unknown): string {
  return PUBLISH_SCOPE_LABELS.get(scope) ?? UNKNOWN_SCOPE
}
