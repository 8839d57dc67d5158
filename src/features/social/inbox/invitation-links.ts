import { CAST_ACCEPT_PAGE, castLinkQuery, readSharedCastLink } from '@/features/cast/cast-link'
import { PREMIERE_INVITATION_PAGES, readSharedInvite } from '@/features/launch/tickets/signed-invite'
import type { QueryRecord } from '@/lib/query'
import { withoutAdditions } from '@/lib/routes/deep-link'

/** A message with a link which opens an invitation to anybody who holds it: never show, keep or log the link. */
export interface Invitation {
  name: '参演邀请' | '首映邀请'
  /** What is said beside the link. */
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

/** Chinese words may follow an address without a blank. */
export const ADDRESSES = /https?:\/\/[!-~]+/g

/** Nothing for a message with another link, or with several. */
export function readInvitation(text: string): Invitation | null {
  const [address = '', another] = text.match(ADDRESSES) ?? []
  const link = another ? null : readLink(withoutAdditions(address))
  return link && { ...link, words: text.replace(address, ' ').trim() }
}

/** Which invitation a text links to. Of a text that was cut off, the end of the link may be missing. */
export function invitationNameIn(text: string): Invitation['name'] | null {
  if (text.includes(CAST_ACCEPT_PAGE)) return '参演邀请'
  return PREMIERE_INVITATION_PAGES.some((page) => text.includes(page)) ? '首映邀请' : null
}
