/*
 * Pins the tone of a status label and the three texts that describe a version of a work. Labels
 * are matched without outer blanks, and joined ones are judged piece by piece. An unknown piece
 * such as "第三季" makes an otherwise good label neutral.
 */
import { expect, it } from 'vitest'
import { describeWorkVersionStatus, workStatusTone } from './work-status'

it.each([
  ['已发布', 'success'],
  [' 审核中 ', 'warning'],
  ['审核中 · 已发布', 'warning'],
  ['已发布·已上架', 'success'],
  ['已发布 · 审核驳回 · 审核中', 'danger'],
  ['已发布 · 第三季', 'neutral'],
  ['第三季', 'neutral'],
])('shows "%s" as %s', (label, tone) => {
  expect(workStatusTone(label)).toBe(tone)
})

/**
 * A confirmed version that isn't published; each row below overrides just the fields it is about.
 */
const version = { confirmed: true, reviewState: '', published: false, chapterCount: 12 }

it.each([
  [{ confirmed: false }, ['待确认', '版本待确认', '版本确认后可一键生成宣发视频']],
  [{ reviewState: 'rejected' }, ['审核失败', '审核失败', '审核失败，可以选择重新审核']],
  [{ reviewState: 'unsubmitted' }, ['未发布', '版本已确认', '完善故事信息后提交审核并发布']],
  [{ published: true }, ['已发布', '版本已确认', '全12章 · 可一键生成短片']],
  [{ published: true, confirmed: false }, ['已发布', '可制作视频', '全12章']],
  [{ published: true, confirmed: false, canProduce: false, chapterCount: 0 }, ['已发布', '暂不可制作', '暂无章节']],
])('describes a version with %o', (changes, [badge, status, subtitle]) => {
  expect(describeWorkVersionStatus({ ...version, ...changes })).toEqual({ badge, status, subtitle })
})
