import { watch } from 'vue'
import { onHide, onShow, usePage } from '@/platform/page-host'
import { useWithdrawalPageLoad } from './use-withdrawal-page-load'
import { fetchOneWithdrawal } from './withdrawal-calls'
import { forgetShownWithdrawal } from './withdrawal-requests'

/** The withdrawal that a page is about. Once its owner sees it, the phone's note of the request goes. */
export function useShownWithdrawal() {
  const { id = '' } = usePage().options
  const { data, error, reload } = useWithdrawalPageLoad(() => fetchOneWithdrawal(id))
  let isShown = false

  function noteSeen(): void {
    if (isShown && data.value?.record) void forgetShownWithdrawal(data.value.record)
  }
  watch(data, noteSeen, { flush: 'post' })
  onShow(() => {
    isShown = true
    noteSeen()
  })
  onHide(() => (isShown = false))

  return { data, error, reload }
}
