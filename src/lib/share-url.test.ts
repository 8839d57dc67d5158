/*
 * Covers the chain from a raw address to a shared link: strict parsing, the bare origin, the
 * environment that an origin belongs to, and the finished link. Refusals mostly show as null; only
 * a setting that is no bare https origin throws. The expected default origin assumes that the
 * build settings don't choose another one.
 */
import { expect, it } from 'vitest'
import { parseAbsoluteUrl } from './absolute-url'
import { environmentForOrigin, isAppPageOrigin } from './environments'
import { httpUrlOrNull } from './http-url'
import type { PublicPath } from './routes/public-pages'
import { buildPublicShareUrl, normalizePublicShareOrigin, publicShareOrigin, resolveShareOrigin } from './share-url'

it('reads an address without repairing it', () => {
  // Scheme and host come out in lower case, the path keeps its case, only the first question mark
  // parts off the query, and the fragment is dropped.
  expect(parseAbsoluteUrl('Lumo+x://Pages/Me?a=1?b#c://d')).toEqual({
    scheme: 'lumo+x',
    host: 'pages',
    path: '/Me',
    query: 'a=1?b',
  })
  expect(parseAbsoluteUrl(`https://a.b/${'x'.repeat(2036)}`)).not.toBeNull()
})

it.each([
  'https://a.b:443/',
  'https://user@a.b/',
  'https://a..b/',
  'https://.a/',
  'https://a.b./',
  'https:///x',
  '://a.b/',
  '1x://a.b/',
  'https://a.b/中',
  'https://a.b/x y',
  'https://a.b\\x',
  'https://a.b/[x]',
  'https://a.b/\n',
  `https://a.b/${'x'.repeat(2037)}`,
  undefined,
])('refuses the address %s', (text) => {
  expect(parseAbsoluteUrl(text)).toBeNull()
})

// One slash at the end and outer blanks are forgiven; a path, query, fragment, port or plain http
// isn't.
it.each([
  [' HTTPS://Share.Example/ ', 'https://share.example'],
  ['https://share.example/x', null],
  ['https://share.example?x=1', null],
  ['https://share.example#', null],
  ['https://share.example:444', null],
  ['http://share.example', null],
  ['', null],
])('as the origin of shared links "%s" counts as %s', (text, origin) => {
  expect(normalizePublicShareOrigin(text)).toBe(origin)
})

it('shares under the host of the environment that the service belongs to', () => {
  expect(publicShareOrigin).toBe('https://share.tavlo.example')
  // A known environment outranks the setting.
  expect(resolveShareOrigin('https://own.example', 'https://api.test.tavlo.example')).toBe(
    'https://m.test.tavlo.example',
  )
  expect(resolveShareOrigin('https://own.example', 'https://api.own.example')).toBe('https://own.example')
  expect(resolveShareOrigin('', 'https://api.own.example')).toBe('https://share.tavlo.example')
  // The setting is checked before the environment, so a bad one fails in any case.
  expect(() => resolveShareOrigin('http://own.example', '')).toThrow('must be a bare HTTPS origin')
})

it('builds links to plain paths only', () => {
  // The empty "t" is left out of the link.
  const link = buildPublicShareUrl('/pages/h5/share-page', { id: 'r1', t: '' })
  expect(link).toBe('https://share.tavlo.example/pages/h5/share-page?id=r1')
  // "//x" is refused although it starts with a slash, and so is a line break at the very end.
  const refused = ['pages/x', '//x', '/x?y=1', '/x#y', '/x y', '/x\n']
  expect(refused.map((path) => buildPublicShareUrl(path as PublicPath))).toEqual(refused.map(() => null))
  expect(buildPublicShareUrl('/pages/h5/share-page', {}, '')).toBeNull()
})

// Without a service address the page's own origin decides; when both are given, they have to fit
// together.
it.each([
  ['HTTPS://API.tavlo.example/', undefined, 'production'],
  ['https://m.staging.tavlo.example', undefined, 'staging'],
  ['https://other.example', undefined, null],
  ['', undefined, null],
  ['', 'https://m.test.tavlo.example', 'test'],
  ['https://api.tavlo.example', 'https://m.test.tavlo.example', null],
  ['https://api.tavlo.example', 'https://api.tavlo.example', null],
])('the service at "%s", asked by a page at %s, is the environment %s', (api, page, name) => {
  expect(environmentForOrigin(api, page)).toBe(name)
})

it('tells the app’s own pages from other sites', () => {
  const origins = ['https://M.tavlo.example/', 'https://share.tavlo.example', 'https://www.tavlo.example']
  expect(origins.map((origin) => isAppPageOrigin(origin, 'production'))).toEqual([true, true, false])
  expect(isAppPageOrigin('https://m.tavlo.example', null)).toBe(false)
})

// Blanks around it go, but the spelling stays as it was.
it.each([
  [' HTTPS://A.b/C ', 'HTTPS://A.b/C'],
  ['ftp://a.b', null],
  ['//a.b', null],
  [null, null],
])('the web address in "%s" is %s', (value, url) => {
  expect(httpUrlOrNull(value)).toBe(url)
})
