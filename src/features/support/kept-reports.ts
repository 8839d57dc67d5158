import * as v from 'valibot'
import { createKeptWords } from '@/features/account/kept-words'
import { ticketRequestSchema } from './support-records'

/** What somebody was reporting, by target. */
export const keptReports = createKeptWords(
  'report',
  v.object({
    reasonIndex: v.number(),
    explanation: v.string(),
    /** Sent, and not answered. The server may have it, so only this very request is sent again. */
    request: v.nullable(ticketRequestSchema),
  }),
)
