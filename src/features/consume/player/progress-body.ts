import * as v from 'valibot'
import { filledText, positiveInteger, wholeNumber } from '@/lib/decode'

/** What the server takes as the progress in an episode, and of a reader in a chapter. */
export const progressBodySchema = v.strictObject({
  release_id: filledText('release_id'),
  component_id: filledText('component_id'),
  /** Whole seconds of an episode. */
  position: wholeNumber,
  client_sequence: positiveInteger,
  /** Empty for readers, as is the event. */
  playback_session_id: v.string(),
  client_event_id: v.string(),
})

export type ProgressBody = v.InferOutput<typeof progressBodySchema>
