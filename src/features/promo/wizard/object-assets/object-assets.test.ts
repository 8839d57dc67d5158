import { nextTick } from 'vue'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { openAssets, urlOf } from './test-assets'

let stop = (): void => {}
beforeEach(() => void vi.useFakeTimers())
afterEach(() => {
  stop()
  vi.useRealTimers()
  vi.unstubAllGlobals()
})

async function open(...args: Parameters<typeof openAssets>) {
  const opened = await openAssets(...args)
  stop = opened.stop
  const [umbrella, lamp] = opened.requirements
  const tile = (at = 0) => {
    const found = opened.assets.tiles[at]
    if (!found) throw new Error('no such tile')
    return found
  }
  return { ...opened, umbrella, lamp, tile }
}

it('shows the tiles of the asset on the screen, and no other', async () => {
  const { assets, page, lamp, tile } = await open()
  expect(assets.tiles.map(({ key }) => key)).toEqual(['library-umbrella-a', 'library-umbrella-b'])
  void assets.open(tile())
  page.requirement = lamp ?? null
  expect([assets.preview, assets.tiles[0]?.key]).toEqual([null, 'library-lamp-a'])
})

it('lets a candidate be confirmed once it was seen, and keeps it as the choice', async () => {
  const { assets, page, tile, workbench } = await open()
  await assets.open(tile())
  expect(assets.preview).toMatchObject({ phase: 'ready', readOnly: false, definition: '一把旧伞' })
  const [image] = assets.preview?.images ?? []
  expect(assets.imageReady).toBe(false)
  assets.imageLoaded(image?.key ?? '')
  expect(assets.imageReady).toBe(true)
  await assets.confirm()
  expect(assets.preview).toBeNull()
  expect(page.stagedTile).toMatchObject({ key: 'library-umbrella-a' })
  expect(workbench.localConfirmations()).toMatchObject([{ kind: 'object', view: { view_ref: 'view-umbrella-a' } }])
  await assets.open(tile())
  expect(assets.preview).toMatchObject({ adopted: true, readOnly: true })
})
