import { parseDeepLink, withoutAdditions } from '@/lib/routes/deep-link'
import { neighbours } from '../neighbours'

const MAX_LENGTH = 4096

/** Turns what the phone hands over into a link that the app may open, or nothing. */
export function normalizeLaunchLink(raw: unknown, now = Date.now()): string | null {
  if (typeof raw !== 'string' || raw.length > MAX_LENGTH) return null
  const text = raw.trim()
  const isHttps = /^https:\/\//i.test(text)
  const link = isHttps ? withoutAdditions(text) : toSchemeLink(text)
  // An https link has lost its additions by now, a scheme link keeps its fragment and is refused
  // for it.
  if (!link || link.includes('#')) return null
  if (isHttps) return parseDeepLink(link, { source: 'https-link', now }).ok ? link : null
  const isAccepted = neighbours.referrals?.parseInviteReceipt(link) || parseDeepLink(link, { source: 'scheme', now }).ok
  return isAccepted ? link : null
}

function toSchemeLink(text: string): string | null {
  if (text.startsWith('lumo://')) return text
  const path = text.startsWith('//pages/') ? text.slice(2) : text
  return path.startsWith('pages/') ? `lumo://${path}` : null
}
