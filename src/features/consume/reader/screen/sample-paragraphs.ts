const SENTENCES = [
  '六月的教室像一只刚揭盖的蒸笼，风扇在头顶慢吞吞地转，转出来的风也是热的。',
  '她把准考证翻过来，在背面写了一行很小的字，又用橡皮一点一点擦掉。',
  '后排有人轻声问：“明天会下雨吗？”没有人回答，窗外的蝉替所有人叫了一整个下午。',
  '放学铃响的时候，谁也没有站起来，好像只要不动，这一天就不会真的结束。',
  '最后是班主任关了灯。黑板上还留着三个字，没有擦：慢慢来。',
]

/** What the reader shows where there is no story. */
export const SAMPLE_PARAGRAPHS: readonly string[] = SENTENCES.flatMap((sentence) => [
  sentence,
  sentence,
  sentence,
  sentence,
])
