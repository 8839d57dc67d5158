/*
 * Runs links, routes and browser addresses through deep-link.ts with the real contract, so a
 * change to the contract's screens, hosts or parameters can fail here too. The tables check what
 * is accepted, and for refusals also which rule speaks first, as the exact message shows. The
 * later tests turn to routes within the app: reading them as links, writing links to the create
 * tab, and finding the page in a browser's address. The counter behind the intent ids lives in the
 * module and runs on from test to test.
 */
import { expect, it } from 'vitest'
import { DEEP_LINK_CONTRACT } from './deep-link-contract'
import { parseDeepLink, parseRouteAsLink, routeFromLocation, sanitizeCreateEntryLink } from './deep-link'
import { isPageRoute } from './page-routes'

/**
 * A fixed time makes `expiresAt` and the middle part of the intent id predictable.
 */
const NOW = 1_700_000_000_000
const open = (link: unknown) =>
  parseDeepLink(link, { source: String(link).startsWith('https') ? 'https-link' : 'scheme', now: NOW })

it('turns a link of the app’s own scheme into an intent that lasts 15 minutes', () => {
  // The id ends in a running number that depends on how many links were accepted before, hence a
  // pattern. 900_000 ms are 15 × 60 × 1000.
  expect(open('lumo://pages/consume/drama-detail?id=9')).toEqual({
    ok: true,
    intent: {
      intentId: expect.stringMatching(`^mli-${NOW}-\\d+$`),
      screenId: 'drama-detail',
      routePath: 'pages/consume/drama-detail',
      params: { id: '9' },
      requiresAuth: false,
      expiresAt: NOW + 900_000,
      source: 'scheme',
      linkPolicy: 'internal',
    },
  })
})

it('gives every accepted link an id of its own', () => {
  // Both links carry the same `now`, so only the counter can tell them apart. Two refusals would
  // give false twice, a set of size 1, and fail as well.
  const ids = [open('lumo://pages/consume/home'), open('lumo://pages/consume/home')].map(
    (result) => result.ok && result.intent.intentId,
  )
  expect(new Set(ids).size).toBe(2)
})

const SHARE = 'https://share.tavlo.example/pages'
/** By a chat. */
const ADDED = 'from=singlemessage&isappinstalled=0'

it.each([
  [`${SHARE}/h5/share-landing?id=1&inv=123456789`, 'share-page', false],
  [`${SHARE}/h5/app-download?from=x&isappinstalled=0`, 'app-download', false],
  [`${SHARE}/h5/app-download?%69sappinstalled=%30`, 'app-download', false],
  [`${SHARE}/h5/share-page?id=1&utm_campaign=春节#评论`, 'share-page', false],
  [`${SHARE}/h5/share-page?utm_source=a|b&id=1&${ADDED}&fbclid=x#wechat_redirect`, 'share-page', false],
  ['HTTPS://M.Tavlo.Example/pages/me/mine-home/?nsukey=x%2B', 'mine-home', true],
  ['lumo://Pages/consume/home', 'home', false],
  [`${SHARE}/launch/conference-room?premiereId=p`, 'conference-room', false],
  [`${SHARE}/consume/novel-read-content?releaseId=r&id=r&shared=1&t=k`, 'novel-read-content', false],
  [`${SHARE}/consume/novel-read-content?novelId=n`, 'novel-read-content', true],
  [
    `${SHARE}/consume/novel-read-content?novelId=n&storyPreview=1&storyId=s&draftSequence=0`,
    'novel-read-content',
    true,
  ],
  [`${SHARE}/create/create-entry?chatOperation=new&conversationId=c1`, 'create-entry', true],
])('%s opens %s (sign-in: %s)', (link, screenId, requiresAuth) => {
  expect(open(link)).toMatchObject({ ok: true, intent: { screenId, requiresAuth } })
})

// Similar rows differ in the check that stops them. A bare domain fails on the path prefixes
// ("path /"), while /l/abc passes those and then matches no screen ("unknown path").
// "isappinstalled=2" and `gclid` are not among the additions that get removed, and `utm_id` stays
// in a lumo link because only https links are stripped. The doubled `inv` is found although one is
// escaped, and a code needs nine digits without a leading zero.
it.each([
  [undefined, 'malformed', 'empty link'],
  ['', 'malformed', 'empty link'],
  ['//share.tavlo.example/pages/consume/home', 'open_redirect', 'unsafe URL'],
  [' JavaScript:alert(1)', 'open_redirect', 'unsafe URL'],
  ['https://share.tavlo.example:8443/pages/consume/home', 'malformed', 'invalid URL'],
  ['https://me@share.tavlo.example/pages/consume/home', 'malformed', 'invalid URL'],
  ['https://tavlo.example.evil.test/pages/consume/home', 'open_redirect', 'untrusted host tavlo.example.evil.test'],
  ['https://evil.test/pages/consume/home', 'unknown_host', 'host evil.test'],
  ['https://tavlo.example', 'unknown_path', 'path /'],
  ['https://tavlo.example/l/abc', 'unknown_path', 'unknown path /l/abc'],
  ['ftp://pages/consume/home', 'unsupported_scheme', 'ftp'],
  ['lumo://pages/Consume/home', 'unknown_path', 'unknown path /pages/Consume/home'],
  ['lumo://pages/me/settings', 'unknown_path', 'unknown path /pages/me/settings'],
  ['lumo://pages/consume/drama-detail?ID=9', 'unknown_param', 'param ID is not allowlisted'],
  ['lumo://pages/consume/drama-detail?Token=9', 'sensitive_param', 'param Token is forbidden'],
  ['lumo://pages/consume/home?__proto__=1', 'unknown_param', 'param __proto__ is not allowlisted'],
  [`${SHARE}/h5/app-download?isappinstalled=2`, 'unknown_param', 'param isappinstalled is not allowlisted'],
  [`${SHARE}/h5/share-page?id=1&gclid=2`, 'unknown_param', 'param gclid is not allowlisted'],
  ['lumo://pages/h5/share-page?id=1&utm_id=2', 'unknown_param', 'param utm_id is not allowlisted'],
  [`${SHARE}/h5/share-page?inv=123456789&%69nv=123456789`, 'malformed', 'invalid referral code'],
  [`${SHARE}/h5/share-page?inv=023456789`, 'malformed', 'invalid referral code'],
  [`${SHARE}/h5/share-page?inv=12345678`, 'malformed', 'invalid referral code'],
  [`${SHARE}/consume/user-profile?userId=+`, 'malformed', 'profile userId must be nonempty'],
  [`${SHARE}/launch/conference-room?role=host`, 'malformed', 'premiere share role must be viewer'],
])('%s is refused as %s: %s', (link, reasonCode, message) => {
  expect(open(link)).toEqual({ ok: false, reasonCode, message })
})

// The second row breaks two rules, a conflict of ids and a wrong `shared`, and so fixes their
// order. "chapter=2" passes the check of names and fails only for want of a source.
it.each([
  ['novelId=+&releaseId=r', 'reader source id must be nonempty'],
  ['releaseId=r&id=other&shared=2', 'reader release sources conflict'],
  ['novelId=n&shared=1', 'shared reader requires a release and shared=1'],
  ['novelId=n&releaseId=r', 'reader requires exactly one manuscript or release source'],
  ['chapter=2', 'reader requires exactly one manuscript or release source'],
  ['novelId=n&t=k', 'release capability is not a manuscript source'],
  ['releaseId=r&storyId=s', 'reader preview requires a manuscript, storyId and nonnegative safe draftSequence'],
  [
    'novelId=n&storyPreview=1&storyId=s&draftSequence=-1',
    'reader preview requires a manuscript, storyId and nonnegative safe draftSequence',
  ],
])('a reader link with %s is refused: %s', (query, message) => {
  expect(open(`lumo://pages/consume/novel-read-content?${query}`)).toMatchObject({ reasonCode: 'malformed', message })
})

it('reads a route of the app as a link to it', () => {
  expect(parseRouteAsLink('/pages/h5/share-page?id=1', NOW)).toMatchObject({
    ok: true,
    intent: { params: { id: '1' } },
  })
  // The settings are a page of the app but no screen of the contract, so the route is refused like
  // a link from outside.
  expect(parseRouteAsLink('/pages/me/settings', NOW)).toMatchObject({ ok: false })
})

it('lists 42 screens, each a page of the app', () => {
  // A new screen in the contract means a new number here. The second check compares with an empty
  // list so that a failure shows the screens without a page.
  const screens = Object.values(DEEP_LINK_CONTRACT.screens)
  expect(screens).toHaveLength(42)
  expect(screens.filter(({ routePath }) => !isPageRoute(routePath))).toEqual([])
})

// An id is decoded for the check and encoded again for the result, so "a%2Bb" comes back the same
// while "a%20b" fails on its space. "?" gives null although `checkCreateEntryParams` accepts a
// link without parameters: the sanitizer wants at least one.
it.each([
  ['?chatOperation=new&conversationId=c1', '?chatOperation=new&conversationId=c1'],
  ['?chatId=a%2Bb', '?chatId=a%2Bb'],
  ['?chatId=a%20b', null],
  ['?chatId=c1&conversationId=c2', null],
  ['?chatId=c1&Token=x', null],
  ['?chatOperation=old&conversationId=c1', null],
  ['?chatId=c1#x', null],
  ['?', null],
  ['', null],
])('a link to the create tab with "%s" is written as %s', (query, expected) => {
  const route = '/pages/create/create-entry'
  expect(sanitizeCreateEntryLink(route + query)).toBe(expected && route + expected)
})

const LOBBY = '/pages/launch/conference-lobby?premiereId=p&ticketId=t'

// The columns are path, query, hash and the expected route. A path other than "/" wins over the
// hash. The settings keep "a=1" because a page outside the contract has no list to filter by. Old
// names are replaced only where the page lacks them: cast-accept turns `inviteId` into
// `invitationId`, h5-accept knows `inviteId` and keeps it. A given `capability` beats `token`, and
// both `inv` survive so that the doubling can still be noticed later.
it.each([
  ['/', '', '#/pages/consume/home?x=1', '/pages/consume/home?x=1'],
  ['', '?from=ad', '#/', null],
  ['/', '', '#top', null],
  ['/pages/me/settings', 'a=1', '', '/pages/me/settings?a=1'],
  ['/pages/me/settings', '?', '#/pages/consume/home', '/pages/me/settings'],
  ['/pages/h5/app-download', `?from=tasks&${ADDED}&utm_id=1`, '', '/pages/h5/app-download?from=tasks'],
  ['/pages/h5/share-page', `?releaseId=r1&${ADDED}`, '', '/pages/h5/share-page?id=r1'],
  ['/pages/cast/cast-accept', '?inviteId=i&token=a%2Bb', '', '/pages/cast/cast-accept?invitationId=i&capability=a%2Bb'],
  [
    '/pages/cast/cast-accept',
    '?invitationId=i&capability=c&token=t',
    '',
    '/pages/cast/cast-accept?invitationId=i&capability=c',
  ],
  ['/pages/h5/h5-accept', '?inviteId=i&token=t&inv=1&inv=2', '', '/pages/h5/h5-accept?inviteId=i&inv=1&inv=2'],
  [
    '/pages/launch/support-h5',
    `?premiereId=p&sig=a%2Bb&${ADDED}`,
    '',
    '/pages/launch/support-h5?premiereId=p&sig=a%2Bb',
  ],
  ['/', `?${ADDED}`, `#${LOBBY}&${ADDED}&utm_id=1`, LOBBY],
])('the address %s%s%s names %s', (pathname, search, hash, route) => {
  expect(routeFromLocation({ pathname, search, hash })).toBe(route)
})
