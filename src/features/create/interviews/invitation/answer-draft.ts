import * as v from 'valibot'
import { decodeOrNull } from '@/lib/decode'
import { hasOutlived, serverNowMs } from '@/platform/clock'
import { storage } from '@/platform/storage'
import type { InterviewScope } from './interview-scope'

const KEY_PREFIX = 'lumo.interview.draft.v1.'
/** An invitation can be answered for as long. */
const LIFE_MS = 7 * 24 * 3_600_000

const draftSchema = v.object({ text: v.string(), writtenAt: v.number(), serverWrittenAt: v.optional(v.number()) })

const keyOf = (inviteId: string, { serviceScope, ownerScope }: InterviewScope): string =>
  KEY_PREFIX + encodeURIComponent(JSON.stringify([serviceScope, ownerScope, inviteId]))

/** What an invited person has written so far stays with them on this phone until it has arrived. */
export function keepAnswerDraft(inviteId: string, text: string, scope: InterviewScope): void {
  try {
    const key = keyOf(inviteId, scope)
    if (text) storage.set(key, { text, writtenAt: Date.now(), serverWrittenAt: serverNowMs() })
    else storage.remove(key)
  } catch {
    // It lasts as long as the page.
  }
}

export function readAnswerDraft(inviteId: string, scope: InterviewScope): string {
  try {
    return readDraft(keyOf(inviteId, scope))
  } catch {
    return ''
  }
}

function readDraft(key: string): string {
  const draft = decodeOrNull(draftSchema, storage.get(key))
  return draft && !hasOutlived(LIFE_MS, draft.writtenAt, draft.serverWrittenAt) ? draft.text : ''
}

/** Of all invitations that were opened on this phone. */
export function removeOldDrafts(): void {
  for (const key of storage.keys()) {
    if (key.startsWith(KEY_PREFIX) && !readDraft(key)) storage.remove(key)
  }
}
