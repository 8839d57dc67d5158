/*
 * Reads one ticket and keeps what is shown through failures that may pass. `load` marks its visit
 * first and drops its answer if that visit is over by then. A change of sign-in empties the page
 * and asks the user to enter again.
 */
import { shallowRef } from 'vue'
import { usePageVisit } from '@/features/account/page-visit'
import { useSignedInPage } from '@/features/account/use-signed-in-page'
import { settleWithin } from '@/lib/settle-within'
import { showToast } from '@/platform/messages'
import { onHide, usePage } from '@/platform/page-host'
import { fetchTicket } from '../support-client'
import { supportFailure } from '../support-failure'
import type { SupportTicketDetail } from '../support-records'

const LONGEST_MS = 12_000

/** One ticket with its answers. What is shown stays when it can't be read again just now. */
export function useTicket() {
  const ticketId = usePage().options.ticketId ?? ''
  const ticket = shallowRef<SupportTicketDetail | null>(null)
  const message = shallowRef('')
  const isLoading = shallowRef(false)
  const visit = usePageVisit(() => {
    ticket.value = null
    isLoading.value = false
    message.value = '登录状态已变化，请返回后重新进入'
  })

  async function load(): Promise<void> {
    const isCurrent = visit.begin()
    message.value = ''
    isLoading.value = true
    const late = supportFailure('unknown', '加载暂时未完成，请检查网络后重试')
    // Running out of time rejects, and the catch turns that into an ordinary retryable failure, so
    // `load` has one path for both.
    const result = await settleWithin(fetchTicket(ticketId), LONGEST_MS, () => new Error('late')).catch(() => late)
    if (!isCurrent()) return
    isLoading.value = false
    if (result.ok) {
      ticket.value = result.data
      return
    }
    // A definite no, such as a ticket that doesn't exist, removes the old content too. After that
    // the message shows, as there is nothing left to keep.
    if (!result.retryable) ticket.value = null
    if (ticket.value) showToast({ text: '暂时无法更新，保留上次内容' })
    else message.value = result.message
  }

  // The answer to what is under way counts no more.
  onHide(() => void (isLoading.value = false))
  const isAllowed = useSignedInPage(() => {
    // Coming back to a ticket that is already shown doesn't read it again.
    if (!ticket.value) void load()
  })
  return { ticket, message, isLoading, isAllowed, load }
}
