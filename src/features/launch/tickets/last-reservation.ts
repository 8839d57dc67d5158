import { createLastAnswer } from '@/api/read-after-change'

const last = createLastAnswer<string>('/api/v1/premiere-hub')

export const noteReservation = (premiereId: string): void => last.note(premiereId)

/** Whether these tickets, as they were read, hold the one that was just reserved. */
export const hasLastReservation = (tickets: readonly { premiereId: string }[]): boolean =>
  last.isKnown((reserved) => tickets.some(({ premiereId }) => premiereId === reserved))
