import { chatCalls } from './chat-calls'
import type { CreationChatApi } from './creation-chat-api'
import { projectCalls } from './project-calls'
import { storyCalls } from './story-calls'
import { turnCalls } from './turn-calls'

/** The real server's. It keeps no state, so there may be any number. */
export const createCreationChatApi = (): Required<CreationChatApi> => ({
  ...chatCalls,
  ...turnCalls,
  ...storyCalls,
  ...projectCalls,
})
