/*
 * Checks that the text for a liked work puts marks round a bare title and leaves a title that
 * already has them as it is.
 */
import { expect, it } from 'vitest'
import type { InteractionItem } from './interaction-records'
import { interactionText } from './interaction-texts'

it.each([
  ['旧书店不打烊', '赞了你的视频 《旧书店不打烊》'],
  ['《旧书店不打烊》先导预告', '赞了你的视频 《旧书店不打烊》先导预告'],
])('puts one pair of marks round a title: %s', (title, text) => {
  const content = { kind: 'promo_video', title } as InteractionItem['content']
  expect(interactionText({ action: 'like', body: '', comment: null, content } as InteractionItem)).toBe(text)
})
