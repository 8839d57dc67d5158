/*
 * Submits the creator's form and reads the last emitted text. It covers prepared words, own words
 * with their limits, and a message that is still pending.
 */
import { mount } from '@vue/test-utils'
import { expect, it } from 'vitest'
import PremiereCreatorPanel from './PremiereCreatorPanel.vue'

it('sends words to the whole house: prepared ones, or some that are long enough and not too long', async () => {
  const panel = mount(PremiereCreatorPanel, { props: { mode: 'dominate' }, attachTo: document.body })
  const send = (): Promise<void> => panel.get('form').trigger('submit')
  const sent = (): unknown => panel.emitted('submit')?.at(-1)
  await send()
  expect(sent()).toEqual(['感谢今晚每一位愿意停下来听完这个故事的人'])
  await panel.findAll('[aria-label=霸屏方式] button').at(1)?.trigger('click')
  const field = panel.get<HTMLTextAreaElement>('textarea')
  // None of these is long enough. The flower is one character but two UTF-16 units, so a plain
  // length would count it double.
  for (const text of ['', ' 好 ', '🌸']) {
    await field.setValue(text)
    await send()
    expect(panel.emitted('submit')).toHaveLength(1)
  }
  // Outer blanks go, and the line breaks with the blank after them become one space.
  await field.setValue(' 谢谢\n\n 大家 ')
  await send()
  expect(sent()).toEqual(['谢谢 大家'])
  await field.setValue('🌸'.repeat(60))
  // The 61st flower is refused and the field keeps the 60 it had.
  await field.setValue('🌸'.repeat(61))
  expect(field.element.value).toBe('🌸'.repeat(60))
  panel.unmount()
})

it('repeats a message whose outcome nobody knows, and no other', async () => {
  const panel = mount(PremiereCreatorPanel, {
    props: { mode: 'dominate', draft: '另一句话', pendingContent: '谢谢大家' },
  })
  // While an outcome is open nothing can be chosen or written, and the other draft is passed over.
  expect(panel.find('textarea, [aria-label=霸屏方式]').exists()).toBe(false)
  await panel.get('form').trigger('submit')
  expect(panel.emitted('submit')).toEqual([['谢谢大家']])
  panel.unmount()
})
