import * as v from 'valibot'
import { decodeOrNull } from '@/lib/decode'
import { readAloudRefSchema, type ReadAloudRef } from '../api/chat-records'
import { readAloudTargetKey } from '../messages/read-aloud-ref'
import type { SpeechEvent } from '../stream/reply-stream-types'
import { throwFailure, type SpeechSource } from './speech-sources'

interface Announcement {
  key: string
  generation: number
  resolve(audioUrl: string): void
}

/** The sound that the stream of a reply announces at its end, where the app fetches none itself. */
export function createAnnouncedSpeech() {
  let expected: Announcement | undefined

  const isExpected = (event: SpeechEvent, generation: number): boolean => {
    const ref = readAloudSourceRef(event)
    return ref !== null && expected?.generation === generation && expected.key === readAloudTargetKey(ref)
  }

  return {
    /** Plays the sound of a reply that was asked for under this generation, once it is announced. */
    source:
      (generation: number): SpeechSource =>
      async ({ target, play }) => {
        const audioUrl = await new Promise<string>((resolve) => {
          expected = { key: readAloudTargetKey(target), generation, resolve }
        })
        throwFailure(await play(audioUrl))
      },
    isExpected,
    onReady(event: SpeechEvent, generation: number): void {
      if (isExpected(event, generation) && typeof event.audioUrl === 'string') expected?.resolve(event.audioUrl)
    },
    forget: (): void => void (expected = undefined),
  }
}

const numberedSourceSchema = v.object({
  sourceKind: v.picklist(['message', 'turn']),
  sourceId: v.pipe(v.string(), v.regex(/^[1-9]\d*$/), v.transform(Number)),
})

/** What an event about speech speaks of; older servers say it in other words. */
export function readAloudSourceRef(event: SpeechEvent): ReadAloudRef | null {
  const { ref, sourceKind, sourceId, turnSeq } = event
  const numbered = decodeOrNull(numberedSourceSchema, event)
  const told = [
    ref,
    sourceKind === 'creation_delivery' && { kind: sourceKind, deliveryId: sourceId },
    numbered && { kind: numbered.sourceKind, seq: numbered.sourceId },
    { kind: 'turn', seq: turnSeq },
  ]
  return told.map((value) => decodeOrNull(readAloudRefSchema, value)).find((one) => one !== null) ?? null
}
