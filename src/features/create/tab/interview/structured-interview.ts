import type { CreateChatConversation } from '../../chat/conversation/conversation-types'
import { isStructuredInterviewVersion } from '../../chat/history/interview-version'

type ChatStanding = Pick<CreateChatConversation, 'activePreset' | 'interviewPresetVersion'>

/** An interview with an end of its own, which the server leads to a story. */
export const isStructuredInterview = ({ activePreset, interviewPresetVersion }: ChatStanding): boolean =>
  activePreset.value === 'story-interview' && isStructuredInterviewVersion(interviewPresetVersion.value)
