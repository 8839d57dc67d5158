/*
 * Checks that `parseHttpsOrigin` lowercases the host, drops port 443, keeps any other port and
 * returns the path as written, and that it gives null where it would have to repair something.
 */
import { expect, it } from 'vitest'
import { parseHttpsOrigin } from './https-origin'

it.each([
  ['https://API.Tavlo.example/base', 'https://api.tavlo.example', '/base'],
  ['HTTPS://api.tavlo.example:443', 'https://api.tavlo.example', ''],
  ['https://api.tavlo.example:8443/', 'https://api.tavlo.example:8443', '/'],
  ['https://[2001:DB8::1]:65535/a', 'https://[2001:db8::1]:65535', '/a'],
])('reads %s', (text, origin, path) => {
  expect(parseHttpsOrigin(text)).toEqual({ origin, path })
})

// The last address has valid labels of one character each; its 255 characters alone break the host
// limit of 253.
it.each([
  'http://a.example',
  'https://a.example?x=1',
  'https://a.example#x',
  'https://a.example/ b',
  'https://a.example\\b',
  'https://a.example:0',
  'https://a.example:65536',
  'https://a.example:123456',
  'https://a..example',
  'https://a.example.',
  'https://-a.example',
  'https://a-.example',
  `https://${'a'.repeat(64)}.example`,
  'https://you@a.example',
  'https://',
  '',
  'https://a.example\u0085',
  `https://${'a.'.repeat(127)}a`,
])('refuses "%s"', (text) => {
  expect(parseHttpsOrigin(text)).toBeNull()
})
