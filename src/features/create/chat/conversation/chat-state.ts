import { decodePointsShortfall, type PointsShortfall } from '../../billing/points-shortfall'
import type { ChatState } from '../api/chat-records'
import { decodeInterviewExport } from '../history/interview-export'
import type { ConversationCore } from './state'

type State = ConversationCore['state']

/** Takes over how far the chat is. Chats, pages, receipts and finished turns all say it; what one leaves out stays. */
export function applyChatState(state: State, record: ChatState): void {
  state.interviewPresetVersion = record.interviewPresetVersion ?? state.interviewPresetVersion
  state.assetCuratorAvailable = record.assetCuratorAvailable ?? state.assetCuratorAvailable
  state.m2Available = record.m2Available ?? state.m2Available
  rememberM1Export(state, record.m1Export)
  applyPoints(state, record.billingRequired)
  applyPreset(state, record)
}

function applyPoints(state: State, billingRequired: unknown): void {
  const requirement = decodePointsShortfall(billingRequired)
  const isKnown = amountOf(requirement) === amountOf(state.pointsRequirement?.requirement)
  // Every message says it again under a name of its own: only another amount is news.
  if (requirement && !isKnown) state.pointsRequirement = { requirement }
  if (billingRequired === null) state.pointsRequirement = null
}

const amountOf = (missing: PointsShortfall | null | undefined): string =>
  JSON.stringify(missing && { ...missing, startIntentId: undefined })

function applyPreset(state: State, { activePreset, assetProgress, planProgress }: ChatState): void {
  // Records of the curator can arrive late; the work never goes back from the architect to them.
  if (state.activePreset === 'novel-architect' && activePreset === 'story-curator') return
  state.activePreset = activePreset ?? state.activePreset
  state.assetProgressComplete =
    state.activePreset === 'story-curator' && (assetProgress?.complete ?? state.assetProgressComplete)
  state.planProgressComplete =
    state.activePreset === 'novel-architect' && (planProgress?.complete ?? state.planProgressComplete)
}

/** The export that covers most of the interview is the one to keep. */
export function rememberM1Export(state: State, value: unknown): void {
  const found = decodeInterviewExport(value)
  if (found && found.captureCutoff >= (state.m1Export?.captureCutoff ?? 0)) state.m1Export = found
}

export const mayBeInterview = ({ activePreset }: Pick<State, 'activePreset'>): boolean =>
  activePreset === '' || activePreset === 'story-interview'
