/*
 * Checks that a link opens once and in time, and that only the latest one waits for a sign-in.
 */
import { expect, it } from 'vitest'
import { parseDeepLink, type DeepLinkIntent } from '@/lib/routes/deep-link'
import { createLinkIntents } from './pending-deep-link'

/**
 * Time starts at 0, so the times passed to `consume` don't depend on the real clock.
 */
function linkTo(path: string, now = 0): DeepLinkIntent {
  const parsed = parseDeepLink(`lumo://${path}`, { source: 'scheme', now })
  if (!parsed.ok) throw new Error(parsed.message)
  return parsed.intent
}

it('opens a link once, and only while it is fresh', () => {
  const links = createLinkIntents()
  const link = linkTo('pages/consume/drama-detail?id=9')
  expect(links.consume(link, 1)).toBe(link)
  expect(links.consume(link, 1)).toBeNull()
  // Read anew at 0 and opened fifteen minutes later, when it has expired.
  expect(links.consume(linkTo('pages/consume/drama-detail?id=9'), 900_000)).toBeNull()
})

it('keeps the latest link for after the sign-in', () => {
  const links = createLinkIntents()
  links.store(linkTo('pages/me/points-tasks'))
  links.store(linkTo('pages/social/add-friend'))
  expect(links.take()?.routePath).toBe('pages/social/add-friend')
  expect(links.take()).toBeNull()
})
