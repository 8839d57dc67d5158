import * as v from 'valibot'
import { decodeOrNull } from '@/lib/decode'
import { strictText } from '../wire-rules'
import { participationSchema, type ParticipationReceipt } from './participant-records'

const receiptKeySchema = v.strictObject({ premiereId: strictText, ticketId: strictText })
export type ParticipationReceiptKey = Readonly<v.InferOutput<typeof receiptKeySchema>>

/** `phoneE164` holds the ticket. */
type ConfirmedParticipation = Readonly<{ ticketId: string; phoneE164: string }>

/** Of the page that tells about a participation. */
export const parseParticipationReceiptKey = (query: unknown): ParticipationReceiptKey | null =>
  decodeOrNull(receiptKeySchema, query)

/**
 * Carries what the server has confirmed from an invitation to the page that tells about it, once. A participation that
 * counted is told also if the phone's clock thinks that its proof has run out.
 */
export function createParticipationReceipts() {
  let generation = 0
  let held: { key: ParticipationReceiptKey; phoneE164: string; generation: number } | null = null

  const holds = ({ premiereId, ticketId }: ParticipationReceiptKey): boolean =>
    held?.key.premiereId === premiereId && held.key.ticketId === ticketId

  function clearGeneration(own: number): void {
    if (held?.generation === own) held = null
  }

  return {
    /** A participation that was begun before counts no more. */
    begin(): number {
      held = null
      return (generation += 1)
    },
    /** `phoneE164`: whose participation it is. */
    write(key: ParticipationReceiptKey, receipt: ParticipationReceipt, phoneE164: string, own: number): boolean {
      const isItsReceipt = receipt.premiereId === key.premiereId && receipt.ticketId === key.ticketId
      if (own !== generation || !isItsReceipt || !v.is(participationSchema, receipt)) {
        clearGeneration(own)
        return false
      }
      held = { key, phoneE164, generation: own }
      return true
    },
    consume(key: ParticipationReceiptKey): ConfirmedParticipation | null {
      const confirmed = held && holds(key) ? { ticketId: key.ticketId, phoneE164: held.phoneE164 } : null
      held = null
      return confirmed
    },
    clearGeneration,
    clearIfMismatch(key: ParticipationReceiptKey): void {
      if (!holds(key)) held = null
    },
    clear: (): void => void (held = null),
  }
}
export type ParticipationReceipts = ReturnType<typeof createParticipationReceipts>
export const participationReceipts = createParticipationReceipts()
