/*
 * Builds the texts of the page that shows a confirmed role, from an invitation, from a sample or
 * from constants for when nothing is known. Each source fills the same shape, so the page can swap
 * one for another.
 */
import { castRoleDisplayName, formatCastDateTime } from '../labels'
import { hasConfirmedCastAuthorization, type CastInvitationSummary } from '../records'

export interface CastConfirmedContext {
  workTitle: string
  roleName: string
  subjectName: string
  subjectMeta: string
  note: string
  authScope: string
  confirmedAt: string
  confirmedBy: string
  useScope: string
}

export const MISSING_CONFIRMED_TEXTS: CastConfirmedContext = {
  workTitle: '作品名称未提供',
  roleName: '角色名称未提供',
  subjectName: '姓名未提供',
  subjectMeta: '资料未提供',
  note: '',
  authScope: '授权信息未提供',
  confirmedAt: '未提供',
  confirmedBy: '未提供',
  useScope: '未提供',
}

/**
 * A function and not a constant, so that the confirmation time is the moment of each call.
 */
export const sampleConfirmedContext = (): CastConfirmedContext => ({
  workTitle: '外婆的红雨伞',
  roleName: '外婆',
  subjectName: '周桂兰',
  subjectMeta: '姨婆 · 68 岁 · 160 cm · 56 kg · 照片与声音',
  note: '“我想演外婆，因为我也很想念自己的家人。”',
  authScope: '已有授权记录 · 版本 1',
  confirmedAt: formatCastDateTime(new Date().toISOString()),
  confirmedBy: '林晚',
  useScope: '仅用于本片的角色试镜、角色海报和正片制作',
})

/**
 * Works without a record too: null gives "参演作品", "参演角色" and "正在读取参演记录". The authorization version
 * is shown only if the record passes the check for a confirmed authorization; bound material
 * changes the note alone.
 */
export const confirmedContextOf = (record: CastInvitationSummary | null): CastConfirmedContext => ({
  workTitle: record?.workTitle || '参演作品',
  roleName: record ? castRoleDisplayName(record) : '参演角色',
  subjectName: '当前账号',
  subjectMeta: record ? '已接受邀请' : '正在读取参演记录',
  note: record?.mediaId ? '已有参演素材绑定' : '尚未绑定参演素材',
  authScope:
    record && hasConfirmedCastAuthorization(record)
      ? `已有授权记录 · 版本 ${record.authorizationVersion}`
      : '授权信息暂未提供',
  confirmedAt: formatCastDateTime(record?.respondedAt),
  confirmedBy: '当前账号',
  useScope: '仅当前邀请对应的作品与角色；具体范围以授权记录为准',
})
