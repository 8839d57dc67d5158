import { ref, shallowRef } from 'vue'
import type { LiveCommandResult } from '@/features/launch/live/live-commands'
import type { LiveCommentEntry, PremiereLiveController } from '@/features/launch/live/live-controller-types'
import { createLiveSessionState, type LiveSessionState } from '@/features/launch/live/live-session'
import type { DisplayPhase } from '@/features/launch/live/playback-plan'

export const taken: LiveCommandResult = { ok: true, data: { eventId: 'e', kind: 'premiere.comment', sequence: 1 } }

/** A premiere whose facts a test sets, for what asks little more of the controller than how things stand. */
export function poseLiveController(premiereId: string) {
  const state = shallowRef<LiveSessionState>({
    ...createLiveSessionState(premiereId),
    serverState: 'live',
    permissions: { role: 'viewer', canReadProgram: true },
    screening: { title: null, movedCount: 0, hasMoved: false, canMove: true },
  })
  const displayPhase = ref<DisplayPhase>('theater')
  const posed = {
    state,
    displayPhase,
    commentStream: shallowRef<readonly LiveCommentEntry[]>([]),
    comments: [] as string[],
    refreshes: 0,
    answerComment: (): LiveCommandResult | Promise<LiveCommandResult> => taken,
    change: (facts: Partial<LiveSessionState>) => void (state.value = { ...state.value, ...facts }),
  }
  const controller: Partial<PremiereLiveController> = {
    premiereId,
    state,
    displayPhase,
    commentStream: posed.commentStream,
    async refreshPresentation() {
      posed.refreshes += 1
    },
    async submitComment(text) {
      posed.comments.push(text)
      return posed.answerComment()
    },
  }
  // Read `refreshes` and replace `answerComment` on `posed`: the spread copies both as they are
  // now, so the outer count stays 0 and an answer set there is not used.
  return { ...posed, posed, controller: controller as PremiereLiveController }
}
