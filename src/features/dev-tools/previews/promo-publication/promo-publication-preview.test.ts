/*
 * Walks through the edit form of the mounted preview, filling in and removing the sample cover,
 * and records after each step whether the publish button is enabled.
 */
import { mount } from '@vue/test-utils'
import { expect, it } from 'vitest'
import PromoPublicationPreview from './PromoPublicationPreview.vue'

it('lets a video be published only while it has its sample cover', async () => {
  const view = mount(PromoPublicationPreview)
  const button = (label: string) => view.findAll('button').find((one) => one.text() === label)
  const canPublish = () => button('提交审核并发布')?.attributes('disabled') === undefined
  await button('T4 编辑信息')?.trigger('click')
  // A draft is nothing to warn of.
  expect(view.find('.state-notice').exists()).toBe(false)
  // The first entry is the state before a cover is filled in.
  const seen = [canPublish()]
  for (const label of ['填入样例封面', '移除样例封面']) {
    await button(label)?.trigger('click')
    seen.push(canPublish())
  }
  expect(seen).toEqual([false, true, false])
})
