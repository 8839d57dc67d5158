/*
 * Finds the recorded segment that covers a text offset of a chapter, and returns a signed audio
 * address with its cues. The client walks through a chapter by sending `nextOffset` back as the
 * next `offset`, until it is null. `requireStory` runs first, so a private story needs its token
 * here too.
 */
import type { listenSegmentSchema } from '@/features/consume/reader/listening/request-listen-segment'
import { ADDRESS_MS, signMediaAddress } from '../media-addresses'
import { Refusal, success, type Reply } from '../replies'
import { signedIn, type Routes } from '../router'
import { requireStory } from './chapters'
import { speech } from './speech/speech'

export const listeningRoutes: Routes = {
  'POST /api/v1/releases/:releaseId/chapters/:chapterId/listen': signedIn((call) => {
    const { releaseId } = requireStory(call)
    const { offset } = call.body
    if (typeof offset !== 'number' || offset < 0) throw new Refusal(400, 'validation_error')
    // "story-moon-fever-c2" gives index 1. An id without a number gives NaN, which finds no
    // segments and ends in the 404 below.
    const segments = speech[releaseId]?.[Number(/-c(\d+)$/.exec(call.params.chapterId ?? '')?.[1]) - 1]
    // End offsets are exclusive: with segments ending at 62 and 130, offset 62 belongs to the
    // second. An offset at or past the end of the chapter finds none.
    const segment = segments?.find(({ cues }) => offset < (cues.at(-1)?.endOffset ?? 0))
    if (!segment) throw new Refusal(404, 'chapter_audio_not_found')
    const { file, cues } = segment
    const endOffset = cues.at(-1)?.endOffset ?? 0
    return success<Reply<typeof listenSegmentSchema>>({
      audioUrl: signMediaAddress(`/speech/${file}.m4a`, Date.now() + ADDRESS_MS),
      cues: cues.map((cue) => ({ ...cue, sentenceStart: cue.startOffset, sentenceEnd: cue.endOffset })),
      startOffset: cues[0]?.startOffset ?? 0,
      endOffset,
      nextOffset: segment === segments?.at(-1) ? null : endOffset,
    })
  }),
}
