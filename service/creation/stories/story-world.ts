import { createHash } from 'node:crypto'
import type { CreationNotice } from '@/features/create/chat/api/creation-notices'
import type { CreationDeliveryItem } from '@/features/create/chat/creation-delivery-decode'
import type { AssetStage, CreationProject } from '@/features/create/project/creation-project'
import type { CreationWorld } from '../creation-world'
import type { Manuscript } from './manuscript'
import type { Telling } from './telling'

/**
 * The way of new chats to a finished story: its assets are made by buttons, or presented one after the other in the
 * talk, or prepared by an interview that ends.
 */
export const ROADS = ['buttons', 'talk', 'interview'] as const
export type Road = (typeof ROADS)[number]

export interface StoryLoop {
  id: string
  phase: 'processing' | 'awaiting_answer' | 'ready_to_confirm' | 'confirmed'
  stateVersion: number
  pendingQuestion: { id: string; question: string; options: string[] } | null
  /** When the material has been looked through. */
  processedAtMs: number
}

export interface Story {
  storyId: string
  ownerId: string
  chatId: string
  title: string
  createdAt: string
  telling: Telling
  /** What the teller has said about an asset. */
  remarks: Partial<Record<AssetStage, string[]>>
  loop: StoryLoop | null
  project: CreationProject | null
  notices: CreationNotice[]
  /** Commands that were carried out, by their request ids. */
  answeredCommands: Set<string>
  answeredLoopCommands: Set<string>
  /** An asset that is being written. */
  making?: { stage: AssetStage; requestId: string; dueAtMs: number }
  /** When the material has been held against the outline. */
  assessedAtMs?: number
  /** Its assets are confirmed summary by summary. */
  isReviewed: boolean
  /** Summaries that were confirmed, by item and hash. */
  confirmedItems: Set<string>
  /** Summaries that the chat has told, by their hashes. */
  saidSummaries: Set<string>
  deliveries: CreationDeliveryItem[]
  currentDeliveryId: string | null
}

/** A story that is written, or has been. */
export interface Writing {
  taskId: string
  /** Writings that a talk has begun carry the progress of a creation task. */
  creationTask?: { id: string; startRequestId: string; publicChatId: string }
  story: Story
  startedAtMs: number
  dueAtMs: number
  /** It waits until there are points for it. */
  isWaitingForPoints?: boolean
  /** What came before it went on again. */
  earlierRevisions: number
  /** It will come to nothing. */
  isDoomed?: boolean
  /** A first version that its owner hasn't adopted yet. */
  manuscript?: Manuscript
}

export interface StoryWorld {
  road: Road
  /** The next loop asks something before it proposes a direction. */
  nextLoopAsks: boolean
  nextWritingFails: boolean
  stories: Map<string, Story>
  writings: Writing[]
  completedWritings: number
  manuscripts: Manuscript[]
  /** Whose samples are among them. */
  ownersWithSamples: Set<string>
  /** What was carried out under an idempotency key. */
  keyedWrites: Map<string, { order: string; answer: Promise<object> }>
}

interface WithStories {
  stories?: StoryWorld
}

export function storiesOf(creation: CreationWorld): StoryWorld {
  const holder: CreationWorld & WithStories = creation
  return (holder.stories ??= {
    road: 'buttons',
    nextLoopAsks: false,
    nextWritingFails: false,
    completedWritings: 0,
    stories: new Map(),
    writings: [],
    manuscripts: [],
    ownersWithSamples: new Set(),
    keyedWrites: new Map(),
  })
}

/** The story that a chat works on. */
export const storyOfChat = (creation: CreationWorld, chatId: string): Story | undefined =>
  [...storiesOf(creation).stories.values()].filter((story) => story.chatId === chatId).at(-1)

export const hashOf = (value: unknown): string =>
  createHash('sha256')
    .update(typeof value === 'string' ? value : JSON.stringify(value))
    .digest('hex')
