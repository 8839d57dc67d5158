import * as v from 'valibot'
import { cloneJsonValue } from '@/lib/clone-json-value'
import { filled } from '@/lib/decode'
import { storage } from '@/platform/storage'
import { ASSET_STAGES } from '../../project/creation-project'

const stage = v.picklist(ASSET_STAGES)
export const projectVersion = v.pipe(v.number(), v.integer(), v.minValue(0))

export const creationCommandSchema = v.strictObject({
  requestId: filled,
  expectedVersion: projectVersion,
  action: v.picklist([
    'confirm_item',
    'prepare_review',
    'enter',
    'resume',
    'pause',
    'revise',
    'discuss',
    'select_method',
    'confirm_chapter',
    'confirm',
    'assess_readiness',
  ]),
  stage: v.optional(stage),
  sessionId: v.optional(filled),
  chapterId: v.optional(filled),
  reviewedHash: v.optional(filled),
  methodId: v.optional(filled),
  itemId: v.optional(filled),
  assetRevisionId: v.optional(filled),
  reviewSource: v.optional(v.picklist(['card', 'explicit_command'])),
  /** The chat message that gave the command. */
  message: v.optional(v.strictObject({ sessionId: filled, userMessageEventId: filled, quoteHash: filled })),
})

/** Something that the server shall do with a story's project. */
export type CreationCommand = v.InferOutput<typeof creationCommandSchema>

/** What people see of a command: the buttons that give one. */
export const VISIBLE_ACTIONS = [
  'confirm_item',
  'prepare_review',
  'generate_background',
  'generate_characters',
  'generate_method',
  'discuss_method',
  'generate_outline',
  'generate_novel',
  'assess_readiness',
  'continue_interview',
  'resume_creation',
  'revise_asset',
  'confirm_asset',
  'select_method',
  'confirm_chapter',
] as const

const pendingCommandSchema = v.object({
  storyId: filled,
  visibleAction: v.picklist(VISIBLE_ACTIONS),
  stage,
  details: v.optional(
    v.looseObject({
      chapterId: v.optional(filled),
      methodId: v.optional(filled),
      reviewedHash: v.optional(filled),
    }),
  ),
  command: creationCommandSchema,
  /** What was being talked about when it was confirmed: with that, the talk about it ends. */
  discussionContextKey: v.optional(filled),
})

/** A command that was started and whose outcome isn't known yet. */
export type PendingCreationCommand = v.InferOutput<typeof pendingCommandSchema>

const keyOf = (owner: string): string => `lumo.createChat.pendingCreationCommand.v1:${owner}`

const isPendingCommand = (value: unknown): value is PendingCreationCommand => v.is(pendingCommandSchema, value)

export function readPendingCreationCommands(owner: string): PendingCreationCommand[] {
  try {
    const stored = owner ? storage.get(keyOf(owner)) : undefined
    return Array.isArray(stored) ? stored.filter(isPendingCommand) : []
  } catch {
    return []
  }
}

/** False when the record is refused or can't be kept; then the command must not be sent. */
export function savePendingCreationCommand(owner: string, record: PendingCreationCommand): boolean {
  if (!owner || !isPendingCommand(record)) return false
  const commands = readPendingCreationCommands(owner)
  const place = commands.findIndex(({ command }) => command.requestId === record.command.requestId)
  commands.splice(place < 0 ? commands.length : place, 1, cloneJsonValue(record))
  try {
    storage.set(keyOf(owner), commands)
    return true
  } catch {
    return false
  }
}

export function removePendingCreationCommand(owner: string, requestId: string): void {
  if (!owner || !requestId) return
  const others = readPendingCreationCommands(owner).filter(({ command }) => command.requestId !== requestId)
  try {
    if (others.length > 0) storage.set(keyOf(owner), others)
    else storage.remove(keyOf(owner))
  } catch {
    // The server knows the request id, so a command that stays here is only asked about once more.
  }
}
