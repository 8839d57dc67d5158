/*
 * Makes rows of a talk of any length by repeating a few question and answer pairs. A row depends
 * on its place, the newest place and the clock, so a range can start anywhere.
 */
import { parseChatMarkdown } from '@/features/create/chat/messages/chat-markdown'
import type { ChatDisplayMessage } from '@/features/create/chat/messages/display-message'

const TALK = [
  ['小时候，家里最让你安心的声音是什么？', '外婆踩缝纫机的声音。哒哒哒的，我听着就睡着了。'],
  ['那台缝纫机放在哪里？你能看见外婆的脸吗？', '靠窗。她逆着光，头发有一圈毛茸茸的边。'],
  ['她会一边踩一边跟你说话吗？', '会，可她从来不说自己的事。'],
  [
    '有没有哪一次，她说漏了？',
    '有一年下大雨，停电了。她点了根蜡烛，忽然说：“你外公走的那天，也是这样的雨。”我那时候七岁，不知道该说什么，就把手里的糖塞给她了。',
  ],
  [
    '你把糖塞给了她。**这个动作很珍贵。**\n我先记下三件事，你看对不对：\n- 时间：你七岁那年的一个雨夜\n- 地点：外婆靠窗的缝纫机旁\n- 没说出口的话：外公走的那天，也在下雨',
    '对。',
  ],
  ['后来你再问过她外公的事吗？', '没有。等我想问的时候，她已经不太认得我了。'],
  ['如果现在能回到那个晚上，你想对她说什么？', '我想说，雨会停的。'],
] as const

const MINUTE = 60_000

/** The row at a place of a long talk. Odd places are the interviewer's. */
export function sampleRow(seq: number, newest: number, now = Date.now()): ChatDisplayMessage {
  // Two places share a pair: 1 and 2 take the first, 3 and 4 the second, and 15 starts over with
  // the first.
  const [question, answer] = TALK[Math.floor((seq - 1) / 2) % TALK.length] ?? TALK[0]
  const isAsked = seq % 2 === 1
  const content = isAsked ? question : answer
  const markdownNodes = isAsked ? parseChatMarkdown(content) : null
  // Rows lie a minute apart, with half an hour more after every 14. The row 13 back is 13 minutes
  // old, the one 14 back 44 minutes.
  return {
    id: `seq:${seq}`,
    role: isAsked ? 'assistant' : 'user',
    content,
    seq,
    timestamp: now - (newest - seq) * MINUTE - Math.floor((newest - seq) / 14) * 30 * MINUTE,
    ...(markdownNodes && { markdownNodes }),
  }
}

/**
 * Both ends are included, so 9 to 12 gives four rows.
 */
export const sampleRows = (from: number, to: number): ChatDisplayMessage[] =>
  Array.from({ length: to - from + 1 }, (_, index) => sampleRow(from + index, to))

export const SAMPLE_REPLY =
  '“雨会停的。”我想把这句话留给故事的最后一页。在那之前，我还想知道：那天晚上她吃了那颗糖吗？还是一直攥在手里，攥到蜡烛烧完？你慢慢想，想到什么说什么，不用说得完整。有时候一个很小的细节，比如糖纸的颜色，会把后面的一整段都带出来。'
