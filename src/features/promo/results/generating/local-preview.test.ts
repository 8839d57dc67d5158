/*
 * Checks who gets an offered preview and when it is released, with releases noted by asset id in a
 * shared list.
 */
import { afterEach, expect, it } from 'vitest'
import { offerLocalPreview, onLocalPreview, takeLocalPreview } from './local-preview'

const released: string[] = []
const preview = (assetId: string) => ({ assetId, tempFilePath: '/v.mp4', release: () => void released.push(assetId) })
// The offer lives in the module and outlasts a test, so the 'v2' that the second test leaves
// behind is taken here. Otherwise the next offer would release it.
afterEach(() => {
  takeLocalPreview('v2')
  released.length = 0
})

it('goes to the page of its video alone, and once', () => {
  offerLocalPreview(preview('v1'))
  expect([takeLocalPreview('v2'), takeLocalPreview('v1')?.assetId, takeLocalPreview('v1')]).toEqual([
    undefined,
    'v1',
    undefined,
  ])
  expect(released).toEqual([])
})

it('gives up what nobody took when another one comes', () => {
  const heard: string[] = []
  const stop = onLocalPreview(({ assetId }) => heard.push(assetId))
  offerLocalPreview(preview('v1'))
  offerLocalPreview(preview('v2'))
  stop()
  // 'v2' is still on offer at this point, so only 'v1' has been released.
  expect([heard, released]).toEqual([['v1', 'v2'], ['v1']])
})
