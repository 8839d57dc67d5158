import { PENDING_BATCH } from '../../workbench/pending-batch'
import type { PromoAssetUse } from '../../workbench/records/asset-use'
import { SYNCING } from '../../workbench/workbench-error'
import { areImagesUsable, type PromoCandidatePreview } from './candidate-preview'

export interface CandidateSheetFacts {
  preview: PromoCandidatePreview
  /** The page or the controller is at work. */
  busy?: boolean
  /** Something else must end before a candidate can be confirmed. */
  pending?: boolean
  /** What is pending is the drawing of this very candidate. */
  generationPending?: boolean
  /** The pictures were seen, and can be confirmed. */
  imageReady?: boolean
  /** It can be confirmed though it is still being prepared. */
  canCheckImage?: boolean
  /** A choice of another picture is on its way. */
  anotherUsePending?: boolean
  /** So is the choice of a person. */
  personConfirmationPending?: boolean
  confirmationState?: 'idle' | PromoAssetUse['state']
  /** It has taken long already. */
  confirmationSlow?: boolean
  /** Nobody knows what became of a choice, so it can be asked for again. */
  retryUnverifiedUse?: boolean
  /** All choices were sent together. Until it is known what became of them, there can be no other one. */
  batchPending?: boolean
  confirmLabel?: string
  error?: string
}

export interface CandidateAction {
  label: string
  /** What a press is meant for. */
  intent: 'confirm' | 'recover' | 'recoverView' | 'continue'
  isLoading: boolean
  isDisabled: boolean
}

export const isPreparing = ({ preview, canCheckImage }: CandidateSheetFacts): boolean =>
  preview.phase === 'loading' && !canCheckImage

const isForLooking = ({ preview }: CandidateSheetFacts): boolean => preview.readOnly && !preview.adopted

/** Nothing else is under way, and no other choice is taken. */
const mustContinue = (facts: CandidateSheetFacts): boolean =>
  facts.batchPending === true &&
  !facts.busy &&
  !facts.pending &&
  facts.preview.phase !== 'waiting' &&
  !isForLooking(facts)

const GENERATION_LABELS: Readonly<Record<string, string>> = { preparing: '继续生成', unknown: '重试', blocked: '重试' }

/** The one button of the sheet. Null when there is nothing to do but look. */
export function candidateAction(facts: CandidateSheetFacts): CandidateAction | null {
  const { preview, busy: isBusy = false, pending: isPending = false } = facts
  const { phase, tile } = preview
  if (phase === 'waiting' && tile.generation) {
    const label = GENERATION_LABELS[tile.generation.state] ?? '刷新进度'
    const isDisabled = isBusy || (isPending && !facts.generationPending)
    return { label, intent: 'confirm', isLoading: isBusy, isDisabled }
  }
  if (phase === 'waiting' || isForLooking(facts)) return null
  if (mustContinue(facts)) {
    return { label: PENDING_BATCH.action, intent: 'continue', isLoading: false, isDisabled: false }
  }

  const isBlocked = facts.confirmationState === 'blocked'
  if (isPending && (facts.retryUnverifiedUse || (facts.anotherUsePending && isBlocked))) {
    return { label: isBusy ? '确认中…' : '重试确认', intent: 'recover', isLoading: isBusy, isDisabled: isBusy }
  }
  const isWaiting = facts.anotherUsePending || isPreparing(facts)
  const isLoading = isBusy || isWaiting || (isPending && !facts.confirmationSlow && !isBlocked)
  if (!isPending && (phase === 'pending' || phase === 'failed')) {
    return { label: '重新准备', intent: 'recoverView', isLoading, isDisabled: isBusy }
  }
  const isHeldUp = isBusy || isPending || facts.personConfirmationPending === true
  const isReady = phase === 'ready' ? facts.imageReady : facts.canCheckImage
  return { label: confirmLabel(facts), intent: 'confirm', isLoading, isDisabled: isHeldUp || !isReady }
}

function confirmLabel(facts: CandidateSheetFacts): string {
  if (facts.anotherUsePending || facts.personConfirmationPending) return '上一项确认中…'
  return isPreparing(facts) ? '准备中…' : (facts.confirmLabel ?? '确认使用')
}

/** Another picture can be drawn after this one. It costs points, so it must be possible to choose it then. */
export function canModify(facts: CandidateSheetFacts): boolean {
  const { preview, imageReady, personConfirmationPending, batchPending } = facts
  const isOpen = !preview.readOnly || (preview.adopted && imageReady === true)
  return (
    !personConfirmationPending &&
    !batchPending &&
    isOpen &&
    preview.canModify &&
    preview.phase === 'ready' &&
    areImagesUsable(preview)
  )
}

export function statusMessage({ preview, error }: CandidateSheetFacts): string {
  const message = error || preview.message
  // The button says already that something is under way.
  return message === SYNCING.message ? '' : message
}

/** Without the line that only machines read. */
export const readableDefinition = (definition: string): string =>
  definition.replace(/^(?:prop:[ \t]*prop|scene:[ \t]*(?:background|scene))\.\d+[ \t]*(?:\r?\n|$)/, '')
