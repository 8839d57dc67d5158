/*
 * Checks the sheet in which the viewer picks an episode: the range it opens on, its synopsis tab,
 * the way to the drama, and its form beside a landscape video. Each test mounts it through one
 * helper that lays its own props over a common set and returns finders for what is on screen.
 */
import { mount } from '@vue/test-utils'
import { expect, it } from 'vitest'
import EpisodeSelectorSheet from './EpisodeSelectorSheet.vue'

/**
 * 45 episodes make two ranges, 1–30 and 31–45. The default current episode, number 31, is the
 * first of the second range.
 */
const EPISODES = Array.from({ length: 45 }, (_, index) => `episode-${index + 1}`)

function show(props: Record<string, unknown> = {}) {
  const sheet = mount(EpisodeSelectorSheet, {
    props: { visible: true, episodeIds: EPISODES, currentEpisodeId: 'episode-31', title: '雨停之前别回头', ...props },
    global: { stubs: { ReleaseDetailCover: true } },
  })
  // Matches the label or the visible text exactly. It gives undefined when there is no such
  // button, so a click through ?. then does nothing and the expectation after it has to notice.
  const button = (name: string) =>
    sheet.findAll('button').find((one) => [one.attributes('aria-label'), one.text()].includes(name))
  const chosenRange = () => sheet.find('[aria-pressed=true]').text()
  const numbers = () => sheet.findAll('.episodes__one').map((one) => one.text())
  return { sheet, button, chosenRange, numbers }
}

it('opens on the thirty episodes around the current one', async () => {
  const { sheet, button, chosenRange, numbers } = show({ playing: true })
  expect([chosenRange(), numbers().length, numbers()[0]]).toEqual(['31–45', 15, '31'])
  expect(sheet.find('[aria-current]').attributes('aria-label')).toBe('正在播放第 31 集')
  await button('1–30')?.trigger('click')
  await button('播放第 7 集')?.trigger('click')
  expect(sheet.emitted('select')).toEqual([['episode-7']])
})

it('comes back to the current episode, wherever the viewer had looked', async () => {
  const { sheet, button, chosenRange } = show()
  await button('1–30')?.trigger('click')
  await button('简介')?.trigger('click')
  await button('选集')?.trigger('click')
  // Changing tabs alone keeps the range that the viewer chose. A new current episode, or closing
  // and opening the sheet, sets it back, as the steps below expect.
  expect(chosenRange()).toBe('1–30')
  await button('简介')?.trigger('click')
  await sheet.setProps({ currentEpisodeId: 'episode-40' })
  expect(chosenRange()).toBe('31–45')
  await button('1–30')?.trigger('click')
  await sheet.setProps({ visible: false })
  await sheet.setProps({ visible: true })
  expect(chosenRange()).toBe('31–45')
})

it('starts at the first range, with nothing marked, when the current episode is not in the list', () => {
  const { sheet, chosenRange } = show({ currentEpisodeId: 'gone' })
  expect([chosenRange(), sheet.find('[aria-current]').exists()]).toEqual(['1–30', false])
})

it('leads to the drama, but not in minor mode', async () => {
  const { sheet, button } = show({ tags: [' 悬疑 ', ' '] })
  await button('查看雨停之前别回头详情')?.trigger('click')
  // Tags are trimmed and blank ones left out: of the two given here only 悬疑 follows the episode
  // count.
  expect([sheet.emitted('open-detail')?.length, sheet.text()]).toEqual([1, expect.stringContaining('全45集悬疑')])
  await sheet.setProps({ minorMode: true })
  expect(button('查看雨停之前别回头详情')).toBeUndefined()
  await button('简介')?.trigger('click')
  expect(sheet.find('.drama-sheet__synopsis').text()).toBe('暂无作品简介。')
})

it.each([
  ['all episodes in one grid', {}, '1 2 3'],
  ['that they are read', { loadState: 'loading' }, '正在读取剧集…'],
  ['a way to read them again', { loadState: 'error' }, '重新读取剧集'],
  ['that there are none', { episodeIds: [] }, '暂无可选剧集'],
])('shows %s beside a video', (_name, props, text) => {
  const { sheet } = show({ landscape: true, episodeIds: EPISODES.slice(0, 3), ...props })
  expect(sheet.find('.side__list').text()).toBe(text)
})

it('closes beside the panel, and not on it', async () => {
  const { sheet, button } = show({ landscape: true })
  await sheet.find('[role=dialog]').trigger('click')
  expect(sheet.emitted('close')).toBeUndefined()
  await sheet.find('.side').trigger('click')
  await button('关闭选集')?.trigger('click')
  // The click on .side and the close button count one each; the earlier click on the dialog adds
  // nothing.
  expect(sheet.emitted('close')?.length).toBe(2)
  // Number 1 has its button although 31 is current: beside a video the list isn't split into
  // ranges.
  expect(button('播放第1集')).toBeDefined()
})
