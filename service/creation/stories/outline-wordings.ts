/** How a story is cut into chapters, each with its scenes and the text that it becomes. */
export interface ChapterWording {
  /**
   * May hold placeholders such as {thing} or {where}. With 铜锁 for the thing, the first title reads
   * 门后的铜锁.
   */
  title: string
  /**
   * Takes the same named placeholders as the title, though the fourth chapter's synopsis has none.
   */
  synopsis: string
  /**
   * What the chapter is there for in the whole. It is the one field that uses no placeholders in
   * the wordings below.
   */
  purpose: string
  /**
   * Each of the five fields has a placeholder in at least one scene, stateChange only in the last
   * chapter, so a filling that skips a field would leave braces in the outline.
   */
  scenes: readonly { function: string; time: string; place: string; goal: string; stateChange: string }[]
  /**
   * Paragraphs are parted by an empty line. The text is a template literal, so its line breaks,
   * and any indentation added to it, become part of the story.
   */
  text: string
}

/**
 * Seven chapters in telling order: the thing is found now, three chapters go back, one leads away,
 * and two return to the present. The braces have no dollar sign, so JavaScript leaves them as they
 * are and whoever reads the wordings must fill them in. A name can occur several times in one
 * text, as {who} does in the third, so each occurrence has to be replaced. The numbers {0} to {5}
 * are used once each, in the first six chapters, inside quotation marks. After {1}, {3} and {4} a
 * full stop follows, so a sentence put there should bring none of its own.
 */
export const CHAPTERS: readonly ChapterWording[] = [
  {
    title: '门后的{thing}',
    synopsis: '多年以后，{thing}被重新拿在手里，{who}的样子跟着回来。',
    purpose: '用一件看得见的东西，把人带进这个故事。',
    scenes: [
      { function: '发现{thing}', time: '现在', place: '{where}', goal: '收拾旧物', stateChange: '从平静到想起' },
      { function: '想起第一句话', time: '现在', place: '{where}', goal: '记起是谁说的', stateChange: '决定讲下去' },
    ],
    text: `我是在一个普通的下午找到{thing}的。它待在原来的地方，落了薄薄一层灰，好像这些年谁也没有来过。

我没有马上去碰它。窗外有人在喊孩子吃饭，声音拖得很长。我站在那儿，忽然想起一句话来——“{0}”。

这句话在我心里放了很久。放得太久，我几乎以为它自己会变成别的什么。

可它没有变。{who}也没有变。变的是我站着的这个位置：从前我要抬头，现在，我得低下头去。`,
  },
  {
    title: '{where}',
    synopsis: '回到{when}的{where}，{who}第一次清清楚楚地站在那里。',
    purpose: '让人看见地方，也看见人在那里是怎么过日子的。',
    scenes: [
      {
        function: '{where}的一天',
        time: '{when}',
        place: '{where}',
        goal: '跟着{who}走一趟',
        stateChange: '从陌生到熟悉',
      },
      { function: '{who}的习惯', time: '{when}', place: '{where}', goal: '看懂{who}', stateChange: '开始依赖' },
    ],
    text: `要讲{who}，得先讲{where}。

{when}，那里的早晨比别处来得早。门一扇一扇地开，水泼在地上，石头就亮了。{who}总在那个时候出现，不声不响，手里从来不空着。

“{1}。”这件事我记得特别清楚，清楚到连当时的风都记得。

后来我去过许多地方。有的地方比{where}大，有的比它漂亮。可是没有一处，会有人在我还没走到的时候，就先把门打开。`,
  },
  {
    title: '没有说出口的',
    synopsis: '{who}把话都放在事情里，讲述的人那时候还听不懂。',
    purpose: '埋下后来才明白的那一层意思。',
    scenes: [
      {
        function: '一次偏心',
        time: '{when}',
        place: '{where}的路上',
        goal: '平安到家',
        stateChange: '受了照顾却不知道',
      },
      {
        function: '一个没问的问题',
        time: '{when}',
        place: '家里',
        goal: '弄明白{who}的心思',
        stateChange: '把疑问留下',
      },
    ],
    text: `{who}不太会说好听的话。别人家里说“想你了”，到了{who}嘴里，就变成“饭在锅里”。

我那时候小，以为没有说出来的，就是没有。

有一回，“{2}”。我等着{who}说点什么，等了很久。最后等来的，只是{thing}往我这边挪了一挪。

那一挪大概只有两寸。我用了二十年，才量出它有多长。`,
  },
  {
    title: '那一次',
    synopsis: '一场小小的争执，成了后来最放不下的一天。',
    purpose: '把故事推到不能回头的地方。',
    scenes: [
      { function: '争执', time: '{when}的一个傍晚', place: '{where}', goal: '争一口气', stateChange: '说出伤人的话' },
      {
        function: '沉默的回答',
        time: '当天夜里',
        place: '家里',
        goal: '等对方先开口',
        stateChange: '两个人都没有睡着',
      },
    ],
    text: `每个人心里都有这样一天：如果可以重来，你愿意拿后面很多好日子去换。

我的那一天没有什么特别。天色暗得早，我走得急，{who}跟在后面。“{3}。”就是这样一件事，现在说出来，连我自己都觉得小。

我说了重话。话一出口就收不回来了，它落在地上，响了一下。

{who}没有还嘴，只是低头看了看{thing}，像在替它难过。那天夜里两间屋子的灯都亮着，谁也没有先去敲门。`,
  },
  {
    title: '走远的人',
    synopsis: '讲述的人离开了{where}，联系慢慢变成每星期的一件小事。',
    purpose: '让时间过去，也让亏欠长出来。',
    scenes: [
      { function: '离开', time: '几年以后', place: '车站', goal: '去更大的地方', stateChange: '以为来日方长' },
      { function: '错过的一次', time: '又过了几年', place: '别的城市', goal: '忙完手上的事', stateChange: '留下空白' },
    ],
    text: `后来我走了。走的那天{who}来送，站得很远，远到我分不清那是在挥手，还是在挡太阳。

在外面的日子是一格一格的。我把{where}折起来，放进最小的一格，想着有空了再打开。

“{4}。”这句话我对很多人讲过，讲得很轻松，像在讲别人家的事。

人总是这样的：以为门会一直开着，于是一次一次地，说下个星期。`,
  },
  {
    title: '{thing}里的话',
    synopsis: '{thing}告诉讲述的人，当年那些没说出口的话一直都在。',
    purpose: '回答开头埋下的问题。',
    scenes: [
      { function: '打开', time: '现在', place: '{where}', goal: '看清{thing}', stateChange: '从后悔到明白' },
      { function: '迟来的回答', time: '现在', place: '{where}', goal: '把话说完', stateChange: '终于哭出来' },
    ],
    text: `现在，{thing}就在我手里了。

它比我记得的要轻。我翻来覆去地看，在最不起眼的地方，看见了{who}留下的痕迹——那么小，小得像是怕人发现，又怕人永远不发现。

原来答案一直在这儿。“{5}”，我终于听懂了这件事真正的意思。

我坐在地上，哭得很没有样子。窗外还是那个声音，在喊谁家的孩子回家吃饭。这一次，我替自己应了一声。`,
  },
  {
    title: '往这边歪一点',
    synopsis: '故事讲完了，{who}的那份偏心传到了下一个人手里。',
    purpose: '让人合上书的时候，心里是暖的。',
    scenes: [
      {
        function: '把{thing}传下去',
        time: '现在',
        place: '回家的路上',
        goal: '陪一个孩子走完这段路',
        stateChange: '成为当年的{who}',
      },
      { function: '收尾', time: '现在', place: '{where}', goal: '和过去告别', stateChange: '放下，也带走' },
    ],
    text: `我没有把{thing}收进箱子。它是给人用的，{who}一定也这么想。

前几天下楼，遇见邻居家的孩子站在门口发愣。我走过去，什么也没说，陪着走了一段。走到一半我才发现，自己的手不知道什么时候，已经往那边歪了过去。

孩子抬头问我：你在笑什么？

我说，没什么，想起一个人。

那个人在{where}住过，不太会说话，心却总是偏的。偏的那一边，一直是我。`,
  },
]
