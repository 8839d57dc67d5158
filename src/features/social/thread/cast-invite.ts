import { readSharedCastLink, type CastLink } from '@/features/cast/cast-link'

export interface CastInvite {
  /** What the server has put before the link: whom to play, and in what. */
  words: string
  link: CastLink
}

/** Of a friend who was invited by name. Nothing for a message that doesn't end in the link of an invitation to act. */
export function readCastInvite(text: string): CastInvite | null {
  const [, words = '', address = ''] = /^(.*?)(\S+)$/s.exec(text.trim()) ?? []
  const link = readSharedCastLink(address)
  return link && { words: words.trim(), link }
}
