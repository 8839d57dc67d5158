import type { PromoProductionRow, PromoStage } from './production-row'

/** A production whose video is being made. */
export const productionRow = (id: string, stage?: PromoStage, more: Partial<PromoProductionRow> = {}) => ({
  id,
  ownerUserId: 'owner',
  workId: 'work',
  versionId: 'version',
  state: 'accepted',
  title: '雨停之前',
  statusLabel: '',
  description: '',
  canContinue: true,
  createdAt: null,
  ...(stage && { needsProgress: true, progress: { stage } }),
  ...more,
})
