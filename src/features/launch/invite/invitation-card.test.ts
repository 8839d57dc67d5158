/*
 * Gives incomplete drafts to buildInvitationCard and compares just the fields that each case
 * names.
 */
import { expect, it } from 'vitest'
import { buildInvitationCard } from './invitation-card'

// The unknown tier 'friend' becomes 'family' and a count of -5 becomes 0. A blank message gives
// way to the default text, which addresses a guest without a name as 您.
it.each([
  [
    { tier: 'friend', counters: { supportCount: -5, watchReserveCount: 3, revision: 2 } },
    { tier: 'family', counters: { supportCount: 0, watchReserveCount: 3, revision: 2 } },
  ],
  [
    { dramaTitle: '雨夜', slotText: ' 2026-06-21 20:00 ' },
    {
      message:
        '我把一个关于真实记忆的故事拍成了视频，想在 2026-06-21 20:00 办一场线上首映礼。愿邀你以亲友团身份入座，一起见证《雨夜》正式亮相。',
    },
  ],
  [
    { dramaTitle: '《雨夜》', tier: 'guest', message: ' ' },
    {
      message: '您，诚挚邀请您出席《雨夜》线上首映礼。这将是一场只为懂这个故事的人准备的仪式，期待与您一同见证它亮相。',
    },
  ],
  [
    { tier: 'guest', guestName: ' 小满 ', message: ' 来吧 ' },
    { guestName: '小满', message: '来吧' },
  ],
])('makes of %j a whole card', (draft, card) => {
  expect(buildInvitationCard(draft)).toMatchObject(card)
})
