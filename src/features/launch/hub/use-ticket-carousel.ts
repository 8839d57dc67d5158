/*
 * Decides which ticket card stands in the middle and where the others lie. Swipes and `step` move
 * the index, while two watchers correct it when the tickets change or one becomes pending. While
 * the caller reports being busy, nobody can turn the cards.
 */
import { computed, shallowRef, watch } from 'vue'
import type { HubTicket } from './premiere-hub-records'

const SWIPE_PX = 36

export type CardPlace = 'current' | 'left' | 'right' | 'hidden'

/** Which of the tickets is in the middle. Two stop at their ends, three and more go round. */
export function useTicketCarousel(options: {
  tickets(): readonly HubTicket[]
  pendingTicketId(): string | null
  isBusy(): boolean
}) {
  const { tickets, pendingTicketId, isBusy } = options
  const index = shallowRef(0)
  let touch: { x: number; y: number } | null = null

  const findIndex = (ticketId: string | null | undefined): number =>
    tickets().findIndex((ticket) => ticket.ticketId === ticketId)

  watch(tickets, (_, before) => {
    // The premiere that begins first is in front, also when its ticket has come since, unless somebody has turned to another.
    if (index.value === 0 && !isBusy()) return
    // Follows the ticket, not its position. If it is gone, the index is held within the list: 3
    // becomes 1 when two tickets are left.
    const kept = findIndex(before[index.value]?.ticketId)
    index.value = kept >= 0 ? kept : Math.max(0, Math.min(index.value, tickets().length - 1))
  })
  // The card of a running action comes to the middle, also when it is already pending at the
  // start.
  watch(
    pendingTicketId,
    (ticketId) => {
      const pending = findIndex(ticketId)
      if (pending >= 0) index.value = pending
    },
    { immediate: true },
  )

  function step(by: 1 | -1): void {
    const count = tickets().length
    if (isBusy() || count === 0) return
    const next = index.value + by
    // With three cards, one step on from 2 gives 0; with two, a step on from 1 stays at 1.
    index.value = count > 2 ? (next + count) % count : Math.max(0, Math.min(next, count - 1))
  }

  function placeOf(card: number): CardPlace {
    const count = tickets().length
    if (card === index.value) return 'current'
    if (count === 2) return card > index.value ? 'right' : 'left'
    if (card === (index.value + 1) % count) return 'right'
    return card === (index.value - 1 + count) % count ? 'left' : 'hidden'
  }

  return {
    index,
    current: computed(() => tickets()[index.value]),
    placeOf,
    step,
    select(card: number): void {
      if (!isBusy()) index.value = card
    },
    onTouchStart({ touches }: TouchEvent): void {
      const [first] = touches
      touch = first ? { x: first.clientX, y: first.clientY } : null
    },
    onTouchEnd({ changedTouches }: TouchEvent): void {
      const [last] = changedTouches
      if (!touch || !last) return
      const [x, y] = [last.clientX - touch.x, last.clientY - touch.y]
      touch = null
      // Counts only if it is longer than 36 px and more sideways than up or down, so scrolling
      // turns no card. A swipe to the left brings the next one.
      if (Math.abs(x) > SWIPE_PX && Math.abs(x) > Math.abs(y)) step(x < 0 ? 1 : -1)
    },
  }
}
