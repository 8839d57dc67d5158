/*
 * Mounts the assets drawer over projects that went through the real decoder, and checks what it
 * shows and emits. The tests play the parent: they answer `viewChange` or `action` by setting new
 * props themselves. The shared `drawer` is what `button` searches and what is unmounted after a
 * test, so a test has to assign it before it looks for a button.
 */
import { mount } from '@vue/test-utils'
import { afterEach, expect, it } from 'vitest'
import { decodeCreationProject } from '../../../project/creation-project'
import CreateAssetsDrawer from './CreateAssetsDrawer.vue'

const chapters = [
  { id: 'c1', title: '红伞' },
  { id: 'c2', title: '灯笼巷' },
]
/**
 * `more` is spread last and only at the top level, so `assets` or `focus` given there replaces the
 * whole default and isn't merged with it.
 */
const projectOf = (more: object = {}) =>
  decodeCreationProject({
    storyId: 's',
    version: 1,
    assetFlow: 'five_assets',
    focus: { mode: 'creation', stage: 'outline', chapterId: 'c2' },
    assets: {
      outline: {
        status: 'draft',
        draft: { id: 'r', hash: 'h', content: { chapters } },
        chapterHashes: { c1: 'a', c2: 'b' },
        confirmedChapters: { c1: 'a' },
      },
    },
    ...more,
  })

let drawer: ReturnType<typeof open> | undefined
// Drawers are attached to the body, and one left there would still be on the page in the next
// test.
afterEach(() => drawer?.unmount())

function open(view: object, more: object = {}) {
  const off = { completedNovel: false, novelGenerating: false, busy: false, error: null, retryLabel: null }
  return mount(CreateAssetsDrawer, {
    attachTo: document.body,
    props: {
      visible: true,
      project: projectOf(),
      readinessHint: null,
      directionPreview: null,
      ...off,
      assetsView: { storyId: 's', stage: 'outline', ...view },
      ...more,
    },
  })
}

/**
 * Compares the whole trimmed label. A missing button gives undefined, and a click through `?.`
 * then does nothing, so only a later expectation shows that it was missing.
 */
const button = (text: string) => drawer?.findAll('button').find((one) => one.text() === text)

it('leads from the directory into a chapter and back, and then out', async () => {
  drawer = open({})
  const sheet = drawer.find('[role="dialog"]').element
  sheet.scrollTop = 300
  // c1 has a confirmed hash equal to its chapter hash and c2 has none, which makes 1 of 2.
  expect(drawer.text()).toContain('1/2 章已确认')
  await button('进入章节详情')?.trigger('click')
  expect(drawer.emitted('viewChange')).toEqual([['outline', 'c1']])
  await drawer.setProps({ assetsView: { storyId: 's', stage: 'outline', chapterId: 'c2' } })
  // The sheet is the same element in both views, so the 300 from the directory would stay if it
  // weren't reset.
  expect(sheet.scrollTop).toBe(0)
  // The focus of the project is already on c2.
  expect(button('当前讨论本章')?.attributes('disabled')).toBeDefined()
  const press = () => drawer?.find('[role="dialog"]').trigger('keydown', { key: 'Escape' })
  // Escape goes back one level at a time: from a chapter to the directory with a `viewChange` that
  // has no chapter id, and from the directory out with `back`.
  await press()
  expect(drawer.emitted('viewChange')?.at(-1)).toEqual(['outline'])
  await drawer.setProps({ assetsView: { storyId: 's', stage: 'outline' } })
  await press()
  expect(drawer.emitted('back')).toHaveLength(1)
})

it('confirms the whole outline with the version that was read', async () => {
  drawer = open({})
  await button('确认整本大纲')?.trigger('click')
  // `h` is the hash of the draft in `projectOf`. It goes along so that the confirmation names the
  // version on display.
  const details = { reviewedHash: 'h', confirmAllChapters: true }
  expect(drawer.emitted('action')).toEqual([['confirm_asset', 'outline', details]])
  await drawer.setProps({ busy: true })
  // Only the button that was pressed is marked busy. The click after this must add no second
  // action.
  expect(drawer.findAll('[aria-busy]').map((one) => one.text())).toEqual([expect.stringContaining('提交中…')])
  await drawer.get('[aria-busy]').trigger('click')
  expect(drawer.emitted('action')).toHaveLength(1)
})

// The chapters are chosen to fit the labels: c2 is under discussion already and c1 is confirmed
// already, so each label is tried on the other one.
it.each([
  ['讨论本章', { chapterId: 'c1' }, {}],
  ['确认本章', { chapterId: 'c2' }, {}],
  ['生成人物侧写', {}, { project: null }],
  ['继续采访', {}, { project: null }],
])('shows that it works on "%s"', async (label, view, more) => {
  drawer = open(view, more)
  await button(label)?.trigger('click')
  await drawer.setProps({ busy: true })
  expect(drawer.findAll('[aria-busy]').map((one) => one.text())).toEqual([expect.stringContaining(label)])
  expect(drawer.get('[aria-busy]').text()).toContain('提交中…')
})

it('takes no yes to a way of telling before one is chosen, and says why', async () => {
  // Without an argument the draft has an option to choose, but no choice.
  const method = (selectedOptionId?: string) => {
    const content = { options: [{ id: 'letter', title: '写一封信' }], selectedOptionId }
    return projectOf({ assets: { method: { status: 'draft', draft: { id: 'r', hash: 'h', content } } } })
  }
  drawer = open({ stage: 'method' }, { project: method() })
  expect(button('确认创作方式')?.attributes('disabled')).toBeDefined()
  expect(drawer.text()).toContain('先选定一种创作方式')
  await drawer.setProps({ project: method('letter') })
  expect(button('确认创作方式')?.attributes('disabled')).toBeUndefined()
  expect(drawer.text()).not.toContain('先选定一种创作方式')
})

it('says that a chapter has left the outline', () => {
  // No chapter has this id. The drawer has to say so and not fall back to the directory, where the
  // whole outline could be confirmed.
  drawer = open({ chapterId: 'gone' })
  expect(drawer.find('[role="alert"]').text()).toContain('这章内容已更新')
  expect(drawer.text()).not.toContain('确认整本大纲')
})

it('shows the direction where a story has no such stage, and a start where there is no story', () => {
  // The view asks for the background, which this flow doesn't have, so the direction is selected
  // in its place.
  drawer = open({ stage: 'background' }, { project: projectOf({ assetFlow: 'four' }) })
  expect(drawer.find('[aria-selected="true"]').text()).toBe('故事方向')
  drawer.unmount()
  drawer = open({}, { project: null, directionPreview: { promise: '一把伞', structure: null } })
  expect(drawer.findAll('[role="tab"]')).toHaveLength(4)
  expect(drawer.text()).toContain('一把伞')
})

it('only shows a story that the talk leads', async () => {
  // The story stays readable down to the chapter, but no button that acts on the outline may be
  // there.
  const project = projectOf({ executionPath: 'native_direction_v1', focus: { mode: 'interview', stage: 'outline' } })
  drawer = open({}, { project })
  const actions = ['返回大纲讨论', '确认整本大纲', '讨论本章', '确认本章']
  expect(drawer.text()).toContain('进入章节详情')
  await drawer.setProps({ assetsView: { storyId: 's', stage: 'outline', chapterId: 'c2' } })
  // Keeps the labels for which a button is found, so a failure names the ones that shouldn't be
  // there.
  expect(actions.filter(button)).toEqual([])
})

it('tells a failure once, and calls nothing a failure that is being made', () => {
  // Unmounts each drawer itself, since `afterEach` reaches only the last one assigned.
  const alertsOf = (status: string, error: string) => {
    drawer = open({}, { project: projectOf({ generation: { status, stage: 'outline' } }), error })
    const alerts = drawer.findAll('[role="alert"]').length
    drawer.unmount()
    return alerts
  }
  // The failed generation and `error` both tell of the same failure, and must give one alert, not
  // two.
  expect(alertsOf('failed', '生成暂时没有完成，请重试。')).toBe(1)
  expect(alertsOf('running', '正在生成，状态会自动更新。')).toBe(0)
})
