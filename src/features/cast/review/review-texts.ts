/*
 * Supplies the Chinese texts for the page on which an author reviews a cast invitation. They come
 * from a record, from its absence or from a fixed sample.
 */
import { castRoleDisplayName } from '../labels'
import type { CastReviewRecord } from './review-record'

export interface CastReviewContext {
  workTitle: string
  roleName: string
  subjectName: string
  subjectMeta: string
  note: string
  authScope: string
}

export const SAMPLE_REVIEW: CastReviewContext = {
  workTitle: '外婆的红雨伞',
  roleName: '外婆',
  subjectName: '周桂兰',
  subjectMeta: '姨婆 · 68 岁 · 160 cm · 56 kg · 照片与声音',
  note: '“我想演外婆，因为我也很想念自己的家人。”',
  authScope: '仅用于本片的角色试镜、角色海报和正片制作，审核前可撤回。',
}

/**
 * An empty work title gets the same substitute as a missing one, and an authorization version of 0
 * reads as no authorization. A missing reason becomes an empty note.
 */
export const reviewContextOf = (record: CastReviewRecord | null): CastReviewContext => ({
  workTitle: record?.workTitle || '参演作品',
  roleName: record ? castRoleDisplayName(record) : '参演角色',
  subjectName: '受邀用户',
  subjectMeta: record?.mediaId ? '已有参演素材绑定' : '尚未提交参演素材',
  note: record?.reviewReason ?? '',
  authScope: record?.authorizationVersion ? `已有授权记录 · 版本 ${record.authorizationVersion}` : '尚无已确认授权记录',
})

const STATUS_LABELS = {
  accepted: '已通过',
  declined: '未通过',
  reupload_requested: '待重传',
  pending: '待审核',
  unknown: '状态待确认',
}
/**
 * Both a null record and a record without a review state read as "unknown".
 */
export const reviewStatusLabel = (record: CastReviewRecord | null): string =>
  STATUS_LABELS[record?.creatorReviewState ?? 'unknown']
