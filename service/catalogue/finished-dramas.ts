import type { Drama } from './work'

const finished = (
  name: string,
  rest: Pick<Drama, 'title' | 'subtitle' | 'tags' | 'cover' | 'films' | 'episodeCount'>,
) =>
  ({
    kind: 'drama',
    releaseId: `finished-${name}`,
    owner: 'heqingshan',
    publishedAt: '',
    views: 0,
    preview: { episode: 1, title: '第一集', summary: rest.subtitle },
    ...rest,
  }) satisfies Drama

/** Dramas that are made, and that only their author knows yet. No list shows them before they are published. */
export const finishedDramas = {
  draft: finished('red-lantern', {
    title: '红灯笼下的账本',
    subtitle: '母亲在账本的最后一页，记着一笔谁也没有还过的人情。三十年后，女儿提着灯笼一家一家去问。',
    tags: ['乡土', '母女'],
    cover: 'lanterns-cover-1',
    films: ['lanterns', 'kitchen', 'snow'],
    episodeCount: 6,
  }),
  reviewing: finished('last-lesson', {
    title: '最后一堂语文课',
    subtitle: '学校要合并了，老师只给剩下的三个学生上最后一课。题目写在黑板上：请写一写这里的声音。',
    tags: ['校园', '离别'],
    cover: 'stage-cover-2',
    films: ['stage', 'rain', 'sea'],
    episodeCount: 4,
  }),
  rejected: finished('night-market', {
    title: '夜市十三号摊',
    subtitle: '他每晚多煮一碗面，放在没有人坐的那张桌子上。直到有一天，面被人吃完了，碗底压着一把钥匙。',
    tags: ['都市', '悬疑'],
    cover: 'kitchen-cover-2',
    films: ['kitchen', 'metro', 'rain'],
    episodeCount: 8,
  }),
  approved: finished('well-water', {
    title: '井水不说谎',
    subtitle: '村里的老井忽然又出了水。喝过的人都开始说真话，先是村长，后来是他自己的父亲。',
    tags: ['乡土', '奇谈'],
    cover: 'forest-cover-1',
    films: ['forest', 'lanterns', 'rain'],
    episodeCount: 12,
  }),
  scheduled: finished('new-year-train', {
    title: '除夕的加班车',
    subtitle: '除夕夜最后一趟慢车上只有一个乘务员和一个旅客。他们各自带着一盒不舍得打开的饺子。',
    tags: ['家庭', '团圆'],
    cover: 'train-cover-1',
    films: ['train', 'snow', 'kitchen'],
    episodeCount: 3,
  }),
  delisted: finished('plum-rain', {
    title: '梅雨天的裁缝',
    subtitle: '她替全镇的人改过衣裳，却从来不改自己的那一件。那年梅雨下了四十天，寄衣裳的人回来了。',
    tags: ['年代', '爱情'],
    cover: 'rain-cover-2',
    films: ['rain', 'stage', 'kitchen'],
    episodeCount: 10,
  }),
  removed: finished('old-photo', {
    title: '照相馆的底片',
    subtitle: '老照相馆搬家，翻出一卷没有人来取的底片。冲出来一看，每一张里都站着同一个陌生人。',
    tags: ['悬疑', '年代'],
    cover: 'stage-cover-1',
    films: ['stage', 'metro', 'forest'],
    episodeCount: 5,
  }),
  early: finished('paper-boat', {
    title: '纸船漂到哪里去',
    subtitle: '弟弟把写给爸爸的信折成纸船放进河里。第二年开春，下游寄来了一个包裹。',
    tags: ['童年', '治愈'],
    cover: 'sea-cover-1',
    films: ['sea', 'lanterns', 'snow'],
    episodeCount: 1,
  }),
}

export const finishedDramaList: readonly Drama[] = Object.values(finishedDramas)
