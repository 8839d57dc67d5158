import type { Result } from '@/lib/result'
import { showToast } from '@/platform/messages'

/**
 * What has become of a step that somebody asked for. "begun": it has left the phone, and the page tells by itself how it
 * ends. "refused" names its reason; "gone" has none, since nobody waits for the step any more or its page asks first.
 */
export type StepResult = Result<'done' | 'begun', 'refused' | 'gone'>

export const DONE: StepResult = { ok: true, data: 'done' }
export const BEGUN: StepResult = { ok: true, data: 'begun' }
export const GONE: StepResult = { ok: false, kind: 'gone', message: '' }
export const refused = (message: string): StepResult => ({ ok: false, kind: 'refused', message })

export const isDone = (result: StepResult): boolean => result.ok && result.data === 'done'

/** For steps that no panel and no open question tells of. */
export function tellRefusal(result: StepResult): void {
  if (!result.ok && result.message) showToast({ text: result.message, isFailure: true })
}
