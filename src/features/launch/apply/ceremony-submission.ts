import * as v from 'valibot'
import { decodeOrNull, filledTrimmed } from '@/lib/decode'
import { isObjectRecord } from '@/lib/object-record'

/** Sounds have signed addresses, which can be long and name the file in any language. */
function isSoundAddress(text: string | null): boolean {
  try {
    return /^https?:$/.test(new URL(text ?? '').protocol)
  } catch {
    return false
  }
}

/** One of the two speeches. Only a spoken one has an address; any other says why it has none. */
const voiceSchema = v.pipe(
  v.object({
    mode: v.picklist(['pending', 'cloned', 'standard', 'text']),
    audioUrl: v.pipe(
      v.nullish(v.string(), null),
      v.transform((text) => (isSoundAddress(text) ? text : null)),
    ),
  }),
  v.check(({ mode, audioUrl }) => (mode === 'cloned' || mode === 'standard') === (audioUrl !== null)),
  v.transform(({ mode, audioUrl }) => ({ mode, audioUrl, fallbackReason: mode === 'cloned' ? null : mode })),
)
export type CeremonyVoiceState = Readonly<v.InferOutput<typeof voiceSchema>>
type VoiceMode = CeremonyVoiceState['mode']

export type CeremonySubmissionStatus = 'generating' | 'partial' | Exclude<VoiceMode, 'pending'>

/** What both speeches together have come to. */
export function ceremonySubmissionStatus(opening: VoiceMode, curtain: VoiceMode): CeremonySubmissionStatus {
  if (opening === 'pending' || curtain === 'pending') return 'generating'
  return opening === curtain ? opening : 'partial'
}

const submissionSchema = v.pipe(
  v.object({
    schemaVersion: v.literal(1),
    dramaId: filledTrimmed,
    submittedAt: v.pipe(
      filledTrimmed,
      v.check((text) => !Number.isNaN(Date.parse(text))),
    ),
    creatorWords: v.string(),
    curtainThanks: v.string(),
    opening: voiceSchema,
    curtain: voiceSchema,
  }),
  v.transform((submission) => ({
    ...submission,
    status: ceremonySubmissionStatus(submission.opening.mode, submission.curtain.mode),
  })),
)
/** The speeches that the server keeps for a premiere. */
export type CeremonySubmission = Readonly<v.InferOutput<typeof submissionSchema>>

/** Takes the record itself or the whole answer around it. */
export function decodeCeremonySubmission(value: unknown): CeremonySubmission | null {
  const inner = isObjectRecord(value) && isObjectRecord(value.data) ? value.data : value
  return decodeOrNull(submissionSchema, inner)
}
