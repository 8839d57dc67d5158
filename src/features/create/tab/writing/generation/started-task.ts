import type { NativeHandoff } from '../../../chat/support/writing-contract-calls'
import { decodeAttempt } from '../../../chat/writing/generation-attempt'

/** The task that writes the story of a hand-off; empty while nobody has said yes to it. */
export function startedTaskOf(handoff: NativeHandoff | null, storyId: string): string {
  return handoff?.storyId === storyId ? (decodeAttempt(handoff.attempt)?.jobId?.trim() ?? '') : ''
}
