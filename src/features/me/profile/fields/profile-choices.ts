/**
 * Holds the genders, school stages and ready-made tags that the profile editors offer, with
 * lookups from stored values to labels.
 */
export const GENDER_OPTIONS: readonly { value: string; label: string }[] = [
  { value: '', label: '暂不填写' },
  { value: 'female', label: '女' },
  { value: 'male', label: '男' },
  { value: 'unspecified', label: '不公开' },
]

/**
 * An empty gender is a listed option and reads "暂不填写"; only a value outside the list falls back to
 * "其他".
 */
export const genderLabel = (gender: string): string =>
  GENDER_OPTIONS.find(({ value }) => value === gender)?.label ?? '其他'

export const EDUCATION_STAGES: readonly { value: string; label: string }[] = [
  { value: 'primary', label: '小学' },
  { value: 'middle', label: '初中' },
  { value: 'high', label: '高中' },
  { value: 'university', label: '大学' },
  { value: 'other', label: '其他' },
]

export const educationStageLabel = (stage: string): string =>
  EDUCATION_STAGES.find(({ value }) => value === stage)?.label ?? '其他'

export const PRESET_PROFILE_TAGS: readonly string[] = [
  '真实故事',
  '家庭治愈',
  '视频创作者',
  '青春成长',
  '亲情陪伴',
  '都市生活',
  '女性成长',
  '治愈日常',
  '悬疑推理',
  '年代故事',
  '职场人生',
  '乡土记忆',
]

/**
 * Compares the exact text, so a preset with a space around it doesn't count as one.
 */
export const isPresetProfileTag = (tag: string): boolean => PRESET_PROFILE_TAGS.includes(tag)
