/*
 * Mounts the detail screen with fixed data and checks that the public status is written out for a
 * cancelled or ended premiere but not for a scheduled one, while the drama's tag is there in all
 * three cases.
 */
import { mount } from '@vue/test-utils'
import { expect, it } from 'vitest'
import PremiereDramaDetailScreen from './PremiereDramaDetailScreen.vue'

const DETAIL = {
  premiereId: 'p1',
  dramaId: 'rain',
  title: '雨夜归人',
  coverUrl: null,
  coverMediaId: null,
  summary: null,
  startsAt: '2026-12-29T12:00:00Z',
  viewerEntryAction: 'detail',
  viewerEntryLabel: '查看详情',
  replayReleaseId: null,
} as const
const PRESENTATION = {
  coverUrl: null,
  coverMediaId: null,
  summary: null,
  tags: ['都市'],
  creator: null,
  originalStory: null,
}

it.each([
  ['cancelled', '已取消', true],
  ['ended', '首映已结束', true],
  ['scheduled', '即将首映', false],
] as const)(
  'says of a premiere that is %s, beside the tags of its drama: %s (%s)',
  (state, publicStatusText, isSaid) => {
    const detail = { ...DETAIL, state, publicStatusText }
    const screen = mount(PremiereDramaDetailScreen, { props: { detail, presentation: PRESENTATION } })
    // Comparing with a boolean lets one assertion cover both presence and absence.
    expect(screen.text().includes(publicStatusText)).toBe(isSaid)
    expect(screen.text()).toContain('都市')
  },
)
