/*
 * Mounts the share sheet in the document and works it through its buttons, its title form and the
 * exposed handleBack. The cases share openPanel, which waits for the sheet and finds buttons by
 * their text. Panels are attached to the body, so it is emptied after each case.
 */
import { mount } from '@vue/test-utils'
import { afterEach, expect, it, vi } from 'vitest'
import { h, nextTick, type Component } from 'vue'
import SharePanel from './SharePanel.vue'

const LINK = 'https://share.tavlo.example/pages/h5/share-page?id=1'
const titleField = 'textarea[name=content]'

/** The real one stands in a page. */
const PopupHost: Component = {
  setup:
    (_props, { slots }) =>
    () =>
      h('div', slots.default?.()),
}

async function openPanel(changes: Partial<InstanceType<typeof SharePanel>['$props']> = {}) {
  const props = { visible: true, title: '《雨夜》', shareUrl: LINK, systemShareAllowed: true, friendsReady: true }
  const panel = mount(SharePanel, {
    props: { ...props, ...changes },
    attachTo: document.body,
    global: { stubs: { transition: false, KeyboardPopupHost: PopupHost } },
  })
  // get throws while the sheet is missing, and waitFor tries again until it is there.
  await vi.waitFor(() => panel.get('.sheet__panel'))
  // The text must match exactly. A missing button gives undefined, so a click through "?." does
  // nothing and the next expectation has to notice.
  const button = (name: string) => panel.findAll('button').find((one) => one.text() === name)
  return { panel, button }
}

afterEach(() => void document.body.replaceChildren())

it('names what is shared, and offers no WeChat where there is none', async () => {
  const { panel, button } = await openPanel({ kindLabel: '故事' })
  expect(panel.text()).toContain('分享故事《雨夜》')
  expect(button('微信好友')).toBeUndefined()
  await button('复制链接')?.trigger('click')
  expect(panel.emitted('copyLink')).toHaveLength(1)
  await panel.setProps({ kindLabel: '名片', title: '林晚的主页' })
  expect(panel.text()).toContain('分享 林晚 的名片')
})

it('without a link offers only what needs none', async () => {
  const { panel, button } = await openPanel({ shareUrl: '', originalImage: true })
  expect(panel.text()).toContain('当前内容暂时没有可用的分享链接')
  expect(button('复制链接')?.attributes('disabled')).toBeDefined()
  expect(button('分享原图')?.attributes('disabled')).toBeUndefined()
})

it('lets the title be edited, and goes back from the editor first', async () => {
  // Each of these characters takes more than one UTF-16 unit, so 30 whole ones left of 40 show
  // that the limit doesn't cut by string length.
  const { panel, button } = await openPanel({ title: '🌧'.repeat(40) })
  const goBack = () => (panel.vm as unknown as { handleBack(): boolean }).handleBack()
  await button('编辑标题')?.trigger('click')
  expect(panel.get<HTMLTextAreaElement>(titleField).element.value).toBe('🌧'.repeat(30))
  // A blank title isn't accepted: submitting it emits the shortened title instead.
  await panel.get(titleField).setValue('   ')
  await panel.get('form').trigger('submit')
  expect(panel.emitted('update:caption')).toEqual([['🌧'.repeat(30)]])
  // Submitting has closed the editor, so there is nothing to go back from. Below it is open, and
  // going back closes it and gives true.
  expect(goBack()).toBe(false)

  await button('编辑标题')?.trigger('click')
  await panel.get(titleField).setValue('一起看')
  expect(goBack()).toBe(true)
  await nextTick()
  expect(panel.find(titleField).exists()).toBe(false)
  // Another link begins with a new draft.
  await panel.setProps({ shareUrl: `${LINK}2`, caption: '我的标题' })
  await button('编辑标题')?.trigger('click')
  expect(panel.get<HTMLTextAreaElement>(titleField).element.value).toBe('我的标题')
})
