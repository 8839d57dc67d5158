/*
 * Mounts the editor screen with sample props, taps one button, turns `busy` on, and expects that
 * button alone to be marked busy, showing its name and its waiting text.
 */
import { mount } from '@vue/test-utils'
import { expect, it } from 'vitest'
import samples from '../../../../../../dev/screens/samples/publishing'
import DramaPublishEditorScreen from './DramaPublishEditorScreen.vue'

const { audience } = samples.DramaPublishEditorScreen.states
const props = { ...audience, resultUnconfirmed: false } as unknown as InstanceType<
  typeof DramaPublishEditorScreen
>['$props']

it.each([
  ['保存', '保存保存中…'],
  ['保存并提交', '保存并提交提交中…'],
])('says what "%s" does, and nothing else', async (name, waiting) => {
  const screen = mount(DramaPublishEditorScreen, { props })
  await screen
    .findAll('button')
    .find((button) => button.text() === name)
    ?.trigger('click')
  await screen.setProps({ busy: true })
  // Comparing the whole list catches a second marked button too.
  expect(screen.findAll('button[aria-busy]').map((button) => button.text())).toEqual([waiting])
})
