/*
 * Builds whole inbox records from defaults, so that a test names only the fields it is about.
 * `changes` is spread last and wins over each default, also over the ids derived from the
 * argument.
 */
import type { CreationTask, InboxStory, StoryInboxSnapshot } from '@/features/create/stories/inbox/story-inbox-records'

/** A task as the server tells it. */
export const taskOf = (creationTaskId: string, changes: Partial<CreationTask> = {}): CreationTask => ({
  kind: 'generation',
  creationTaskId,
  taskId: null,
  storyId: `story-${creationTaskId}`,
  assetId: null,
  state: 'generating',
  stage: 'generating',
  status: 'running',
  productStage: 'creating',
  activity: 'writing',
  revision: 1,
  foregroundStatus: 'ready',
  canPreview: false,
  canAdopt: false,
  canResume: false,
  createdAt: '2026-03-05T12:00:00Z',
  updatedAt: '2026-03-05T12:00:00Z',
  ...changes,
})

/**
 * Meant to be spread into a task's changes. `as const` keeps the literal types, as plain strings
 * wouldn't fit the fields of a task.
 */
export const failed = { state: 'failed', stage: 'failed', status: 'action_required', canResume: true } as const

/**
 * `storyOf('a')` and `taskOf('a')` both get the story id `story-a`, so equal arguments make a task
 * and a story belong together.
 */
export const storyOf = (assetId: string, changes: Partial<InboxStory> = {}): InboxStory => ({
  kind: 'story',
  assetId,
  storyId: `story-${assetId}`,
  confirmationState: 'unconfirmed',
  reviewState: 'unsubmitted',
  reviewReason: null,
  releaseId: null,
  versionId: null,
  publishedVersionId: null,
  draftSequence: 1,
  metadataRevision: 1,
  chapterCount: 7,
  title: '外婆的红伞',
  summary: '',
  authorName: '',
  tags: [],
  coverRef: null,
  coverMediaId: null,
  coverUrl: null,
  createdAt: '2026-03-05T12:00:00Z',
  ...changes,
})

export const inboxOf = (changes: Partial<StoryInboxSnapshot> = {}): StoryInboxSnapshot => ({
  items: [],
  activeTasks: [],
  attentionTasks: [],
  completedCreationTaskIds: [],
  nextCursor: null,
  completionCursor: null,
  ...changes,
})
