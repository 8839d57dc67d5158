/*
 * Sample states for handing over the finished promo: content still awaited, the service failing,
 * and the video stored.
 */
import PromoFinalDelivery from '@/features/promo/wizard/delivery/PromoFinalDelivery.vue'
import type { ScreenSample } from './screen-sample'

const receiving = {
  active: true,
  title: '雨停之前别回头',
  ownerId: 'linwan',
  receivingBusy: false,
  receivingError: '',
  delivery: { state: 'awaiting-content', asset_id: 'video', media_id: null },
  pointsStatus: '本轮已结算 860 积分',
}

/**
 * A spread is shallow, so "stored" replaces the whole delivery and has to repeat asset_id.
 */
export const delivery: ScreenSample = {
  component: PromoFinalDelivery,
  states: {
    receiving,
    failing: { ...receiving, receivingError: '制作服务暂时无法连接，请稍后重试' },
    stored: { ...receiving, delivery: { state: 'stored', asset_id: 'video', media_id: 'cut' } },
  },
}
