/*
 * Builds a fixed set of dramas, each paired with the stage its author has reached. The stage
 * stands beside the drama and not inside it, so code that gets only the drama can't tell a draft
 * from a removed one. There are two owners, and between them every stage occurs: the second has
 * all but "early", the first lacks "published", "friends" and "private". Entries go through
 * finished, which fills in what they share, and finishedDramaList then offers the same dramas
 * without their stages. A new stage has to join DramaStage before an entry can use it.
 */
import type { Drama } from './work'

/** How far its author has come with a drama that is made. "early": from before dramas told that by themselves. */
export type DramaStage =
  | 'draft'
  | 'reviewing'
  | 'rejected'
  | 'approved'
  | 'scheduled'
  | 'published'
  | 'friends'
  | 'private'
  | 'delisted'
  | 'removed'
  | 'early'

/**
 * Fills in the fields that don't differ between entries. The name becomes part of the release id,
 * so "kiln-keeper" gives finished-kiln-keeper, and two entries with one name would share an id.
 * The subtitle is used twice, as itself and as the summary of the first episode. Since rest is
 * spread last, its views replace the 0: "kiln-keeper" ends up with 12,345, while "red-lantern",
 * which gives none, stays at 0. An entry can't set publishedAt, because the type of rest doesn't
 * offer it, so it is the same for every stage, "published" included.
 */
const finished = (
  stage: DramaStage,
  owner: string,
  name: string,
  rest: Pick<Drama, 'title' | 'subtitle' | 'tags' | 'cover' | 'films' | 'episodeCount'> & { views?: number },
): { stage: DramaStage; drama: Drama } => ({
  stage,
  drama: {
    kind: 'drama',
    releaseId: `finished-${name}`,
    owner,
    publishedAt: '',
    views: 0,
    preview: { episode: 1, title: '第一集', summary: rest.subtitle },
    ...rest,
  },
})

/** Dramas that their authors have in their hands. No list shows them to others. */
export const finishedDramas: readonly { stage: DramaStage; drama: Drama }[] = [
  finished('draft', 'heqingshan', 'red-lantern', {
    title: '红灯笼下的账本',
    subtitle: '母亲在账本的最后一页，记着一笔谁也没有还过的人情。三十年后，女儿提着灯笼一家一家去问。',
    tags: ['乡土', '母女'],
    cover: 'lanterns-cover-1',
    films: ['lanterns', 'kitchen', 'snow'],
    episodeCount: 6,
  }),
  finished('reviewing', 'heqingshan', 'last-lesson', {
    title: '最后一堂语文课',
    subtitle: '学校要合并了，老师只给剩下的三个学生上最后一课。题目写在黑板上：请写一写这里的声音。',
    tags: ['校园', '离别'],
    cover: 'stage-cover-2',
    films: ['stage', 'rain', 'sea'],
    episodeCount: 4,
  }),
  finished('rejected', 'heqingshan', 'night-market', {
    title: '夜市十三号摊',
    subtitle: '他每晚多煮一碗面，放在没有人坐的那张桌子上。直到有一天，面被人吃完了，碗底压着一把钥匙。',
    tags: ['都市', '悬疑'],
    cover: 'kitchen-cover-2',
    films: ['kitchen', 'metro', 'rain'],
    episodeCount: 8,
  }),
  finished('approved', 'heqingshan', 'well-water', {
    title: '井水不说谎',
    subtitle: '村里的老井忽然又出了水。喝过的人都开始说真话，先是村长，后来是他自己的父亲。',
    tags: ['乡土', '奇谈'],
    cover: 'forest-cover-1',
    films: ['forest', 'lanterns', 'rain'],
    episodeCount: 12,
  }),
  finished('scheduled', 'heqingshan', 'new-year-train', {
    title: '除夕的加班车',
    subtitle: '除夕夜最后一趟慢车上只有一个乘务员和一个旅客。他们各自带着一盒不舍得打开的饺子。',
    tags: ['家庭', '团圆'],
    cover: 'train-cover-1',
    films: ['train', 'snow', 'kitchen'],
    episodeCount: 3,
  }),
  finished('delisted', 'heqingshan', 'plum-rain', {
    title: '梅雨天的裁缝',
    subtitle: '她替全镇的人改过衣裳，却从来不改自己的那一件。那年梅雨下了四十天，寄衣裳的人回来了。',
    tags: ['年代', '爱情'],
    cover: 'rain-cover-2',
    films: ['rain', 'stage', 'kitchen'],
    episodeCount: 10,
  }),
  finished('removed', 'heqingshan', 'old-photo', {
    title: '照相馆的底片',
    subtitle: '老照相馆搬家，翻出一卷没有人来取的底片。冲出来一看，每一张里都站着同一个陌生人。',
    tags: ['悬疑', '年代'],
    cover: 'stage-cover-1',
    films: ['stage', 'metro', 'forest'],
    episodeCount: 5,
  }),
  finished('early', 'heqingshan', 'paper-boat', {
    title: '纸船漂到哪里去',
    subtitle: '弟弟把写给爸爸的信折成纸船放进河里。第二年开春，下游寄来了一个包裹。',
    tags: ['童年', '治愈'],
    cover: 'sea-cover-1',
    films: ['sea', 'lanterns', 'snow'],
    episodeCount: 1,
  }),
  finished('published', 'sangyu', 'kiln-keeper', {
    title: '守窑人',
    subtitle: '最后一座柴窑要熄火了，老师傅却说窑里还有一件东西没烧好，要再等一个晚上。',
    tags: ['手艺人', '师徒', '年代'],
    cover: 'lanterns-cover-2',
    films: ['lanterns', 'kitchen', 'stage'],
    episodeCount: 18,
    views: 12_345,
  }),
  finished('published', 'sangyu', 'ferry-bell', {
    title: '渡口的铃不响了，船还等不等人',
    subtitle: '大桥通车那天，她照旧摇响了渡口的铃。对岸有人应了一声，那个声音她认得。',
    tags: ['乡土', '重逢', '一条河的两岸'],
    cover: 'lake-cover-1',
    films: ['lake', 'lighthouse'],
    episodeCount: 24,
    views: 9999,
  }),
  finished('published', 'sangyu', 'night-school', {
    title: '夜校第一排',
    subtitle: '五十三岁的清洁工坐在第一排学写自己的名字。老师是她二十年前送走的女儿。',
    tags: ['女性', '亲情'],
    cover: 'metro-cover-1',
    films: ['metro', 'rain', 'kitchen'],
    episodeCount: 12,
    views: 812,
  }),
  finished('published', 'sangyu', 'shadow-play', {
    title: '皮影不谢幕',
    subtitle: '戏班只剩一个人和一箱影子。正月十五，台下坐满了，没有一个是活人。',
    tags: ['奇谈', '戏班'],
    cover: 'stage-cover-1',
    films: ['stage', 'lanterns', 'forest'],
    episodeCount: 16,
    views: 1_204_000,
  }),
  finished('friends', 'sangyu', 'three-bowls', {
    title: '三碗面',
    subtitle: '面馆老板记得每个人的忌口，唯独忘了自己的生日。这一集只给老街坊看。',
    tags: ['美食'],
    cover: 'kitchen-cover-1',
    films: ['kitchen', 'rain', 'snow'],
    episodeCount: 3,
    views: 46,
  }),
  finished('private', 'sangyu', 'home-tape', {
    title: '没有寄出的录像带',
    subtitle: '一九九六年的春节，父亲举着借来的摄像机，把每个人都拍到了，除了他自己。',
    tags: [],
    cover: 'snow-cover-1',
    films: ['snow', 'train', 'kitchen'],
    episodeCount: 1,
    views: 2,
  }),
  finished('approved', 'sangyu', 'tea-road', {
    title: '茶马道上的邮包',
    subtitle: '马帮散了四十年，最后一个邮包还在路上。收件人的孙子决定沿原路去接它。',
    tags: ['公路', '年代', '家书'],
    cover: 'forest-cover-2',
    films: ['forest', 'snow', 'rain'],
    episodeCount: 20,
  }),
  finished('scheduled', 'sangyu', 'spring-drum', {
    title: '开春第一声鼓',
    subtitle: '村里的鼓破了，会补鼓的人只剩一位，偏偏和村长十年没说过话。',
    tags: ['乡土', '喜剧'],
    cover: 'stage-cover-2',
    films: ['stage', 'kitchen', 'train'],
    episodeCount: 8,
  }),
  finished('reviewing', 'sangyu', 'salt-well', {
    title: '盐井没有底',
    subtitle: '放下去的绳子一年比一年长。第七年，绳子那头传来了敲击声，三长两短。',
    tags: ['悬疑', '群像'],
    cover: 'sea-cover-2',
    films: ['sea', 'forest', 'metro'],
    episodeCount: 10,
  }),
  finished('rejected', 'sangyu', 'paper-house', {
    title: '纸扎铺的活人生意',
    subtitle: '他给死人扎房子，也给活人扎过一座。住进去的人，三天后来退货，说隔壁太吵。',
    tags: ['奇谈'],
    cover: 'lanterns-cover-1',
    films: ['lanterns', 'stage', 'rain'],
    episodeCount: 6,
  }),
  finished('draft', 'sangyu', 'bamboo-flute', {
    title: '竹林里少一根竹子',
    subtitle: '做笛子的人只取朝南的第三节。今年他绕着竹林走了一圈，发现有人先来过了。',
    tags: ['手艺人', '悬疑'],
    cover: 'forest-cover-1',
    films: ['forest', 'rain', 'sea'],
    episodeCount: 14,
  }),
  finished('delisted', 'sangyu', 'old-bus', {
    title: '六路车终点站',
    subtitle: '老司机退休前最后一班车，乘客都在同一站上来，谁也没有按下车铃。',
    tags: ['都市', '离别'],
    cover: 'train-cover-2',
    films: ['train', 'metro', 'rain'],
    episodeCount: 5,
  }),
  finished('removed', 'sangyu', 'red-door', {
    title: '红漆门后面',
    subtitle: '拆迁队量到第九遍，院子还是比图纸上多出一间。门是新漆的，还没有干。',
    tags: ['悬疑'],
    cover: 'rain-cover-2',
    films: ['rain', 'stage', 'metro'],
    episodeCount: 9,
  }),
]

/**
 * For code that needs the works themselves, such as a lookup by release id, and not how far they
 * have come. The order is that of finishedDramas, and the elements are the same objects, not
 * copies: a change made to one would show in both lists. Dramas of every stage are in here,
 * private and removed ones too, so whoever shows this list to others has to decide by the stage
 * first and must take finishedDramas for that. The list is made once, when the module loads.
 */
export const finishedDramaList: readonly Drama[] = finishedDramas.map(({ drama }) => drama)
