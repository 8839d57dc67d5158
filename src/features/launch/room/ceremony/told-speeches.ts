import type { LiveStage } from '../../live/live-decode'
import type { LiveSessionState, StageAdmission } from '../../live/live-session'
import { canBeHeard } from '../../live/stable-read'
import type { CeremonyKind } from './ceremony-phases'
import type { CeremonyProgress } from './stage-progress'

const KINDS_OF_ITEMS: Readonly<Record<string, CeremonyKind>> = {
  opening_ceremony: 'opening',
  curtain_call: 'curtain',
}

/** Guests see the film alone. */
export const hasCeremonies = ({ stagePresentation, serverState, permissions }: LiveSessionState): boolean =>
  stagePresentation === true && serverState !== 'cancelled' && permissions?.role !== 'guest'

/** The speeches that the server has just told of: one may have ended while the state was read. */
export function speechesIn(state: LiveSessionState): StageAdmission[] {
  const { stageAdmission, currentItem, stage } = state
  const kind = KINDS_OF_ITEMS[currentItem?.type ?? '']
  const isOn = state.serverState === 'live' || (kind === 'curtain' && isPast(state.effectiveEndAt, state))
  const current =
    currentItem && kind && isOn && canBeHeard(stage) ? { itemId: currentItem.programItemId, kind, stage } : null
  return [stageAdmission, current].filter((speech) => speech != null)
}

/** By the server's clock; false for a time that isn't known. */
export const isPast = (instant: string | null, { serverNow }: LiveSessionState): boolean =>
  Date.parse(instant ?? '') <= Date.parse(serverNow ?? '')

export const isOver = ({ itemId }: CeremonyProgress, { serverState, currentItem }: LiveSessionState): boolean =>
  serverState === 'ended' || currentItem?.programItemId !== itemId

/** Who has heard nothing of a speech before it was over sees the film with the others. */
export const isMissed = (reached: CeremonyProgress, state: LiveSessionState): boolean =>
  reached.positionSeconds === 0 && isOver(reached, state)

/** With its receipt a speech can be asked for again, also when its item is over. */
export const speechReceiptOf = (stage: LiveStage): Pick<CeremonyProgress, 'expiresAt' | 'token'> => ({
  expiresAt: stage.resumeExpiresAt ?? stage.audioExpiresAt,
  token: stage.resumeToken,
})
