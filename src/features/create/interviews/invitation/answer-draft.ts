import * as v from 'valibot'
import { decodeOrNull } from '@/lib/decode'
import { storage } from '@/platform/storage'
import type { InterviewScope } from './interview-scope'

/** As long as an invitation can be answered. */
const LIFE_MS = 7 * 24 * 3_600_000

const draftSchema = v.object({ text: v.string(), writtenAt: v.number() })

const keyOf = (inviteId: string, { serviceScope, ownerScope }: InterviewScope): string =>
  `lumo.interview.draft.v1.${encodeURIComponent(JSON.stringify([serviceScope, ownerScope, inviteId]))}`

/** What an invited person has written so far stays with them on this phone until it has arrived. */
export function keepAnswerDraft(inviteId: string, text: string, scope: InterviewScope): void {
  try {
    const key = keyOf(inviteId, scope)
    if (text) storage.set(key, { text, writtenAt: Date.now() })
    else storage.remove(key)
  } catch {
    // It lasts as long as the page.
  }
}

export function readAnswerDraft(inviteId: string, scope: InterviewScope): string {
  try {
    const draft = decodeOrNull(draftSchema, storage.get(keyOf(inviteId, scope)))
    return draft && Date.now() - draft.writtenAt < LIFE_MS ? draft.text : ''
  } catch {
    return ''
  }
}
