/*
 * Lays out both pages of a letter with a made-up measure of type and checks the geometry that
 * comes back. Each case fills only some fields, so short, very long, emoji and missing texts all
 * go through the same limits. A line has to stay between the frames at both sides, and rows have
 * to keep their distance.
 */
import { expect, it } from 'vitest'
import { layOutLetter, LETTER_WIDTH } from './letter-layout'
import type { LetterContent } from './letter-texts'

const widthOf = (text: string): number => {
  if (/^[\x20-\x7E]+$/.test(text)) return 0.6 * text.length
  return /\p{Extended_Pictographic}/u.test(text) ? 1.28 : Array.from(text).length
}
/** Of the line that is printed on the paper. */
const FRAME = 11

it.each<Partial<LetterContent>>([
  { dramaTitle: '雨夜', inviterName: '林晚' },
  { dramaTitle: '外婆的缝纫机和我' },
  { dramaTitle: '旧书店不打烊，以及一封写了三十年还没有寄出的信', inviterName: '亚历山大·谢尔盖耶维奇' },
  { dramaTitle: '🌙🌧🎬🌙🌧🎬🌙🌧', inviterName: '🌙🌧🎬🌙🌧🎬' },
  { dramaTitle: '🌙'.repeat(30), slotText: '12月27日 星期日 晚上八点整（北京时间）', tier: 'guest' },
  { message: '我想在那天晚上和你坐在一起。'.repeat(14), inviterName: 'Alexandra-Maria Hohenstein' },
])('keeps each line on the paper and clear of the next: %j', (changes) => {
  const content = { dramaTitle: '', slotText: '', tier: 'family' as const, inviterName: '', ...changes }
  for (const page of [0, 1] as const) {
    const lines = layOutLetter(page, content, widthOf)
    const edges = lines.flatMap(({ pieces, size }) => pieces.flatMap(({ text, x }) => [x, x + widthOf(text) * size]))
    // FRAME is among the values compared, so the result is 11 unless an edge lies further out. A
    // cover without a title has no edges and passes too.
    expect(Math.min(FRAME, ...edges)).toBe(FRAME)
    expect(Math.max(LETTER_WIDTH - FRAME, ...edges)).toBe(LETTER_WIDTH - FRAME)
    // The inviter's name and 敬邀 share one height, so equal heights count as one row.
    const rows = [...new Set(lines.map(({ y }) => y))].sort((one, other) => one - other)
    expect(rows.filter((y, index) => y - (rows[index - 1] ?? 0) < 18)).toEqual([])
  }
})

it('never cuts a title twice', () => {
  const content = { dramaTitle: '🌙'.repeat(30), slotText: '', tier: 'family' as const, inviterName: '' }
  const [first, second] = layOutLetter(1, content, widthOf).map(({ pieces }) => pieces.map(({ text }) => text).join(''))
  // Expects a single … after 19 moons. They fit on two lines once the type has shrunk: at size 16
  // a moon takes 1.28 × 16 + 1 = 21.48 of the 240.
  expect(`${first}${second}`).toBe(`《${'🌙'.repeat(19)}…》`)
})
