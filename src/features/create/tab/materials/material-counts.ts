import { computed, watch } from 'vue'
import {
  collectReplyFeedbackTargets,
  materialAssessmentKey,
  replaceAssistantReplies,
} from '../../chat/materials/material-capture'
import type { Rows } from '../../chat/messages/row-list'
import type { ConversationRoom } from '../conversation/conversation-room'
import type { EarlyHistory } from '../conversation/displayed-rows'
import type { Visit } from '../visit/visit'
import { createMaterialWatches } from './material-watches'

/** Tells below the replies of an interview how much of a story has come together. */
export function createMaterialCounts(visit: Visit, room: ConversationRoom) {
  const { conversation } = room
  const { principalUserId, currentChatId, activePreset } = conversation

  const targetsIn = (rows: Rows, chatId = currentChatId.value, preset = activePreset.value) =>
    collectReplyFeedbackTargets(rows, principalUserId.value, chatId ?? '', preset)
  const targets = computed(() => (visit.activity.active ? targetsIn(room.rows.value) : []))
  const scope = (): string => JSON.stringify([principalUserId.value, currentChatId.value])
  const watches = createMaterialWatches(() => targets.value, captureShown)

  /** A chat that somebody wanted to leave, and couldn't, is still the one whose material is followed. */
  function captureShown(): () => boolean {
    const { epoch } = visit.activity
    const shown = scope()
    return () => visit.activity.active && visit.activity.epoch === epoch && scope() === shown
  }

  watch(scope, () => watches.forget(), { flush: 'sync' })
  watch(
    () => [visit.activity.epoch, ...targets.value.map(materialAssessmentKey)].join(),
    () => {
      if (visit.activity.active) watches.schedule()
      else watches.stop()
    },
    { immediate: true },
  )

  return {
    /** Each reply keeps a line free until its count is known, so that nothing moves then. */
    addCounts: (rows: Rows): Rows =>
      replaceAssistantReplies(rows, targetsIn(rows), (target) =>
        watches.counts.value.get(materialAssessmentKey(target)),
      ),
    /** The same lines in a chat that is still being read. */
    reserveCounts: (rows: Rows, { chatId, activePreset: preset = '' }: EarlyHistory): Rows =>
      replaceAssistantReplies(rows, targetsIn(rows, chatId, preset)),
  }
}
