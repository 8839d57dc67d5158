/*
 * Loads the common questions for the help page and a short hint on the user's own feedback
 * tickets. The two loads are independent: a failed FAQ load shows its message, while a failed
 * count leaves the hint as it was.
 */
import { shallowRef } from 'vue'
import { readSessionOwner } from '@/features/account/session-currency'
import { listFaqs, listMyTickets } from '../support-client'
import type { SupportFaq, SupportTicketPage } from '../support-records'

export interface FaqList {
  /** Null before they were read. */
  items: readonly SupportFaq[] | null
  message: string
}

/** "100+ 条", "2 条处理中", "3 条" */
export function summarizeFeedbackTickets({ items, nextCursor }: SupportTicketPage): string {
  // With more pages to come, the open tickets among these rows would be too low a number, so the
  // loaded rows are counted with a plus.
  if (nextCursor !== null) return `${items.length}+ 条`
  const open = items.filter(({ status }) => status !== 'resolved').length
  return open > 0 ? `${open} 条处理中` : `${items.length} 条`
}

/** Questions that many have, and how many words of one's own are with the support. */
export function useHelpPage() {
  const faqs = shallowRef<FaqList>({ items: null, message: '' })
  const ticketsHint = shallowRef('查看进度')

  async function loadFaqs(): Promise<void> {
    faqs.value = { items: null, message: '' }
    const result = await listFaqs()
    faqs.value = result.ok ? { items: result.data, message: '' } : { items: null, message: result.message }
  }
  async function countTickets(): Promise<void> {
    const owner = readSessionOwner()
    if (!owner) return
    // 100 is the largest page `listMyTickets` accepts. The owner is compared again afterwards, so
    // that one account's count isn't shown to the next.
    const tickets = await listMyTickets({ kind: 'feedback', limit: 100 })
    if (tickets.ok && owner === readSessionOwner()) ticketsHint.value = summarizeFeedbackTickets(tickets.data)
  }
  return { faqs, ticketsHint, loadFaqs, countTickets }
}
