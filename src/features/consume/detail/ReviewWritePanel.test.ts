/*
 * Mounts the review panel and plays its parent: submitting and draft go in as props, submit and
 * close come out as events. openPanel() types a text and returns a publish() that submits the
 * form, and the panels are unmounted after each test.
 */
import { mount } from '@vue/test-utils'
import { afterEach, expect, it } from 'vitest'
import ReviewWritePanel from './ReviewWritePanel.vue'

const opened: { unmount(): void }[] = []
afterEach(() => opened.splice(0).forEach((panel) => panel.unmount()))

async function openPanel(text: string) {
  const panel = mount(ReviewWritePanel, { props: { visible: true, submitting: false }, attachTo: document.body })
  opened.push(panel)
  await panel.get('textarea').setValue(text)
  return { panel, publish: () => panel.get('form').trigger('submit') }
}

it('sends a review once, however fast it is tapped, and keeps its text', async () => {
  const { panel, publish } = await openPanel('  好看 ')
  await panel.get('[aria-label="4 星"]').trigger('click')
  // Both submits come before the parent has set submitting, so the panel itself has to hold back
  // the second.
  await Promise.all([publish(), publish()])
  expect(panel.emitted('submit')).toEqual([[{ rating: 4, body: '好看' }]])

  await panel.setProps({ submitting: true })
  expect(panel.findAll('button:enabled, textarea:enabled')).toEqual([])
  // A tap on the sheet must not close the panel while it publishes.
  await panel.get('.sheet').trigger('click')
  expect(panel.emitted('close')).toBeUndefined()
  await panel.setProps({ submitting: false })
  expect(panel.get('textarea').element.value).toBe('  好看 ')
})

it('shows what is being published until the panel closes, though the draft is empty as soon as it has arrived', async () => {
  const { panel, publish } = await openPanel('好看')
  await panel.get('[aria-label="4 星"]').trigger('click')
  await publish()
  await panel.setProps({ submitting: true })
  // The draft is emptied while submitting is still true; the old text and stars stay until it
  // turns false.
  await panel.setProps({ draft: { rating: null, body: '' } })
  expect([panel.get('textarea').element.value, panel.get('.review__rated').text()]).toEqual(['好看', '4 星'])
  await panel.setProps({ submitting: false })
  expect([panel.get('textarea').element.value, panel.get('.review__rated').text()]).toEqual(['', '未评分'])
})

it('sends no review without words, but one without stars', async () => {
  // Spaces and a line break alone count as no words.
  const empty = await openPanel('  \n')
  await empty.publish()
  expect(empty.panel.emitted('submit')).toBeUndefined()
  const plain = await openPanel('好')
  await plain.publish()
  expect(plain.panel.emitted('submit')).toEqual([[{ rating: null, body: '好' }]])
})
