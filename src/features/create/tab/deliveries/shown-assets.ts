/*
 * Reports a shown asset to the server, with a few further tries when the report isn't accepted.
 * The set of told keys belongs to one createShownAssets call and keeps the same asset from being
 * reported twice, also while a report is still under way.
 */
import * as v from 'valibot'
import { decodeOrNull, filled } from '@/lib/decode'
import { isObjectRecord } from '@/lib/object-record'
import { pause } from '@/lib/pause'
import { pageChatApi } from '../../test-scenarios/test-scenario-state'
import type { ConversationRoom } from '../conversation/conversation-room'
import type { Visit } from '../visit/visit'

/**
 * One entry for each try, waited after it fails. Three failures take 1500 ms of pauses before the
 * key is free again.
 */
const PAUSES_MS = [250, 500, 750]

const presentationSchema = v.object({ id: filled, replySeq: v.number(), replyHash: v.string() })
type Presentation = v.InferOutput<typeof presentationSchema>

/** Tells the server once in each visit which assets somebody has been shown. */
export function createShownAssets(visit: Visit, { conversation, rows }: ConversationRoom) {
  const told = new Set<string>()

  const isShown = ({ id, replySeq }: Presentation): boolean =>
    rows.value.some(
      ({ role, content, seq, assetPresentation }) =>
        role === 'assistant' && content.trim() !== '' && seq === replySeq && assetPresentation?.id === id,
    )

  return async function tell(presentation: unknown): Promise<void> {
    const shown = decodeOrNull(presentationSchema, presentation)
    const { markAssetPresentationRendered: mark } = pageChatApi
    const chatId = conversation.currentChatId.value
    const isSameVisit = visit.captureVisit()
    // The same asset under another session, chat or epoch gets another key and is reported anew.
    const key = JSON.stringify([visit.sessionKey(), chatId, visit.activity.epoch, shown])
    if (!mark || !shown || !chatId || told.has(key)) return
    // Set before the first await, so that a second call in the meantime returns at once.
    told.add(key)
    for (const pauseMs of PAUSES_MS) {
      // Checked before each try, since the chat or its rows may have changed during the pause.
      if (!isSameVisit() || !isShown(shown)) break
      const isTaken = await mark({ chatId, ...shown }).then(
        (reply) => isObjectRecord(reply) && reply.accepted === true,
        () => false,
      )
      if (isTaken) return
      await pause(pauseMs)
    }
    // Reached when the tries run out or the asset is no longer shown. A later call may then try
    // again.
    told.delete(key)
  }
}
