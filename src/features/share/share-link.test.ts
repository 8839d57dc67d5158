/*
 * Checks which addresses buildShareLink accepts and what it keeps of them. Accepted links are
 * compared by their rebuilt url and route, refused ones by null. The refusals mostly change one
 * detail of a valid address, so each row shows one rule.
 */
import { expect, it } from 'vitest'
import { buildShareLink } from './share-link'

const HOST = 'https://share.tavlo.example'
const read = (address: string) => buildShareLink(HOST + address)

it('reduces a link to its page, its id and the invitation', () => {
  // The rebuilt address puts the id before the invitation, whatever the order was, and drops the
  // sharer in "from".
  expect(read('/pages/h5/share-page?from=u1&inv=218604913&id=r1')).toEqual({
    kind: 'release',
    id: 'r1',
    url: `${HOST}/pages/h5/share-page?id=r1&inv=218604913`,
    route: '',
  })
  // On this page "from" itself is the id parameter, so it survives in the route.
  expect(read('/pages/h5/app-download?inv=218604913&from=invite')).toMatchObject({
    kind: 'download',
    id: 'invite',
    route: '/pages/h5/app-download?from=invite&inv=218604913',
  })
  // Capital letters in scheme and host are accepted, and the id is given decoded: a%2Bb becomes
  // a+b.
  expect(buildShareLink('HTTPS://SHARE.tavlo.example/pages/consume/user-profile?userId=a%2Bb')?.id).toBe('a+b')
})

it.each([
  ['a capability token', '/pages/h5/share-page?id=r1&t=abc'],
  ['a name twice', '/pages/h5/share-page?id=r1&id=r2'],
  ['an empty value', '/pages/h5/share-page?id=r1&from='],
  ['a trailing "&"', '/pages/h5/share-page?id=r1&'],
  ['a fragment', '/pages/h5/share-page?id=r1#x'],
  ['a hidden slash', '/pages/h5/share-page?id=r%2F1'],
  ['a hidden blank', '/pages/h5/share-page?id=r%201'],
  ['a value that nobody can decode', '/pages/h5/share-page?id=%E0%A4'],
  ['no id', '/pages/h5/share-page?from=u1'],
  ['an invitation that begins with zero', '/pages/h5/share-page?id=r1&inv=018604913'],
  ['a trailing slash', '/pages/h5/share-page/?id=r1'],
  ['another page', '/pages/me/settings?id=r1'],
  ['a live link that names its sharer', '/pages/h5/premiere-live-share?premiereId=p1&from=u1'],
  ['a live link with an odd id', '/pages/h5/premiere-live-share?premiereId=p.1'],
])('refuses %s', (_what, address) => expect(read(address)).toBeNull())

it('refuses other hosts and plain http', () => {
  const address = '/pages/h5/share-page?id=r1'
  // The host must match as a whole; one that merely begins with the right name is refused.
  for (const origin of ['https://share.tavlo.example.org', 'http://share.tavlo.example', 'javascript://x']) {
    expect(buildShareLink(origin + address)).toBeNull()
  }
})
