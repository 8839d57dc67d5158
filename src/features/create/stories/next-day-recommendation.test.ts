/*
 * Mounts the suggestion card, checks its words and clicks each button to see that both ways out
 * are emitted.
 */
import { mount } from '@vue/test-utils'
import { expect, it } from 'vitest'
import { NextDayRecommendationCard } from './next-day-recommendation'

it('suggests a story, and leads to its outline or away', async () => {
  const card = { eyebrow: '昨天的故事', title: '外婆的红伞', storyLine: '雨夜里的一把伞', outlineUrl: '/outline' }
  const dialog = mount(NextDayRecommendationCard, { props: { card } })
  // The three texts are joined without gaps, so their order is checked too.
  expect(dialog.text()).toContain('昨天的故事外婆的红伞雨夜里的一把伞')
  for (const button of dialog.findAll('button')) await button.trigger('click')
  expect(Object.keys(dialog.emitted())).toEqual(expect.arrayContaining(['viewOutline', 'close']))
  dialog.unmount()
})
