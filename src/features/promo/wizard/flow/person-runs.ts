/*
 * Keeps track of which character run was begun from the open form and reacts when a run ends.
 * started() notes the key, ended() compares it, counts the end, and then shows a message or closes
 * the form.
 */
import { showToast } from '@/platform/messages'
import type { AssetFacts } from './asset-facts'
import type { FlowBase } from './flow-base'

export type PersonOutcome = 'completed' | 'failed' | 'unknown' | 'image-unavailable' | 'selection-unavailable'

const FAILURES: Readonly<Record<Exclude<PersonOutcome, 'completed'>, string>> = {
  failed: '人物生成失败，请稍后重试',
  unknown: '人物生成结果待核查，请稍后重试',
  'image-unavailable': '人物已生成，图片暂未加载，请重试',
  'selection-unavailable': '人物已生成，选择暂未保存，请重试',
}

export type PersonRuns = ReturnType<typeof createPersonRuns>

/** Hears how the persons get on that are being drawn. */
export function createPersonRuns(parts: FlowBase & { facts: AssetFacts }) {
  const { core, sheets } = parts
  /** Begun from the form that is open. */
  let formKey = ''
  let finished = 0

  return {
    /** Tells whether one has ended since. */
    finished: (): number => finished,
    forget: (): void => void (formKey = ''),
    started(key: string): void {
      if (sheets.isFormOpen && parts.facts.current?.kind === 'character') formKey = key
    },
    ended(key: string, outcome: PersonOutcome): void {
      const isOfForm = sheets.isFormOpen && key === formKey
      // With a form open, a run that wasn't begun from it is passed over before the count goes up.
      // With no form open, each ended run counts.
      if (!core.flow.isActive || (sheets.isFormOpen && !isOfForm)) return
      finished += 1
      // The form stays open after anything but 'completed', and only 'failed' is marked as a
      // failure.
      if (outcome !== 'completed') return void showToast({ text: FAILURES[outcome], isFailure: outcome === 'failed' })
      if (!isOfForm) return
      sheets.isFormOpen = false
      sheets.isPersonHidden = true
      parts.persons.close()
    },
  }
}
