import type { Listeners } from '@/lib/listeners'
import type { PointsBook } from '../wallet/points-account'
import type { World } from '../world'
import type { Interview } from './interviewer/interview'

export interface ChatMessage {
  seq: number
  role: 'user' | 'assistant'
  /** A spoken message has no text of its own. */
  kind?: 'voice'
  voice?: { transcript: string }
  text: string
  createdAt: string
  /** A message of the user's, and the attempt that brought it. */
  userMessageEventId?: string
  inputAttemptId?: string
  clientRequestId?: string
  /** Who speaks, when it isn't the interviewer. */
  presetId?: string
  /** The offer to write a story that a reply brings. */
  nativeWritingProposalRef?: object
  /** What a reply answers. */
  replyToUserMessageEventId?: string
}

export interface Chat {
  chatId: string
  ownerId: string
  conversationId: string | null
  title: string
  createdAt: string
  messages: ChatMessage[]
  interview: Interview
  /** By their client request ids. */
  turns: Map<string, Turn>
  /** In the order in which they were reserved. */
  intents: InputIntent[]
  /** The chat that this one continues. */
  continues?: string
  /** What differs from a plain interview. */
  state?: ChatState
  /** The chat in which the talk goes on. */
  foregroundChat?: object
  /** The chat that it continues. Opening that one again leads here. */
  rootChatId?: string
}

export interface ChatState {
  activePreset?: string
  interviewPresetVersion?: string
  m2Available?: boolean
  assetCuratorAvailable?: boolean
  /** The points that the writing of the story waits for; null once they are there. */
  billingRequired?: object | null
  creationTask?: object
}

export interface InputIntent {
  attemptId: string
  logicalMessageId: string
  medium: 'text' | 'voice'
  draftText: string
  state: 'reserved' | 'accepted' | 'superseded'
}

/** A message and the writing of its reply, which goes on when nobody listens. */
export interface Turn {
  clientRequestId: string
  message: ChatMessage
  state: 'pending' | 'succeeded' | 'failed'
  hasStarted: boolean
  /** Everything said so far, as the stream tells it. */
  events: string[]
  /** The end of the reply, for later listeners. */
  receipt?: Record<string, unknown> & { creationTask?: object }
  listeners: Listeners
  /** The first stream of it ends early, or says nothing more. */
  streamFault?: 'cut' | 'silent'
}

/** What goes wrong with the next turn. */
export const TURN_FAULTS = ['refuse', 'fail-before-start', 'fail', 'blank', 'second-done', 'cut', 'silent'] as const
export type TurnFault = (typeof TURN_FAULTS)[number]

export interface CreationWorld {
  chats: Map<string, Chat>
  /** How long the interviewer takes: 1 as a person would, 0 at once. */
  pace: number
  /** What everybody may spend. */
  points: PointsBook
  /** For the next turns, one after the other. */
  faults: TurnFault[]
  /** Writes the next reply in several pieces. */
  replyItemsToCome: number
}

// Kept with the world that it belongs to, which outlives an edit of these modules.
interface WithCreation {
  creation?: CreationWorld
}

/** Nothing, as long as nobody has looked at what they create. */
export const findCreation = (world: World & WithCreation): CreationWorld | undefined => world.creation

export function creationOf(world: World, fill: (creation: CreationWorld) => void): CreationWorld {
  const holder: World & WithCreation = world
  if (holder.creation) return holder.creation
  const creation: CreationWorld = { chats: new Map(), pace: 1, points: world.points, faults: [], replyItemsToCome: 0 }
  holder.creation = creation
  fill(creation)
  return creation
}
