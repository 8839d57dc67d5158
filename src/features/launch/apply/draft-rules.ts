import type { CeremonyRecording } from './ceremony-recording'

export type CeremonyVoiceMode = 'standard' | 'custom'

/** What an author was told that the voice costs at most. */
export interface ToldPrice {
  readonly policyVersion: number
  /** 0 when nothing is charged. */
  readonly maximumPoints: number
}

/** What an author fills in. The texts are kept as they were typed. */
export interface ApplicationFields {
  readonly creatorWords: string
  readonly curtainThanks: string
  readonly selectedSlotId: string | null
  readonly voiceMode?: CeremonyVoiceMode
  readonly voiceConsentAt?: string
}

/** An application for a premiere, from the first letter until the server has it. There is one for each person and drama. */
export interface CeremonyDraft extends ApplicationFields {
  readonly schemaVersion: 1
  readonly accountId: string
  readonly dramaId: string
  readonly recording: CeremonyRecording | null
  /** The upload of this take, once it has begun. */
  readonly uploadSessionId: string | null
  /** What this take has become on the server. */
  readonly sampleAssetId: string | null
  /** The server makes one premiere for each key. */
  readonly idempotencyKey: string
  /** "applying" and "unknown": it may have been sent, and nobody knows yet what became of it. */
  readonly submissionPhase: 'editing' | 'uploading' | 'applying' | 'unknown'
  /** Absent as long as nothing was sent under this key. */
  readonly price?: ToldPrice
  /** When that was first done, by the server's clock. An earlier application with the same words is another one. */
  readonly firstSentAt?: string
  /** Its author left before they saw what it costs, so it wasn't sent. */
  readonly isUnsent?: boolean
  readonly updatedAt: string
}

/** What somebody has learned about a draft. A take is named by its file's path. */
export type DraftEvent =
  | { readonly type: 'typed'; readonly fields: Partial<ApplicationFields> }
  | { readonly type: 'spoke' | 'picked'; readonly recording: CeremonyRecording }
  | { readonly type: 'voice-deleted' }
  | { readonly type: 'uploading'; readonly take: string; readonly uploadSessionId: string }
  | { readonly type: 'left' }
  | { readonly type: 'sending'; readonly sample?: UploadedSample; readonly price: ToldPrice; readonly at: string }
  | { readonly type: 'unanswered' }
  | { readonly type: 'refused' }
  | { readonly type: 'premiere-over'; readonly newKey: string }

export interface UploadedSample {
  /** Null when its file is gone from the phone. */
  readonly take: string | null
  readonly sampleAssetId: string
}

/** As long as this holds, the draft stays what it was when it was sent: asking again has to send the very same. */
export const isOutcomeOpen = ({ submissionPhase }: Pick<CeremonyDraft, 'submissionPhase'>): boolean =>
  submissionPhase === 'applying' || submissionPhase === 'unknown'

const NO_SAMPLE = { uploadSessionId: null, sampleAssetId: null, submissionPhase: 'editing' } as const

/** All that can happen to a draft. Gives null when it changes nothing, since it came too late or says nothing new. */
export function changeDraft(draft: CeremonyDraft, event: DraftEvent): CeremonyDraft | null {
  const changes = changesBy(draft, event)
  if (!changes) return null
  const isNew = Object.entries(changes).some(([name, value]) => Reflect.get(draft, name) !== value)
  return isNew ? { ...draft, ...changes } : null
}

function changesBy(draft: CeremonyDraft, event: DraftEvent): Partial<CeremonyDraft> | null {
  const isOpen = isOutcomeOpen(draft)
  const take = draft.recording?.savedFilePath ?? null
  switch (event.type) {
    case 'typed':
      return isOpen ? null : event.fields
    case 'spoke':
    case 'picked':
      return isOpen ? null : { recording: event.recording, ...NO_SAMPLE }
    case 'voice-deleted':
      return { recording: null, ...NO_SAMPLE }
    case 'uploading':
      if (isOpen || take !== event.take) return null
      return { uploadSessionId: event.uploadSessionId, submissionPhase: 'uploading' }
    case 'left':
      return isOpen ? null : { isUnsent: true }
    case 'sending': {
      const { sample, price, at } = event
      if (isOpen || (sample && take !== sample.take)) return null
      return {
        ...(sample && { sampleAssetId: sample.sampleAssetId }),
        price,
        firstSentAt: draft.price ? draft.firstSentAt : at,
        isUnsent: undefined,
        submissionPhase: 'applying',
      }
    }
    case 'unanswered':
      return isOpen ? { submissionPhase: 'unknown' } : null
    // Only the phase changes, so there is always room to write it.
    case 'refused':
      return { submissionPhase: 'editing' }
    case 'premiere-over':
      if (!isOpen) return null
      return { idempotencyKey: event.newKey, price: undefined, firstSentAt: undefined, submissionPhase: 'editing' }
  }
}
