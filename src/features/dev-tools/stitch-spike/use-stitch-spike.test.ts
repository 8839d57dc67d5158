/*
 * Exercises the stitch spike without a page: handlers are called by hand in place of a player, and
 * the resulting commands, log lines and failure code are compared.
 */
import { effectScope } from 'vue'
import { afterEach, expect, it } from 'vitest'
import { protocolLabelOf, useStitchSpike } from './use-stitch-spike'

/**
 * The composable runs in an effect scope since no component owns it; `splice(0)` empties the list
 * while handing over the scopes to stop.
 */
const scopes: ReturnType<typeof effectScope>[] = []
afterEach(() => scopes.splice(0).forEach((scope) => scope.stop()))

function openSpike() {
  const scope = effectScope()
  scopes.push(scope)
  const spike = scope.run(useStitchSpike)
  if (!spike) throw new Error('the spike was not set up')
  // Cuts the leading clock time off each line, so the expectations do not depend on when the test
  // runs.
  return { ...spike, texts: () => spike.lines.value.map((line) => line.replace(/^\d\d:\d\d:\d\d /, '')) }
}

it.each([
  ['http://a.test/list.M3U8?token=1', 'HLS (m3u8)'],
  [' http://a.test/list.m3u8 ', 'HLS (m3u8)'],
  ['http://a.test/list.m3u8x', 'MP4/其他'],
  ['http://a.test/film.mp4', 'MP4/其他'],
])('knows what %s is', (address, label) => expect(protocolLabelOf(address)).toBe(label))

// A jump before `play` is logged but issues no command. After a time update to 12.4 the 30 second
// jump aims at 42.4. Sixty pauses then push out every earlier line.
it('jumps from where the video is, and keeps the last 60 lines', () => {
  const { play, jump, surface, command, texts } = openSpike()
  jump()
  expect([texts(), command.value]).toEqual([['seek -> 30s'], null])
  play()
  expect(command.value).toMatchObject({ surfaceId: 'stitch-spike-1', type: 'play', sequence: 1 })
  surface.value?.handlers.timeUpdate({ detail: { currentTime: 12.4 } })
  jump()
  expect(command.value).toMatchObject({ type: 'seek', positionSeconds: 42.4 })
  for (let count = 0; count < 60; count += 1) surface.value?.handlers.pause()
  expect(new Set(texts())).toEqual(new Set(['paused']))
  expect(texts()).toHaveLength(60)
})

it('shows why a video failed until the next one, and nothing of the one before', () => {
  const { play, surface, failureCode, texts } = openSpike()
  play()
  // Kept from the first video, so that its late error can be raised after the second `play` and
  // must be ignored.
  const first = surface.value
  first?.handlers.error({})
  expect(failureCode.value).not.toBe('')
  expect(texts().at(-1)).toBe(`failed code=${failureCode.value}`)
  play()
  first?.handlers.error({})
  expect(failureCode.value).toBe('')
})

it('keeps what it shows when there is no address to play, and empties the stage when it enters again', () => {
  const { address, play, enterAgain, surface, texts } = openSpike()
  play()
  // Spaces alone count as no address.
  address.value = '  '
  play()
  expect(surface.value).not.toBeNull()
  enterAgain()
  expect(surface.value).toBeNull()
  expect(texts().slice(-2)).toEqual(['url 为空，未绑定', 'url 为空，未绑定'])
})
