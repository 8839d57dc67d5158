import { parseAbsoluteUrl } from '@/lib/absolute-url'
import { parseQuery } from '@/lib/query'
import { publicShareOrigin } from '@/lib/share-url'

/** What the link of an invitation says. It opens the invitation to anybody who holds it: never keep, log or show the capability. */
export interface CastLink {
  invitationId: string
  capability: string
  role: string
  isSample: boolean
}

/** Older links name some of it differently. */
export const readCastLink = (query: Readonly<Record<string, string>>): CastLink => ({
  invitationId: query.invitationId || query.inviteId || '',
  capability: query.capability || query.token || '',
  role: query.role || '',
  isSample: query.visualSeed === '1',
})

export const CAST_ACCEPT_PAGE = '/pages/cast/cast-accept'

/** The invitation that a shared link opens, or null for any other link. */
export function readSharedCastLink(address: string, origin: string = publicShareOrigin): CastLink | null {
  const url = parseAbsoluteUrl(address)
  if (!url || `${url.scheme}://${url.host}` !== origin || url.path !== CAST_ACCEPT_PAGE) return null
  const link = readCastLink({ ...parseQuery(url.query), visualSeed: '' })
  return link.invitationId && link.capability ? link : null
}

/** Opens another page of the same invitation. */
export const castLinkQuery = ({ isSample, ...link }: CastLink) => ({ ...link, visualSeed: isSample && '1' })

export interface CastStatus {
  text: string
  /** "fault": the photo or sound that was chosen can't be taken. */
  kind: 'info' | 'warning' | 'fault'
}

/** The work that an invitation belongs to, as its pages show it. */
export interface CastWork {
  title: string
  coverUrl: string | null
  referenceLabel: string | null
}

export const UNREAD_WORK: CastWork = { title: '参演作品', coverUrl: null, referenceLabel: null }

export const workOf = ({
  workTitle,
  coverUrl,
  workReferenceLabel,
}: {
  workTitle?: string
  coverUrl?: string | null
  workReferenceLabel?: string | null
}): CastWork => ({
  title: workTitle || UNREAD_WORK.title,
  coverUrl: coverUrl ?? null,
  referenceLabel: workReferenceLabel ?? null,
})
