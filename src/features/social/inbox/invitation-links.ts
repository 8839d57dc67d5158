import { CAST_ACCEPT_PAGE, castLinkQuery, readSharedCastLink } from '@/features/cast/cast-link'
import { PREMIERE_INVITATION_PAGES, readSharedInvite } from '@/features/launch/tickets/signed-invite'
import type { QueryRecord } from '@/lib/query'

/** A message that ends in a link which opens an invitation to anybody who holds it: never show, keep or log the link. */
export interface Invitation {
  name: '参演邀请' | '首映邀请'
  /** What stands before the link. */
  words: string
  page: string
  query: QueryRecord
}

type Link = Omit<Invitation, 'words'>

function readLink(address: string): Link | null {
  const cast = readSharedCastLink(address)
  if (cast) return { name: '参演邀请', page: CAST_ACCEPT_PAGE, query: castLinkQuery(cast) }
  const premiere = readSharedInvite(address)
  return premiere && { name: '首映邀请', ...premiere }
}

/** Nothing for a message that doesn't end in the link of an invitation. */
export function readInvitation(text: string): Invitation | null {
  const [, words = '', address = ''] = /^(.*?)(\S+)$/s.exec(text.trim()) ?? []
  const link = readLink(address)
  return link && { ...link, words: words.trim() }
}

/** Which invitation a text links to. Of a text that was cut off, the end of the link may be missing. */
export function invitationNameIn(text: string): Invitation['name'] | null {
  if (text.includes(CAST_ACCEPT_PAGE)) return '参演邀请'
  return PREMIERE_INVITATION_PAGES.some((page) => text.includes(page)) ? '首映邀请' : null
}
