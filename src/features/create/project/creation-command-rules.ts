/*
 * Builds the objects that tell the server what to do with a project, without sending them or
 * changing the project. Resuming goes through buildCreationCommand; discussing and confirming an
 * item have shapes of their own. Every command carries a requestId and the version that the sender
 * expects.
 */
import { hasAsset, hasGenerationFailedAt } from './asset-reading'
import type { AssetStage, CreationProject } from './creation-project'
import type { ReviewSnapshot } from './review-items'

/** The chat message that gave a command. */
export interface CommandMessage {
  sessionId: string
  userMessageEventId: string
  quoteHash: string
}

export interface CommandOptions {
  requestId: string
  stage?: AssetStage
  sessionId?: string
  chapterId?: string
  reviewedHash?: string
  methodId?: string
  message?: CommandMessage
}

/**
 * These kinds belong to one stage, which wins over the stage that the caller passes.
 */
const STAGES: Readonly<Record<string, AssetStage>> = {
  generate_background: 'background',
  generate_characters: 'characters',
  generate_outline: 'outline',
  discuss_method: 'method',
  select_method: 'method',
}

/**
 * A kind that isn't listed here, such as generate_outline, gets its action from makingAction.
 */
const ACTIONS = {
  continue_interview: 'pause',
  resume_creation: 'resume',
  revise_asset: 'revise',
  confirm_asset: 'confirm',
  select_method: 'select_method',
  confirm_chapter: 'confirm_chapter',
  assess_readiness: 'assess_readiness',
} as const

type VisibleAction = keyof typeof ACTIONS
const isPlainAction = (kind: string): kind is VisibleAction => kind in ACTIONS

/** What the server is told when somebody uses an action of a card. */
export function buildCreationCommand(
  project: CreationProject | null | undefined,
  kind: string,
  { requestId, sessionId, message, ...options }: CommandOptions,
) {
  if (kind === 'generate_novel') throw new Error('generate_novel_uses_story_generation_route')
  // Falls back step by step: the kind's own stage, the caller's, the one in focus, and "direction"
  // when there is no project or no focus.
  const stage = STAGES[kind] ?? options.stage ?? project?.focus.stage ?? 'direction'
  const action = isPlainAction(kind) ? ACTIONS[kind] : makingAction(project, stage)
  const { chapterId, reviewedHash, methodId } = options
  // Optional members are left out rather than sent empty. A session goes along only with enter,
  // resume and pause, even if the caller gave one for another action.
  return {
    requestId,
    expectedVersion: project?.version ?? 0,
    action,
    stage,
    ...(sessionId && (action === 'enter' || action === 'resume' || action === 'pause') && { sessionId }),
    ...(chapterId && { chapterId }),
    ...(reviewedHash && { reviewedHash }),
    ...(methodId && { methodId }),
    ...(message && { message }),
  }
}

/** What has failed and is there all the same is made anew. */
function makingAction(project: CreationProject | null | undefined, stage: AssetStage): 'revise' | 'enter' {
  // It doesn't matter here whether the failed generation left a revision to review, so hasFailedAt
  // would be too narrow. A failed background with a draft gives "revise"; an outline that hasn't
  // failed gives "enter".
  return project && hasGenerationFailedAt(project, stage) && hasAsset(project, stage) ? 'revise' : 'enter'
}

interface ResumeOptions {
  stage?: AssetStage
  sessionId?: string
  chapterId?: string
  createRequestId: () => string
}

export const buildResumeCommand = (
  project: CreationProject | null | undefined,
  { createRequestId, ...options }: ResumeOptions,
) => buildCreationCommand(project, 'resume_creation', { ...options, requestId: `resume-${createRequestId()}` })

interface DiscussOptions {
  requestId: string
  expectedVersion?: number
  stage: AssetStage
  message: CommandMessage
  chapterId?: string
}

export const buildDiscussCommand = (
  project: CreationProject,
  { requestId, expectedVersion = project.version, stage, message, chapterId }: DiscussOptions,
) => ({ requestId, expectedVersion, action: 'discuss' as const, stage, message, ...(chapterId && { chapterId }) })

/**
 * Version and hash come from the snapshot, not from the current project, so the command speaks of
 * what was shown. reviewedHash is the hash of the script, not of the asset.
 */
export const buildConfirmItemCommand = (snapshot: ReviewSnapshot, requestId: string, message?: CommandMessage) => ({
  requestId,
  expectedVersion: snapshot.expectedVersion,
  action: 'confirm_item' as const,
  stage: snapshot.stage,
  itemId: snapshot.itemId,
  assetRevisionId: snapshot.assetRevisionId,
  reviewedHash: snapshot.scriptHash,
  reviewSource: message ? ('explicit_command' as const) : ('card' as const),
  ...(message && { message: { ...message } }),
})
