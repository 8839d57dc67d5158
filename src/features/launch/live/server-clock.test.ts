/*
 * Drives the server clock with a monotonic clock that the tests move by hand, and reads the result
 * as seconds since `START_MS`. The server's answers are given as text made by `at`, with the
 * moment their read was sent where a delay matters.
 */
import { expect, it } from 'vitest'
import { at, START_MS } from '../../../../tests/support/sample-evening'
import { createPremiereServerClock } from './server-clock'

function startClock() {
  let nowMs = 5000
  const clock = createPremiereServerClock(() => nowMs)
  const second = () => (clock.read() - START_MS) / 1000
  return {
    clock,
    second,
    pass: (seconds: number) => (nowMs += seconds * 1000),
    sent: (ago: number) => nowMs - ago * 1000,
  }
}

it('goes on by itself between two answers', () => {
  const { clock, second, pass } = startClock()
  expect(clock.read()).toBeNaN()
  clock.observe('p1:1', at(0))
  pass(1.5)
  expect(second()).toBe(1.5)
  clock.observe('p1:1', 'noon')
  expect(second()).toBe(1.5)
  clock.reset()
  expect(clock.read()).toBeNaN()
})

it('takes back what a slow first answer put it ahead, without running back', () => {
  const { clock, second, pass, sent } = startClock()
  clock.observe('p1:1', at(0), sent(8))
  expect(second()).toBe(8)
  pass(1)
  // This answer took 0.2 seconds at most, so the true time is 1.2 at the latest. The clock has
  // already told 8 and stands there: 7.2 after six more seconds, then 9.2 after two more.
  clock.observe('p1:1', at(1), sent(0.2))
  expect(second()).toBe(8)
  pass(6)
  expect(second()).toBe(8)
  pass(2)
  expect(second()).toBeCloseTo(9.2)
})

it('catches up after the phone has slept', () => {
  const { clock, second } = startClock()
  clock.observe('p1:1', at(0))
  clock.observe('p1:1', at(600))
  expect(second()).toBe(600)
})

it('may begin anew with another program, as a server does that was set back', () => {
  const { clock, second } = startClock()
  clock.observe('p1:1', at(600))
  expect(second()).toBe(600)
  clock.observe('p1:2', at(0))
  expect(second()).toBe(0)
})
