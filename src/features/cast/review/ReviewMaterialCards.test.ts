/*
 * Mounts the material cards and changes their props in the order a second read would, to check
 * what stays on the page.
 */
import { mount } from '@vue/test-utils'
import { expect, it } from 'vitest'
import type { CastMaterialPreview } from './review-record'
import ReviewMaterialCards from './ReviewMaterialCards.vue'

const photo: CastMaterialPreview = {
  kind: 'image',
  mimeType: 'image/jpeg',
  url: 'https://media.tavlo.test/photo',
  mediaId: 'photo',
  token: 'preview-1',
  expiresAt: '2099-01-01T00:00:00Z',
  materialRevision: 1,
  reviewRevision: 1,
}

it('keeps the place of a photo while it is read again, so that nothing below it jumps', async () => {
  const view = mount(ReviewMaterialCards, { props: { preview: photo, status: 'ready', message: '', busy: false } })
  await view.setProps({ preview: null, status: 'loading', message: '正在读取素材预览…' })
  // While loading, the frame stays without its picture. Once the status is 'none', the text for a
  // missing photo has to appear.
  expect([view.find('.frame').exists(), view.find('img').exists()]).toEqual([true, false])
  await view.setProps({ status: 'none', message: '' })
  expect(view.text()).toContain('暂无可展示的照片预览')
  view.unmount()
})
