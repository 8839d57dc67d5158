/*
 * Finds the first reason why a profile draft can't be saved. The draft goes through
 * changesOfDraft, which also shapes what is saved, so lengths are measured on the trimmed texts.
 */
import { changesOfDraft, type ProfileDraft } from './profile-draft'

/** How long each text may be, in UTF-16 units. */
export const PROFILE_LIMITS = { displayName: 40, bio: 300, region: 80, schools: 8, schoolName: 80 } as const

/**
 * Wider than the 3 tags and 8 characters that tag-editing.ts allows for new ones, so a profile
 * with four older tags can still be saved.
 */
const MOST_TAGS = 6
const LONGEST_TAG = 12

/** Why the draft can't be saved; null when it can. `today` is written like a birthday. */
export function findDraftFault(draft: ProfileDraft, today: string): string | null {
  const { displayName, bio, details } = changesOfDraft(draft)
  const { region, education, tags } = details
  const schools = education.map(({ schoolName }) => schoolName)
  // The order decides which message is shown when several rules are broken. Dates compare as text
  // because year, month and day have fixed widths; an empty birthday sorts before today and
  // passes.
  const faults: [isBroken: boolean, message: string][] = [
    [!displayName, '请输入名字'],
    [displayName.length > PROFILE_LIMITS.displayName, '名字最多 40 个字'],
    [bio.length > PROFILE_LIMITS.bio, '简介最多 300 个字'],
    [region.length > PROFILE_LIMITS.region, '所在地区最多 80 个字'],
    [draft.birthday > today, '生日不能晚于今天'],
    [schools.length > PROFILE_LIMITS.schools, '教育经历最多 8 段'],
    [schools.includes(''), '请填写学校名称'],
    [schools.some((name) => name.length > PROFILE_LIMITS.schoolName), '学校名称最多 80 个字'],
    [tags.length > MOST_TAGS, '主页标签最多 6 个'],
    [tags.includes(''), '主页标签不能为空'],
    [tags.some((tag) => tag.length > LONGEST_TAG), '主页标签最多 12 个字'],
    [new Set(tags).size < tags.length, '主页标签不能重复'],
  ]
  return faults.find(([isBroken]) => isBroken)?.[1] ?? null
}
