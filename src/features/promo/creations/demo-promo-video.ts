import type { PromoVideoMeta } from './promo-video'

/** A video that nobody has made, for looking at the pages of promo videos without a server. */
export const demoPromoVideoMeta = (changes: Partial<PromoVideoMeta> = {}): PromoVideoMeta => ({
  assetId: 'promo-asset-demo-1',
  title: 'vorevar',
  intro: '高考前夜，一通没打通的电话，把外婆的故事轻轻推到屏幕前。',
  coverLabel: 'AI 生成封面',
  coverSource: null,
  coverMediaId: null,
  reviewStatus: 'draft',
  reviewReason: null,
  published: false,
  vodState: 'none',
  vodAttempt: 0,
  assetUrl: 'https://content.tavlo.example/samples/promo-video.mp4',
  starringMode: 'self',
  finalCutDurationSeconds: null,
  finalCutMediaId: null,
  finalCutState: 'unknown',
  mediaGeneration: null,
  serverVersion: 1,
  releaseId: null,
  releaseRevision: null,
  declaredAiUsage: 'unknown',
  ownerUserId: null,
  ...changes,
})
