/*
 * Holds the wording of the result page. The unconfirmed and the confirmed set have no roleName, so
 * whoever uses them has to add one for a full CastCompleteContext; the sample set puts the given
 * role into its own body text.
 */
import { MATERIAL_RECEIVED } from './submission'

export interface CastCompleteContext {
  title: string
  body: string
  roleName: string
  workTitle: string
  nextStep: string
}

export const MISSING_COMPLETE_TEXTS: CastCompleteContext = {
  title: '提交结果待确认',
  body: '请返回核对素材提交状态',
  roleName: '角色名称未提供',
  workTitle: '作品名称未提供',
  nextStep: '等待服务端确认',
}

export const UNCONFIRMED_TEXTS = {
  title: '提交结果待确认',
  body: '没有服务端完成回执，不展示提交成功。',
  workTitle: '参演作品',
  nextStep: '回查提交结果',
}
export const COMPLETE_TEXTS = {
  title: MATERIAL_RECEIVED,
  body: '服务端已返回素材标识，等待作者审核。',
  workTitle: '参演作品',
  nextStep: '等待作者审核',
}

export const sampleCompleteTexts = (role: string): CastCompleteContext => ({
  title: '素材已提交',
  body: `林晚会看到你为「${role}」提交的素材，审核后通知你。`,
  roleName: role,
  workTitle: 'vorevar',
  nextStep: '等待作者审核',
})
