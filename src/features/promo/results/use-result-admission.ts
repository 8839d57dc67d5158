import { ref, type Ref } from 'vue'
import { useAdmission } from '@/features/account/use-admission'
import { showToast } from '@/platform/messages'
import { onLoad, relaunchPage, usePage, type PageRecord } from '@/platform/page-host'
import { isPromoFixtureQuery } from '../creations/promo-video'

/** Lets signed-in people see a page about their promo video. There are no sample pages of these. */
export function useResultAdmission(begin: (query: PageRecord['options']) => void): Readonly<Ref<boolean>> {
  if (!isPromoFixtureQuery(usePage().options)) return useAdmission(begin)
  onLoad(() => {
    void relaunchPage('/pages/me/mine-home')
    showToast({ text: '当前页面不可用，请从作品列表重新进入' })
  })
  return ref(false)
}
