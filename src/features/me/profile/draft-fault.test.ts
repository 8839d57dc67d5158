/*
 * Checks findDraftFault from both sides of its limits. One table breaks a single rule per row and
 * expects that rule's message, and a last test fills the limits exactly and expects null. The
 * drafts start from EMPTY_PROFILE_DRAFT, and today is passed in, so the results don't depend on
 * the clock.
 */
import { expect, it } from 'vitest'
import { findDraftFault } from './draft-fault'
import { createEducationEntry, EMPTY_PROFILE_DRAFT, type ProfileDraft } from './profile-draft'

const TODAY = '2026-03-05'
const schools = (...names: string[]) => names.map((name) => createEducationEntry('high', name))
const numbered = (count: number) => Array.from({ length: count }, (_, at) => String(at))
/**
 * The number at the front keeps padded tags apart: tags(7, 2) gives "0字" to "6字", so only the
 * count is broken and not the rule against duplicates.
 */
const tags = (count: number, length: number) => numbered(count).map((tag) => tag.padEnd(length, '字'))

const refused: [string, Partial<ProfileDraft>][] = [
  ['请输入名字', { displayName: '  ' }],
  ['名字最多 40 个字', { displayName: '名'.repeat(41) }],
  ['简介最多 300 个字', { bio: '简'.repeat(301) }],
  ['所在地区最多 80 个字', { region: '地'.repeat(81) }],
  ['生日不能晚于今天', { birthday: '2026-03-06' }],
  ['教育经历最多 8 段', { education: schools(...numbered(9)) }],
  ['请填写学校名称', { education: schools('南开中学', ' ') }],
  ['学校名称最多 80 个字', { education: schools('校'.repeat(81)) }],
  ['主页标签最多 6 个', { tags: tags(7, 2) }],
  ['主页标签不能为空', { tags: ['治愈日常', ' '] }],
  ['主页标签最多 12 个字', { tags: tags(1, 13) }],
  ['主页标签不能重复', { tags: ['治愈日常', '治愈日常 '] }],
]

it.each(refused)('says "%s"', (message, fields) => {
  // The valid name comes before the row's fields, so a row about the name can still replace it.
  expect(findDraftFault({ ...EMPTY_PROFILE_DRAFT, displayName: '林晚', ...fields }, TODAY)).toBe(message)
})

it('takes what fills every limit, counted without the spaces around it', () => {
  const full: ProfileDraft = {
    displayName: ` ${'名'.repeat(40)} `,
    bio: `${'简'.repeat(300)}\n`,
    gender: '',
    birthday: TODAY,
    region: '地'.repeat(80),
    regionCodes: ['110000', '110100', '110101'],
    education: schools(...numbered(8)),
    tags: tags(6, 12),
  }
  expect(findDraftFault(full, TODAY)).toBeNull()
})
