/*
 * Checks the controls over a landscape video from outside: which buttons they offer, what stays
 * when they are hidden, and which events leave them. `show` mounts them with a playing video and
 * hands back readers that look at the page afresh on each call, so a test can change the props and
 * ask again.
 */
import { mount } from '@vue/test-utils'
import { expect, it, vi } from 'vitest'
import { h } from 'vue'
import LandscapePlaybackControls from './LandscapePlaybackControls.vue'

const PLAYER = { state: 'playing', positionSeconds: 65, durationSeconds: 3600, bufferedUntilSeconds: 90 } as const
const DANMAKU = { available: true, enabled: false, items: [], clockAdvancing: true }

function show(props: Record<string, unknown> = {}) {
  const controls = mount(LandscapePlaybackControls, {
    props: { title: '雨停之前别回头', player: PLAYER, requested: true, canSeek: true, ...props },
  })
  // A button goes by its `aria-label`, and by its text where it has none.
  const names = () => controls.findAll('button').map((button) => button.attributes('aria-label') ?? button.text())
  // An unknown name gives index -1 and so undefined. The tests then skip the tap without an error,
  // and their expectations have to notice it.
  const button = (name: string) => controls.findAll('button')[names().indexOf(name)]
  return { controls, names, button }
}

it('shows everything that the viewer can do', () => {
  const { controls, names } = show({ episode: 3, fullDramaLabel: '观看完整剧情', danmaku: DANMAKU })
  expect(names()).toEqual(['退出横屏', '分享', '暂停', '观看完整剧情', '点赞', '评论', '收藏', '发弹幕', '选集'])
  expect(controls.text()).toContain('第3集')
  // Minutes don't roll over into hours: 3600 seconds are 60:00.
  expect(controls.findAll('.cinema__time').map((time) => time.text())).toEqual(['1:05', '60:00'])
})

it('keeps what has to be told when the controls leave, and the line while the video loads', async () => {
  const hidden = { controlsVisible: false, showAiLabel: true, filingNo: '（浙）网微剧备字（2026）第01873号' }
  const { controls, names } = show(hidden)
  expect([names(), controls.text()]).toEqual([[], `AI辅助生成 · 肖像权已授权${hidden.filingNo}`])
  expect(controls.find('.progress').exists()).toBe(false)
  await controls.setProps({ loading: true })
  expect([names(), controls.find('.progress').exists()]).toEqual([[], true])
})

it.each([
  ['plays', {}, '暂停'],
  ['is paused', { player: { ...PLAYER, state: 'paused' } }, '播放'],
  ['is not wanted', { requested: false }, '播放'],
  ['has ended', { player: { ...PLAYER, state: 'ended' } }, '播放'],
  ['has ended and starts again by itself', { player: { ...PLAYER, state: 'ended' }, loopingPreview: true }, '暂停'],
  ['can’t be played', { message: '视频无法播放', canRetry: true }, '重试播放'],
])('offers the right thing for a video that %s', (_name, props, offered) => {
  // Without the social and drama buttons just two are left, so the second one is the offer for the
  // state of the player.
  const offers = show({ ...props, social: false, drama: false }).names()
  expect(offers).toEqual(['退出横屏', offered])
})

it('turns danmaku on before one can be written', async () => {
  const { controls, button } = show({ danmaku: DANMAKU, enableDanmakuFirst: true })
  await button('开启弹幕')?.trigger('click')
  // The tap only emits a wish. The owner holds the setting, so the test has to turn danmaku on
  // itself before the other button appears.
  await controls.setProps({ danmaku: { ...DANMAKU, enabled: true } })
  await button('发弹幕')?.trigger('click')
  expect([controls.emitted('enableDanmaku')?.length, controls.emitted('danmaku')?.length]).toEqual([1, 1])
})

it('writes out that a like has to be checked', () => {
  const like = show({ liked: true, likeUnconfirmed: true }).button('核对点赞')
  expect([like?.text(), like?.attributes('aria-pressed')]).toEqual(['核对点赞', undefined])
})

it('keeps every tap on a control from the video below', async () => {
  const onVideoTap = vi.fn<() => void>()
  const props = { title: '', player: PLAYER, danmaku: DANMAKU }
  const controls = mount(() => h('div', { onClick: onVideoTap }, h(LandscapePlaybackControls, props)))
  // The progress line is no button, but a click on it would bubble to the video just the same.
  for (const control of controls.findAll('button, .progress')) await control.trigger('click')
  expect(onVideoTap).not.toHaveBeenCalled()
})
