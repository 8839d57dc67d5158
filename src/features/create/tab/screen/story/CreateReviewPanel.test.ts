/*
 * Mounts the review panel with projects that have gone through decodeCreationProject, and checks
 * what a confirmation sends, which button it hangs on and what stays folded. The tests start from
 * open, which mounts the panel, unfolds it and looks up the confirm button. Later changes arrive
 * through setProps as a new project object, on the same mounted panel.
 */
import { mount } from '@vue/test-utils'
import { expect, it } from 'vitest'
import { decodeCreationProject, type CreationProject } from '../../../project/creation-project'
import CreateReviewPanel from './CreateReviewPanel.vue'

const script = { script: '一把红伞', scriptHash: 's1' }
/**
 * The revision id and hash, r1 and h1, are those of the draft in open, so the item points at the
 * draft that the project holds.
 */
const item = { id: 'i1', stage: 'direction', status: 'draft', assetRevisionId: 'r1', assetHash: 'h1', ...script }

/**
 * The fields in more replace whole top-level fields: a given reviewLedger takes the place of the
 * default one, items included.
 */
async function open(more: object = {}) {
  const project = decodeCreationProject({
    storyId: 's',
    version: 2,
    focus: { mode: 'creation', stage: 'direction' },
    reviewLedger: { items: [item] },
    assets: { direction: { status: 'draft', draft: { id: 'r1', hash: 'h1', ...script } } },
    ...more,
  })!
  const panel = mount(CreateReviewPanel, {
    props: { project, busy: false, largeAssetHint: false, error: null, retryLabel: null },
  })
  await panel.find('[aria-label="展开故事资产"]').trigger('click')
  // Stays undefined when no such button is shown, which the native_direction_v1 case expects.
  const confirm = panel.findAll('button').find((button) => button.text() === '确认这条概括')
  return { panel, confirm }
}

it('confirms the summary that was read, where a button may do that', async () => {
  const { panel, confirm } = await open()
  await confirm?.trigger('click')
  expect(panel.emitted('confirm')).toEqual([[expect.objectContaining({ itemId: 'i1', expectedVersion: 2, ...script })]])
  const led = await open({ executionPath: 'native_direction_v1' })
  expect(led.confirm).toBeUndefined()
  expect(led.panel.text()).toContain('也可以输入或说「确认这条」。')
})

it('has another button for the next summary, so that two quick taps confirm only the one that was read', async () => {
  const next = { ...item, id: 'i2' }
  const { panel, confirm } = await open({ reviewLedger: { items: [item, next] } })
  const items = [{ ...item, status: 'confirmed' }, next]
  await panel.setProps({ project: { ...panel.props('project'), reviewLedger: { items } } as CreationProject })
  const buttons = panel.findAll('button').filter((button) => button.text() === '确认这条概括')
  expect(buttons).toHaveLength(1)
  // Compared by element, not by text: if the same DOM node were reused for i2, the second of two
  // quick taps would confirm a summary nobody has read.
  expect(buttons[0]?.element).not.toBe(confirm?.element)
})

it('shows the words beside the yes to them, and folds away what is done', async () => {
  const done = { ...item, id: 'i0', stage: 'background', status: 'confirmed' }
  const { panel } = await open({ reviewLedger: { items: [done, item] } })
  const steps = () => panel.findAll('.review-panel__items button').map((step) => step.text())
  expect(panel.find('.review-panel__words').text()).toBe('一把红伞')
  // The confirmed item shrinks to one line with a count, while the open one keeps its number in
  // the whole list, 2.
  expect(steps()).toEqual(['查看已确认的已确认 1 条', '2 · 方向待确认'])
  await panel.find('.review-panel__items button').trigger('click')
  expect(steps()).toHaveLength(3)
})

it('folds up for another chat', async () => {
  const { panel } = await open()
  await panel.setProps({ project: { ...panel.props('project'), sessionId: 'another' } })
  expect(panel.find('[aria-label="展开故事资产"]').exists()).toBe(true)
})
