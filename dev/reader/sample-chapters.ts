/**
 * Supplies three chapters of text for trying out the reader: the paragraphs in order, a long mix
 * of them, and the same paragraphs backwards. All of it is built once on import and without
 * chance, so measurements of different runs see the same text.
 */
export interface SampleChapter {
  key: string
  title: string
  paragraphs: string[]
}

const PARAGRAPHS = [
  '雨是从傍晚开始下的。起初只有几滴，落在码头的铁皮棚顶上，像有人拿着一把旧钥匙，一下一下地敲。后来雨声连成了片，江面、灯塔和对岸的高楼，就都退到很远的地方去了。',
  '“你还记得这里吗？”她收起伞，站在检票口的灯下问我。',
  '我当然记得。十七年前的夏天，末班轮渡停在三号泊位，船身漆成奶白色，栏杆上挂着一串受潮的彩灯。我们在甲板上分吃一个菠萝包，谁也没有提明天的事。',
  '“不记得了。”我说。',
  '她笑了一下，没有拆穿我。那笑容很轻，轻得像她当年写在船票背面的那行字——“如果你来，我就不走。”',
  '售票窗口早就关了，玻璃上贴着一张发黄的告示：自 2009 年 6 月 30 日起，三号线停航。落款处的红章晕开了，只剩下半个“渡”字。《海港日报》的记者曾经来拍过照，标题叫做《最后一班》；可惜照片上没有船，也没有我们。',
  '风从江上来，带着柴油、铁锈和一点点橘子皮的味道。远处有人在收缆绳，吆喝声断断续续：“慢——点——！左边，左边！”',
  '我把手伸进口袋，摸到了那张票。它被洗过一次，又被熨平，边角软得像布。这些年我换过四座城市、六份工作、两部手机，唯独没有换掉这件外套。朋友问起来，我总说是念旧；其实不是的，我只是怕把它弄丢。',
  '“那你为什么还来？”她问。',
  '这个问题我想过很多次。在凌晨三点的火车站，在医院的走廊，在每一个下雨的星期五。我准备过许多答案，有的体面，有的诚实，可真的站在这里，却一个也说不出口。（后来我才明白，有些问题并不需要回答，它只是想确认你还在听。）',
  '对岸的钟敲了九下。她抬起头，侧耳听着，仿佛那钟声是敲给她一个人的。',
  '“其实，”她终于开口，声音几乎被雨盖住，“那天晚上我也来了。我就站在你身后，隔着一根柱子。你等到十一点四十分，把票折好放进口袋，然后走了。我数着你的脚步，一共二百一十三步。”',
  '江水拍着石阶，一下，又一下。我忽然觉得，这十七年不过是一次漫长的候船。',
] as const

/** Varied, and the same each time. */
function write(length: number): string[] {
  const paragraphs: string[] = []
  // There are 13 paragraphs, and steps of 5 reach each of them once in 13 turns: 0, 5, 10, 2, 7
  // and so on. The second part moves each round on by one, so the next starts at 1 and the rounds
  // differ.
  for (let index = 0, written = 0; written < length; index += 1) {
    const text = PARAGRAPHS[(index * 5 + Math.floor(index / 13)) % PARAGRAPHS.length] ?? ''
    paragraphs.push(text)
    // The last paragraph stays whole, so the text may end somewhat beyond the wanted length.
    written += text.length
  }
  return paragraphs
}

/**
 * `reverse` works in place, so it gets a copy. The first chapter would be turned around as well if
 * they shared the list.
 */
export const SAMPLE_CHAPTERS: readonly SampleChapter[] = [
  { key: 'ferry:1', title: '第一章 三号泊位', paragraphs: [...PARAGRAPHS] },
  { key: 'ferry:2', title: '第二章 漫长的候船', paragraphs: write(20_000) },
  { key: 'ferry:3', title: '第三章 灯塔', paragraphs: [...PARAGRAPHS].reverse() },
]
