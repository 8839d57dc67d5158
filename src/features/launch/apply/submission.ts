import { getConsumerApiClient } from '@/api/consumer-auth'
import { serverNowMs } from '@/platform/clock'
import { deliverApplication, isOwnerSignedIn } from './deliver-application'
import type { DraftLine } from './draft-line'
import { isOutcomeOpen, type ApplicationFields, type CeremonyDraft, type UploadedSample } from './draft-rules'
import { sampleUploadFailureText, uploadCeremonyVoiceSample, type SampleUploadOptions } from './sample-upload'
import { refusedApplication, UNANSWERED, type PremiereApplicationResult } from './submission-results'
import { requestCeremonyVoiceQuote, type CeremonyVoiceQuote } from './voice-quote'

export interface PremiereApplicationInput extends Pick<SampleUploadOptions, 'upload' | 'statRecording'> {
  line: DraftLine
  /** What stands on the page when the button is pressed. */
  fields: ApplicationFields
  /** Whether its author looks at the page, which tells them the price. */
  isSeen(): boolean
  onPhase?(phase: 'quoting' | 'reading' | 'uploading' | 'verifying' | 'applying'): void
  onQuote?(quote: CeremonyVoiceQuote): void
}

/** For an author who has left before they saw the price. */
export const UNSENT = '积分还没有确认，申请没有提交'

/** Asks what became of an application that may have arrived. Null when there is none. */
export const recoverPremiereApplication = (line: DraftLine): Promise<PremiereApplicationResult | null> =>
  deliverApplication(line)

/**
 * One press of the button, which goes on without its author once they know the price. If something fails before the application is written down as sent, its author still has it, and
 * nothing goes out later. It never rejects.
 */
export async function submitPremiereApplication(input: PremiereApplicationInput): Promise<PremiereApplicationResult> {
  const { line, fields, isSeen, onPhase } = input
  let isNew = false
  try {
    const draft = (await saved(line.tell({ type: 'typed', fields }))) ?? line.draft.value
    if (draft && isOutcomeOpen(draft)) return (await recoverPremiereApplication(line)) ?? UNANSWERED
    const pressed = requireWhole(draft && { ...draft, ...fields })
    isNew = pressed.price === undefined
    onPhase?.('quoting')
    requireOwner(line)
    const quote = await requestCeremonyVoiceQuote(getConsumerApiClient().request, wordsOf(pressed))
    input.onQuote?.(quote)
    const { policyVersion, billingRequired, reservedPoints } = quote
    if (billingRequired && !isSeen()) {
      await saved(line.tell({ type: 'left' }))
      throw new Error(UNSENT)
    }
    const price = { policyVersion, maximumPoints: billingRequired ? reservedPoints : 0 }
    const sample = pressed.voiceMode === 'standard' ? undefined : await provideSample(input, pressed)
    const isAsPressed = (): boolean => isOwnerSignedIn(line) && isSameOrder(line.draft.value, pressed)
    // Servers may note no more than the second.
    const at = new Date(Math.floor(serverNowMs() / 1000) * 1000).toISOString()
    const sent = await saved(line.tell({ type: 'sending', sample, price, at }, isAsPressed))
    if (!sent) throw new Error('申请未获服务端确认，不得展示申请成功')
  } catch (error) {
    const isUploading = (): boolean => line.draft.value?.submissionPhase === 'uploading'
    await line.tell({ type: 'refused' }, isUploading).catch(() => null)
    return refusedApplication(error)
  }
  onPhase?.('applying')
  return (await deliverApplication(line, isNew)) ?? UNANSWERED
}

async function saved<T>(writing: Promise<T>): Promise<T> {
  try {
    return await writing
  } catch (error) {
    throw new Error('草稿暂未保存，请重试', { cause: error })
  }
}

/** An application belongs to its author, not to another person who has signed in since. */
function requireOwner(line: DraftLine): void {
  if (!isOwnerSignedIn(line)) throw new Error('账号已切换，请重新进入申请页')
}

const MAX_WORDS = 200
const wordsOf = ({ creatorWords, curtainThanks }: CeremonyDraft) => ({
  creatorWords: creatorWords.trim(),
  curtainThanks: curtainThanks.trim(),
})

function requireWhole(draft: CeremonyDraft | null): CeremonyDraft {
  if (!draft?.selectedSlotId?.trim()) throw new Error('申请参数不完整')
  if (draft.voiceMode !== 'standard' && !draft.recording && !draft.sampleAssetId) throw new Error('请先采集首映礼音色')
  const words = Object.values(wordsOf(draft))
  if (words.includes('')) throw new Error('请补充开幕与谢幕文案')
  if (words.some((text) => text.length > MAX_WORDS)) throw new Error(`文案最多 ${MAX_WORDS} 字`)
  return draft
}

/** Another page may have changed it while its voice was on the way. */
function isSameOrder(current: CeremonyDraft | null, pressed: CeremonyDraft): boolean {
  const fields = ['creatorWords', 'curtainThanks', 'selectedSlotId', 'voiceMode'] as const
  return current !== null && fields.every((field) => current[field] === pressed[field])
}

/** The voice is brought to the server once. */
async function provideSample(input: PremiereApplicationInput, draft: CeremonyDraft): Promise<UploadedSample> {
  const { line, onPhase, upload, statRecording } = input
  const take = draft.recording?.savedFilePath ?? null
  if (draft.sampleAssetId) return { take, sampleAssetId: draft.sampleAssetId }
  onPhase?.('reading')
  requireOwner(line)
  try {
    const { mediaId } = await uploadCeremonyVoiceSample(draft, {
      upload,
      statRecording,
      onPhase,
      onUploadSessionId: (uploadSessionId) =>
        void line.tell({ type: 'uploading', take: take ?? '', uploadSessionId }).catch(() => null),
    })
    return { take, sampleAssetId: mediaId }
  } catch (error) {
    throw new Error(sampleUploadFailureText(error), { cause: error })
  }
}
