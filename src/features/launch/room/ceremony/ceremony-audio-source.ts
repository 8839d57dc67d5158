/*
 * Asks the server for the address of a ceremony's sound. The answer is decoded by the schema for
 * speech or for music, then compared with what was asked for. Every failure on the way gives null,
 * so callers need no error handling of their own.
 */
import * as v from 'valibot'
import { getConsumerApiClient } from '@/api/consumer-auth'
import { decode } from '@/lib/decode'
import { premierePath } from '../../wire-rules'
import type { CeremonyOutput } from './ceremony-audio'

function isSafeAddress(text: string): boolean {
  try {
    const { protocol, username, password } = new URL(text)
    // Addresses that carry a user name or password are refused, as is any protocol but https. Text
    // that isn't a URL makes the constructor throw and counts as refused too.
    return protocol === 'https:' && !username && !password
  } catch {
    return false
  }
}

const address = v.pipe(v.string(), v.check(isSafeAddress))

/** The author's voice, or the music of the credits, where the live state tells no address. */
export const ceremonySpeechSchema = v.object({
  premiereId: v.string(),
  outputKind: v.picklist(['opening', 'curtain']),
  audioUrl: address,
})
export const creditsMusicSchema = v.object({ premiereId: v.string(), kind: v.literal('music'), audioUrl: address })

interface Wanted {
  premiereId: string
  outputKind: CeremonyOutput
}

/** Null when the ceremony has no sound, or the server doesn't give it. */
export async function fetchCeremonyAudioUrl({ premiereId, outputKind }: Wanted): Promise<string | null> {
  if (!premiereId.trim()) return null
  const name = outputKind === 'credits' ? 'credits-music' : outputKind
  const path = premierePath(premiereId, `ceremony-audio/${name}`)
  try {
    const { data } = await getConsumerApiClient().request(path)
    const found = decode(outputKind === 'credits' ? creditsMusicSchema : ceremonySpeechSchema, data)
    // The music schema has no outputKind, so for credits the premiere alone is compared here; its
    // kind was checked while decoding.
    const isWanted = found.premiereId === premiereId && (!('outputKind' in found) || found.outputKind === outputKind)
    return isWanted ? found.audioUrl : null
  } catch {
    return null
  }
}
