/*
 * Passes conversation events on to the story room's listeners. The getter is called anew at each
 * event, not when the object is made, so the room must exist by the first event.
 */
import type { ConversationListeners } from '../conversation/conversation-room'
import type { StoryRoom } from './story-room'

/** Lets the conversation tell the story's room, which is built after it. */
export const tellStory = (story: () => Pick<StoryRoom, 'listeners'>): ConversationListeners => ({
  onAssessment: (assessment) => story().listeners.onAssessment(assessment),
  onCreationMessageIdentity: (discussion) => story().listeners.onCreationMessageIdentity(discussion),
  onLoopAnswerIdentity: (answer) => story().listeners.onLoopAnswerIdentity(answer),
  onRecoverySettled: (turn) => story().listeners.onRecoverySettled(turn),
  onTurnEnd: (end) => story().listeners.onTurnEnd(end),
})
