/*
 * Pins which addresses `isHttpUrl` lets through, with pairs just inside and just outside its
 * length limits.
 */
import { expect, it } from 'vitest'
import { isHttpUrl } from './http-url'

/**
 * 63 characters is the longest label allowed. Three of them with their dots make 192, so a last
 * label of 61 reaches the host limit of 253 and one of 62 breaks it.
 */
const label = 'a'.repeat(63)

it.each([
  'HTTPS://Media.Tavlo.test:65535/a%2Fb.jpg?x=1&y=[2]#top',
  'http://localhost?x',
  `http://${label}.${label}.${label}.${'a'.repeat(61)}`,
])('loads a picture from %s', (url) => expect(isHttpUrl(url)).toBe(true))

it.each([
  undefined,
  '',
  'ftp://a.b/x',
  '//a.b/x',
  'https:///x',
  'https://a.b:0/',
  'https://a.b:65536/',
  'https://a.b:/',
  'https://a.b:1:2/',
  'https://user@a.b/',
  'https://a..b/',
  'https://a.b./',
  'https://-a.b/',
  'https://a_b.c/',
  `https://${label}a.b/`,
  `http://${label}.${label}.${label}.${'a'.repeat(62)}`,
  'https://a.b/x y',
  'https://a.b/x\n',
  'https://a.b/\\x',
  'https://a.b/100%',
  'https://a.b/%2g',
  'https://a.b/雨.jpg',
  `https://a.b/${'x'.repeat(2037)}`,
])('loads no picture from %j', (url) => expect(isHttpUrl(url)).toBe(false))
