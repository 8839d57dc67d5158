import { createDeck, createRandom } from '../../chance'

/** What friends of the sample people say to each other. */
const EXCHANGES: readonly (readonly [question: string, answer: string])[] = [
  ['昨晚那集看完了吗？', '看完了，伞收起来那一刻我直接暂停哭了三分钟'],
  ['你说他到底会不会回头', '会的，编剧舍不得，我也舍不得'],
  ['今天下班早，要不要一起看？', '好啊，我把爆米花热上'],
  ['井底那句台词你听懂了没', '听了四遍才懂，井水记得所有人的名字'],
  ['你写的新故事我看了第一章', '快说快说，哪里不好'],
  ['哪里都好，就是更得太慢', '在改了在改了，主角今天不肯出门'],
  ['外面下雨了', '那今天适合看雨停之前'],
  ['首映礼你去吗', '票都领好了，第七排中间'],
  ['我妈也开始追这部了', '完了，她会比我们先猜到结局'],
  ['刚路过你说的那家旧书店', '老板在吗？他欠我一本没有封面的书'],
  ['灯塔那集有个镜头穿帮了', '那是月亮，不是穿帮'],
  ['明天几点', '老时间，老地方，老板娘说给我们留溏心蛋'],
  ['弹幕里那个人是不是你', '哪个？说“别回头”的那个？是我'],
  ['你头像换了？', '换了，朋友说这样看起来像会写结局的人'],
]

/** How they answer a new message. */
const ANSWERS = [
  '哈哈哈我也是这么想的',
  '等我看完这一集再跟你说',
  '真的假的？！',
  '你怎么知道我正想找你',
  '记下来了，这句可以放进剧里',
  '我在路上，晚点细聊',
  '这个结局我能讨论一晚上',
  '嗯嗯，你继续说',
  '先别剧透！我才看到第三集',
  '刚才信号不好，你说的我都看到了',
]

/** Pairs of lines, told in turn, as many as wanted. */
export function* smallTalk(seed: number): Generator<readonly [string, string]> {
  const random = createRandom(seed)
  for (;;) yield EXCHANGES[Math.floor(random() * EXCHANGES.length)] ?? ['在吗', '在']
}

export const nextAnswer = createDeck(ANSWERS, createRandom(7))
