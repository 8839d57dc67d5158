/*
 * Checks that the panel's status line and its button speak of the same next step. Each case turns
 * a loop phase into a display with loopDisplayOf, mounts the panel with it and compares both texts
 * as one pair.
 */
import { mount } from '@vue/test-utils'
import { expect, it } from 'vitest'
import { loopDisplayOf } from '../../../chat/loop/loop-display'
import type { CreationLoop } from '../../../chat/loop/creation-loop'
import CreateLoopPanel from './CreateLoopPanel.vue'

const direction = { promise: '红伞还在。', structure: null }

it.each([
  ['ready_to_confirm', { isNextOpen: true }, ['这个故事方向可以确认了。', '确认故事方向']],
  [
    'ready_to_confirm',
    { backgroundNext: true },
    ['请先确认这个故事方向。确认后，可另行生成故事背景。', '确认故事方向'],
  ],
  ['ready_to_confirm', {}, ['按这个故事方向，下一步可以生成人物侧写。点击下方按钮确认并继续。', '生成人物侧写']],
  ['confirmed', { backgroundNext: true }, ['故事方向已确认，接下来可以生成故事背景。', '生成故事背景']],
])('promises only what comes next: %s, %j', (phase, known, expected) => {
  const display = loopDisplayOf({ phase, failure: null } as CreationLoop)!
  const props = { display, direction, busy: false, backgroundNext: false }
  // The case's own props are spread last, so { backgroundNext: true } wins over the false in
  // props.
  const panel = mount(CreateLoopPanel, { props: { ...props, ...known } })
  expect([panel.get('[role=status]').text(), panel.get('button').text()]).toEqual(expected)
})
