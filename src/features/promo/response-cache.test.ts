/*
 * Checks how long the cache trusts an answer, what makes it forget, and what it gives up when
 * full. Fake timers move its clock, so ages can be tested to the millisecond, and advancing by 0
 * lets waiting promises finish.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { createPromoResponseCache } from './response-cache'

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

const picture = (name: string) => ({ url: `data:image/webp;base64,${name}` })
const refusal = Object.assign(new Error('Forbidden'), { status: 403 })
/**
 * Gives the values in turn, one for each call, so the value received shows how often the source
 * was asked.
 */
const answering = (...values: unknown[]) => vi.fn(() => Promise.resolve(values.shift()))

it('answers at once, refreshes what is old behind that, and waits for what is too old', async () => {
  const cache = createPromoResponseCache(() => true)
  const ask = answering('first', 'second', 'third')
  const heard = vi.fn()
  cache.subscribe('key', heard)
  // Two reads at the same time share one question: otherwise the second would get 'second'.
  expect(await Promise.all([cache.read('key', ask), cache.read('key', ask)])).toEqual(['first', 'first'])
  vi.advanceTimersByTime(29_999)
  expect(await cache.read('key', ask)).toBe('first')
  expect(ask).toHaveBeenCalledTimes(1)
  // At 30,000 ms the answer is old: it is still given, while 'second' is fetched behind it.
  vi.advanceTimersByTime(1)
  expect(await cache.read('key', ask)).toBe('first')
  await vi.advanceTimersByTimeAsync(0)
  expect(cache.peek('key')).toBe('second')
  // Now the answer is too old to give, so the read waits for 'third'.
  vi.advanceTimersByTime(300_000)
  expect(await cache.read('key', ask)).toBe('third')
  expect(heard.mock.calls).toEqual([['first'], ['second'], ['third']])
})

it('keeps nothing that was asked for before it was emptied', async () => {
  const cache = createPromoResponseCache(() => true)
  let answer = (_value: string): void => undefined
  const reading = cache.read('key', () => new Promise<string>((resolve) => (answer = resolve)))
  // The question is not put at once. Without this wait, answer would still be the empty function
  // and the reading would never end.
  await vi.advanceTimersByTimeAsync(0)
  cache.clear()
  answer('late')
  // Whoever asked still gets the late answer, but it is not kept.
  expect(await reading).toBe('late')
  expect(cache.peek('key')).toBeNull()
})

it('forgets everything once an answer was refused, and tells those who have an old one', async () => {
  const cache = createPromoResponseCache(() => true)
  const denied = vi.fn()
  cache.subscribeDenied(denied)
  // The same listener is added twice and yet hears once.
  cache.subscribeDenied(denied)
  cache.put('key', 'old')
  cache.put('other', picture('face'))
  vi.advanceTimersByTime(30_000)
  // The old answer comes first; the refusal arrives behind it and empties the other key as well.
  expect(await cache.read('key', () => Promise.reject(refusal))).toBe('old')
  await vi.advanceTimersByTimeAsync(0)
  expect(denied.mock.calls).toEqual([[refusal]])
  expect([cache.peek('key'), cache.peek('other')]).toEqual([null, null])
})

it('gives up pictures first when there is no room, and never lets them age', () => {
  const cache = createPromoResponseCache(() => true)
  cache.put('plain', 1)
  cache.put('picture', { data: picture('face') })
  vi.advanceTimersByTime(299_999)
  // 2 and 62 make 64 entries, which fit. The next one pushes out the picture, although 'plain' was
  // put in earlier.
  for (let index = 0; index < 62; index += 1) cache.put(`more-${index}`, index)
  expect(cache.peek('picture')).not.toBeNull()
  cache.put('one too many', 1)
  expect([cache.peek('picture'), cache.peek('plain')]).toEqual([null, 1])
})

it('is of no use to anybody once its owner has gone', async () => {
  let isLive = true
  const cache = createPromoResponseCache(() => isLive)
  const ask = answering('secret')
  const reading = cache.read('key', ask)
  // The owner goes after the read has begun but before the question is put, so it is never asked.
  isLive = false
  await expect(reading).rejects.toMatchObject({ message: 'inactive promo cache', status: 401 })
  expect(ask).not.toHaveBeenCalled()
  expect(() => cache.peek('key')).toThrow('inactive promo cache')
})
