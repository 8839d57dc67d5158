/*
 * Runs the coasting without a browser: a plain object stands in for the scroller, and queued
 * frames are played by hand.
 */
import { expect, it } from 'vitest'
import { createCoasting } from './coasting'

/**
 * The end lies at 1000 - 400 = 600.
 */
function pose(scrollTop: number) {
  const scroller = { scrollTop, scrollHeight: 1000, clientHeight: 400, isConnected: true }
  const frames: Array<(nowMs: number) => void> = []
  const coasting = createCoasting(
    scroller,
    (step) => frames.push(step),
    () => undefined,
  )
  const run = (): number => {
    let nowMs = 0
    // Frames are 16 ms apart; the limit ends the loop if a fling never stops.
    while (frames.length > 0 && nowMs < 10_000) frames.shift()?.((nowMs += 16))
    return nowMs
  }
  return { scroller, coasting, run }
}

it('does not pull a list away from its top', () => {
  const { scroller, coasting } = pose(0)
  expect(coasting.scrollBy(-50)).toBe(false)
  expect(scroller.scrollTop).toBe(0)
})

it('lets a fling run out', () => {
  const { scroller, coasting, run } = pose(100)
  coasting.start(1)
  expect(run()).toBeLessThan(1000)
  // At 1 px/ms the fling covers about 170 pixels, so it rests near 270.
  expect(scroller.scrollTop).toBeGreaterThan(200)
  expect(scroller.scrollTop).toBeLessThan(300)
})

it('stops a fling exactly at the end', () => {
  const { scroller, coasting, run } = pose(560)
  coasting.start(3)
  // The first moving frame would cover about 44 pixels, but only 40 are left; the next one moves
  // nothing and ends the fling.
  expect(run()).toBeLessThan(200)
  expect(scroller.scrollTop).toBe(600)
})
