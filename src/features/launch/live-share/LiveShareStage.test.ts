/*
 * Mounts the stage around a stubbed video surface and compares the whole text a viewer gets in a
 * given player state, so a second prompt beside the expected one fails the test as well.
 */
import { mount } from '@vue/test-utils'
import { defineComponent, h } from 'vue'
import { expect, it } from 'vitest'
import type { PlayerSnapshot, PlayerState } from '@/components/consume/player-types'
import LiveShareStage from './LiveShareStage.vue'

const HomeVideoSurface = defineComponent({
  props: { showLoading: Boolean },
  // Turns `showLoading` into text, so that a loading hint is caught by `stage.text()` like any
  // other prompt.
  setup: (props) => () => h('p', props.showLoading ? '加载中…' : ''),
})

const snapshot: PlayerSnapshot = {
  state: 'idle',
  mediaId: 'p1',
  mediaGeneration: 1,
  generation: 1,
  firstFrameObserved: false,
  isSeeking: false,
  positionSeconds: 0,
  durationSeconds: 0,
  bufferedUntilSeconds: 0,
  progressSequence: 0,
  failureCode: null,
}

function textsOf(state: PlayerState, isPaused = false): string {
  const stage = mount(LiveShareStage, {
    props: {
      isLive: true,
      isBroken: false,
      isPaused,
      canRetry: false,
      statusText: '',
      surfaceMessage: null,
      surface: null,
      command: null,
      snapshot: { ...snapshot, state },
    },
    global: { stubs: { HomeVideoSurface } },
  })
  // `isLive` is true in all cases, so the live badge is cut out before comparing.
  return stage.text().replace('直播中', '')
}

it.each<[string, PlayerState, string]>([
  ['that the stream is on its way', 'preparing', '加载中…'],
  ['that it waits for a tap', 'ready', '点击播放'],
])('says %s, and nothing else', (_what, state, text) => expect(textsOf(state)).toBe(text))

// The same state without the pause gives the loading text; the pause takes its place.
it('invites a viewer who has paused to go on', () => expect(textsOf('preparing', true)).toBe('继续观看'))
