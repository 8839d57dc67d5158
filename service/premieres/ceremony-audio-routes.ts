/*
 * Gives out signed addresses for the speeches and the music of an evening. describeStage picks the
 * speech that belongs to the running item and adds a resume token, which is a signature over
 * premiere, person and speech. resume builds that same path again from the request and checks the
 * signature against it before it hands out a new address. The two GET routes need no token and
 * answer with an address alone.
 */
import type { stageAudioSchema } from '@/features/launch/live/live-decode'
import type { ceremonySpeechSchema, creditsMusicSchema } from '@/features/launch/room/ceremony/ceremony-audio-source'
import { soundAddress } from '../creation/speech/read-aloud'
import { ADDRESS_MS, checkAddress, signedQuery } from '../media-addresses'
import type { Person } from '../people'
import { Refusal, success, type Reply } from '../replies'
import { signedIn, type Call, type Routes } from '../router'
import { isoTime, requireEvening, type Evening, type EveningItem } from './evening'
import type { SpeechName } from './speeches'

const NAMES: Readonly<Record<string, SpeechName>> = {
  opening_ceremony: 'opening',
  credits: 'credits',
  curtain_call: 'curtain',
}

/** An address is the same in every answer as long as it can be used for a while. */
const untilMsAt = (nowMs: number): number => (Math.floor(nowMs / ADDRESS_MS) + 2) * ADDRESS_MS

function describeSpeech({ speeches }: Evening, name: SpeechName, untilMs: number): Reply<typeof stageAudioSchema> {
  const { mediaId, text, seconds } = speeches[name]
  return { text, audioDurationSeconds: seconds, audioUrl: soundAddress(mediaId, untilMs) }
}

/** With its token one person can ask again for a speech, also when it is over. */
const placeOf = ({ premiereId }: Evening, { userId }: Person, name: string): string =>
  `/speeches/${premiereId}/${userId}/${name}`

/** What is heard on the stage now, beside the film. */
export function describeStage(evening: Evening, person: Person, item: EveningItem | undefined) {
  // Without an item, or during one that has no speech, such as a clip, there is nothing to
  // describe.
  const name = NAMES[item?.type ?? '']
  if (!name) return undefined
  // The end is rounded to whole spans of ADDRESS_MS. At 2.3 spans it is 4, so 1.7 are left; it is
  // more than one and at most two, and reads within one span agree.
  const untilMs = untilMsAt(Date.now())
  const isRefused = evening.speechKind === 'refused' && name !== 'credits'
  // An end of 1 is a millisecond after 1970, so the sound is refused as expired. The token below
  // keeps the real end and can still be used.
  const speech = describeSpeech(evening, name, isRefused ? 1 : untilMs)
  // The words are still shown, but there is no sound to resume, so no token either.
  if (evening.speechKind === 'silent') return { ...speech, audioDurationSeconds: 0, audioUrl: null }
  const expiresAt = isoTime(untilMs)
  const resumeToken = name + signedQuery(placeOf(evening, person, name), untilMs)
  return { ...speech, audioExpiresAt: expiresAt, resumeToken, resumeExpiresAt: expiresAt }
}

function resume({ body, account, ...call }: Call & { account: Person }): Reply<typeof stageAudioSchema> {
  const evening = requireEvening(call)
  // A missing token becomes the word "undefined", which matches no speech and ends in the 404
  // below.
  const [token = '', query = ''] = String(body.token).split('?')
  const name = Object.values(NAMES).find((one) => one === token)
  if (!name) throw new Refusal(404, 'ceremony_audio_not_found')
  // The path holds the id of who asks now, so a token of somebody else doesn't fit. The host is
  // there because URL needs one.
  checkAddress(new URL(`http://localhost${placeOf(evening, account, name)}?${query}`))
  return describeSpeech(evening, name, untilMsAt(Date.now()))
}

const P = '/api/v1/premieres/:premiereId/ceremony-audio'

export const ceremonyAudioRoutes: Routes = {
  [`POST ${P}/resume`]: signedIn((call) => success(resume(call))),

  [`GET ${P}/credits-music`]: signedIn((call) => {
    const evening = requireEvening(call)
    const audioUrl = soundAddress(evening.speeches.credits.mediaId, untilMsAt(Date.now()))
    return success<Reply<typeof creditsMusicSchema>>({ premiereId: evening.premiereId, kind: 'music', audioUrl })
  }),

  [`GET ${P}/:name`]: signedIn((call) => {
    const evening = requireEvening(call)
    const { name } = call.params
    // The credits are no speech here; their sound has the route above.
    if (name !== 'opening' && name !== 'curtain') throw new Refusal(404, 'ceremony_audio_not_found')
    const audioUrl = soundAddress(evening.speeches[name].mediaId, untilMsAt(Date.now()))
    return success<Reply<typeof ceremonySpeechSchema>>({
      premiereId: evening.premiereId,
      outputKind: name,
      audioUrl,
    })
  }),
}
