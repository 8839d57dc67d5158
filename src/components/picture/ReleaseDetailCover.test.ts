/*
 * Checks when the release cover shows its AI notice, its default picture and its retry button. One
 * test works without a shell, the other with posed file functions whose paths reveal which
 * download is on view.
 */
import { flushPromises, mount } from '@vue/test-utils'
import { afterEach, expect, it, vi } from 'vitest'
import ReleaseDetailCover from './ReleaseDetailCover.vue'
import { clearCoverCache } from '@/platform/cover-file-cache'
import type { FileModule } from '@/platform/shell'

const URL = 'https://media.example/cover.jpg'
const DEFAULT_COVER = '/static/mine-ui/default-cover.png'
const NOTICE = '本封面由AI创作生成。'

afterEach(async () => {
  // Both tests use the same address, so a cover cached by one could otherwise serve the other.
  await clearCoverCache()
  delete window.tavloShell
})

async function showCover(props: { url?: string; mediaId?: string }) {
  const cover = mount(ReleaseDetailCover, { props: { variant: 'drama', coverSource: 'ai', ...props } })
  // Lets the promises behind the cover settle before the source is read.
  await flushPromises()
  return { cover, source: () => cover.find('img').attributes('src') }
}

/** A phone that keeps each download as a file of its own. */
function poseFiles(): Pick<FileModule, 'download' | 'remove'> {
  // Gives each download its own path, 1.jpg and then 2.jpg, so a repeated download can be told
  // from a reused file.
  let count = 0
  const files = {
    download: vi.fn(async () => ({ status: 200, temporaryPath: `/kept/${++count}.jpg` })),
    keep: async (path: string) => path,
    size: async () => 20,
    remove: vi.fn(async () => undefined),
  }
  window.tavloShell = { ready: Promise.resolve(), modules: { files } }
  return files
}

it('tells that a cover is made by AI once it is seen, and never over the default cover', async () => {
  const { cover, source } = await showCover({ url: URL })
  expect(cover.text()).toBe('')
  await cover.find('img').trigger('load')
  expect(cover.text()).toBe(NOTICE)

  await cover.setProps({ url: undefined })
  await flushPromises()
  // The default cover reports a load as well, and that must not bring the notice back.
  await cover.find('img').trigger('load')
  expect([source(), cover.text()]).toEqual([DEFAULT_COVER, ''])
})

it('shows the default cover for a broken one, and loads it anew on request', async () => {
  const files = poseFiles()
  const { cover, source } = await showCover({ url: URL, mediaId: 'm1' })
  expect(source()).toBe('/kept/1.jpg')
  await cover.find('img').trigger('error')
  expect([source(), cover.text()]).toEqual([DEFAULT_COVER, '封面加载失败 · 重试'])

  await cover.find('button').trigger('click')
  await flushPromises()
  // The retry discards the broken file first; the second path below then proves a new download.
  expect(files.remove).toHaveBeenCalledWith('/kept/1.jpg')
  expect([source(), cover.find('button').exists()]).toEqual(['/kept/2.jpg', false])
  expect(cover.emitted('retry')).toHaveLength(1)
})
