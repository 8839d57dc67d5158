/*
 * Reads the premieres of the account and turns their times into finished text. What is kept is
 * therefore text too, and the schema asks no more of those two fields than that they are strings.
 */
import * as v from 'valibot'
import { fetchMyPremieres, type MyPremiereItem } from '@/features/launch/apply/my-premieres'
import { PREMIERE_STATES } from '@/features/launch/wire-rules'
import { formatPremiereTime } from '@/lib/date-time'
import { filled, wholeNumber } from '@/lib/decode'
import { textOrNone } from '../../stored-work'
import type { MineWorkResource } from './mine-resource'

const storedSchema = v.object({
  id: filled,
  dramaId: v.optional(v.string()),
  dramaTitle: v.string(),
  slotLabel: v.string(),
  deadlineAt: v.string(),
  status: v.picklist([...PREMIERE_STATES, 'unknown']),
  assistCount: wholeNumber,
  threshold: wholeNumber,
  remain: wholeNumber,
  watchReserveCount: v.nullish(wholeNumber),
  cancelReason: textOrNone,
} satisfies Record<keyof MyPremiereItem, v.GenericSchema>)

export const ownPremieres: MineWorkResource<MyPremiereItem[]> = {
  async load({ signal }) {
    const premieres = await fetchMyPremieres('all', signal)
    if (!premieres.ok) throw new Error(premieres.message)
    // A time that can't be formatted becomes a dash, so the field stays a string.
    const toShow = (instant: string): string => formatPremiereTime(instant) ?? '—'
    return premieres.data.items.map((premiere) => ({
      ...premiere,
      slotLabel: toShow(premiere.slotLabel),
      deadlineAt: toShow(premiere.deadlineAt),
    }))
  },
  // No premiere counts as under way here, and `hasMovedOn` answers without asking the server.
  isUnderWay: () => false,
  hasMovedOn: async () => false,
  canShowCopy: (copy) => v.is(v.array(storedSchema), copy),
}
