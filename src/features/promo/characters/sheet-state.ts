/*
 * Derives the button, the status line and the flags of a person sheet from plain facts and keeps
 * no state of its own. Waiting, completing and working are settled first, because reloading,
 * preparing and the intent build on them. A pending batch replaces the whole answer, but gives way
 * to work, completion, recovery or a reload. The tab texts of single periods are derived in the
 * same way.
 */
import { PENDING_BATCH } from '../workbench/pending-batch'
import type { PersonPreview, PersonPreviewPeriod } from './person-library-types'
import { periodStageLabel } from './person-periods'
import { isUseSettled } from './role-binding'

export interface PersonSheetFacts {
  preview: PersonPreview
  /** The person shown has the role already. */
  confirmed?: boolean
  busy?: boolean
  /** The server still works on somebody. */
  pending?: boolean
  /** It has stopped, and can go on. */
  recoverable?: boolean
  action?: 'confirm' | 'complete'
  imageReady?: boolean
  /** What was done with persons is known, or couldn't be read. */
  historyReady?: boolean
  historyFailed?: boolean
  /** All choices were sent together. Until it is known what became of them, there can be no other one. */
  batchPending?: boolean
  error?: string
}

export type PersonSheetIntent = 'confirm' | 'complete' | 'recover' | 'continue'

/** These say no more than the button that spins below them. */
const REPEATS = /^(?:正在确认人物|确认中|人物生成中|正在生成人物|生成中|正在准备本片所需的全部时期)[。…]*$/

/**
 * One failed picture is enough. A missing period isn't broken, as it leads to completing instead.
 */
const isBroken = ({ readFailed, periods }: PersonPreview): boolean =>
  readFailed === true || periods.some(({ state, images }) => state === 'failed' || images.some((image) => image.failed))

function isWaitingForServer({ preview, pending, action }: PersonSheetFacts): boolean {
  const { sourceGeneration, operation } = preview
  // Pending may concern somebody else. A preview that came from a generation and whose operation
  // is a settled one of another kind doesn't wait for it, unless an action is running here. The
  // expression can be undefined, hence the strict test below.
  const isOwn = !sourceGeneration || operation?.kind === 'person-role' || (operation && !isUseSettled(operation))
  return pending === true && (action !== undefined || isOwn === true)
}

function labelOf(
  { confirmed, recoverable }: PersonSheetFacts,
  state: { isPreparing: boolean; isSpinning: boolean; isWaiting: boolean; isCompleting: boolean },
): string {
  const { isPreparing, isSpinning, isWaiting, isCompleting } = state
  // Preparing also counts as spinning, so it has to be asked first or the label would speak of
  // confirming. The retry labels need a server that has stopped and a button at rest.
  if (isPreparing) return '准备中…'
  if (!isSpinning && isWaiting && recoverable) return isCompleting ? '重试生成' : '重试确认'
  if (isSpinning) return isCompleting ? '生成中…' : '确认中…'
  if (isCompleting) return '补齐本片所需时期'
  return confirmed ? '确认使用' : '选择该人物'
}

const continuing = ({ preview, confirmed, error }: PersonSheetFacts) => ({
  isWaiting: false,
  canResume: false,
  needsReload: false,
  isSpinning: false,
  intent: 'continue' as const,
  label: PENDING_BATCH.action,
  status: error || PENDING_BATCH.message,
  isDisabled: false,
  hasFooter: !preview.readOnly || confirmed === true,
})

/** What the sheet of a person says and offers, as it follows from how things stand. */
export function describePersonSheet(facts: PersonSheetFacts) {
  const { preview, busy, recoverable, action, imageReady, historyReady, historyFailed, error } = facts
  const { loading, readOnly, periods, operation } = preview
  const isWaiting = isWaitingForServer(facts)
  const isMissing = periods.some((period) => period.required && period.state === 'missing')
  // A running action decides alone: with 'confirm' under way, a missing period doesn't turn the
  // label into one for completing.
  const isCompleting = action
    ? action === 'complete'
    : isMissing || (isWaiting && operation?.kind === 'person-generation')
  // Being busy without an action while the preview loads isn't work, so that it shows as
  // preparing.
  const isWorking = (busy && (action !== undefined || !loading)) || (isWaiting && !recoverable)
  // Nothing is offered for reload while the server is awaited. A failed history matters only where
  // a choice can be made.
  const needsReload = !isWaiting && (isBroken(preview) || (!readOnly && historyFailed === true))
  const canResume = isWaiting && recoverable === true
  if (facts.batchPending && !canResume && !isCompleting && !isWorking && !needsReload) return continuing(facts)
  // An absent historyReady counts as not ready, so a sheet that can be chosen from prepares until
  // the history is known.
  const isPreparing = !isWorking && !needsReload && (loading || (!readOnly && !historyReady))
  const isSpinning = isWorking || isPreparing
  // Recovering goes before completing: a stopped generation gives the intent 'recover' with the
  // label for generating again.
  const intent: PersonSheetIntent = canResume ? 'recover' : isCompleting ? 'complete' : 'confirm'
  const told = isPreparing || needsReload ? '' : error || preview.message
  // Completing and recovering work without a loaded picture, but confirming stays disabled until
  // imageReady is true. Spinning or loading disables them all.
  return {
    isWaiting,
    canResume,
    needsReload,
    isSpinning,
    intent,
    label: labelOf(facts, { isPreparing, isSpinning, isWaiting, isCompleting }),
    status: (isWaiting || isSpinning) && REPEATS.test(told) ? '' : told,
    isDisabled: isSpinning || loading || !(isCompleting || imageReady || canResume),
    hasFooter: !readOnly || facts.confirmed === true || isPreparing || needsReload,
  }
}

export const periodTab = ({ id, label, required, state }: PersonPreviewPeriod) => {
  // Being required goes before being the base. A required period that is missing gets the note
  // '本片需要 · 待补齐'.
  const kind = required ? '本片需要' : id === 'base' ? '已有照片' : '已有时期'
  const trouble = state === 'missing' ? ' · 待补齐' : state === 'failed' ? ' · 图片未能读取' : ''
  return { title: id === 'base' ? label : periodStageLabel(label), note: kind + trouble }
}
