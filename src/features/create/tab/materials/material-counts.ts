import { computed, watch } from 'vue'
import {
  collectReplyFeedbackTargets,
  materialAssessmentKey,
  replaceAssistantReply,
} from '../../chat/materials/material-capture'
import type { ChatDisplayMessage } from '../../chat/messages/display-message'
import type { ConversationRoom } from '../conversation/conversation-room'
import type { Visit } from '../visit/visit'
import { createMaterialWatches } from './material-watches'

type Rows = readonly ChatDisplayMessage[]

export type MaterialCounts = ReturnType<typeof createMaterialCounts>

/** Tells below the replies of an interview how much of a story has come together. */
export function createMaterialCounts(visit: Visit, room: ConversationRoom) {
  const { conversation } = room
  const { principalUserId, currentChatId, activePreset } = conversation

  const targetsIn = (rows: Rows, chatId = currentChatId.value, preset = activePreset.value) =>
    collectReplyFeedbackTargets(rows, principalUserId.value, chatId ?? '', preset)
  const targets = computed(() => (visit.activity.active ? targetsIn(room.rows.value) : []))
  const watches = createMaterialWatches(() => targets.value, visit.captureVisit)

  watch(
    () => JSON.stringify([principalUserId.value, currentChatId.value]),
    () => watches.forget(),
    { flush: 'sync' },
  )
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
      targetsIn(rows).reduce(
        (list, target) => replaceAssistantReply(list, target, watches.counts.value.get(materialAssessmentKey(target))),
        rows,
      ),
  }
}
