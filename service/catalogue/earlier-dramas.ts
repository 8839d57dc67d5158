/*
 * Expands a compact table into full dramas once, when the module loads. A row gives the texts,
 * owner, film and episode count; id, date, views and cover variant come from its position. A new
 * row therefore belongs at the end: put in earlier, it would move the ids of all rows after it,
 * and what was kept under an id would point to another drama.
 */
import type { PortraitFilm } from '../films/films'
import type { Drama } from './work'

type Row = [title: string, subtitle: string, tag: string, owner: string, film: PortraitFilm, episodeCount: number]

/**
 * The fourth row has index 3: its id is earlier-4, its views are 40,000 + 3 * 7310 = 61,930, and
 * its cover is number 2, as for every odd index. Its day, 5 + 27 = 32, is carried over into
 * February by Date.UTC.
 */
const rows: readonly Row[] = [
  ['邮差不送挽歌', '最后一封信，收件人是他自己', '悬疑', 'chenmo', 'snow', 12],
  ['糖炒栗子的第三条街', '分手的人总会在同一个摊位前排队', '都市', 'linwan', 'kitchen', 8],
  ['替身不替心', '她演了十年别人，第一次演自己', '反转', 'tangli', 'stage', 20],
  ['海风不识字', '不识字的渔夫，给女儿写了一百封信', '父女', 'suye', 'sea', 6],
  ['借火', '楼道停电的夜里，他敲了每一扇门', '邻里', 'guyun', 'metro', 10],
  ['桃花渡口无桃花', '等船的人换了三代，船还没有来', '古风', 'tangli', 'lanterns', 16],
  ['晚自习的广播', '十二年前的点歌单，今天才念到她', '校园', 'linwan', 'rain', 9],
  ['雪夜修车铺', '凌晨三点，来了一辆没有司机的车', '奇谈', 'suye', 'snow', 7],
  ['外卖骑士的圣诞', '最后一单，地址写的是他的老家', '治愈', 'guyun', 'metro', 5],
  ['竹林外没有江湖', '归隐的第一天，他的剑被当了柴', '喜剧', 'tangli', 'forest', 14],
  ['面馆打烊以后', '熄了灯，客人才一个一个坐下来', '奇谈', 'chenmo', 'kitchen', 11],
  ['第十二节车厢', '列车只有十一节，票上却写着十二', '悬疑', 'chenmo', 'train', 18],
  ['她把月亮调成静音', '失聪的调音师，听见了整座城市', '都市', 'linwan', 'stage', 8],
  ['退潮时见', '每年退潮那天，他们见一个小时', '虐恋', 'suye', 'sea', 6],
  ['奶奶的直播间', '七十岁的主播，只卖道理不卖货', '家庭', 'guyun', 'kitchen', 13],
  ['灯会走失案', '一千盏灯里，有一盏是她丢的名字', '古风', 'tangli', 'lanterns', 15],
  ['站台上的第七任', '他送走了六个人，轮到自己上车', '都市', 'linwan', 'train', 9],
  ['山里的信号塔', '为了一格信号，他们走了三十里', '支教', 'suye', 'forest', 7],
  ['谢幕之前', '散场以后，观众席上站起来一个人', '悬疑', 'chenmo', 'stage', 10],
  ['雨伞交换所', '借走一把伞，要留下一个秘密', '奇谈', 'linwan', 'rain', 12],
  ['末班车司机的女儿', '她只在终点站见过父亲', '父女', 'guyun', 'metro', 8],
  ['糊涂镖局', '天下最贵的镖，押的是一碗豆腐脑', '喜剧', 'tangli', 'forest', 22],
  ['春天欠我一封信', '雪化的时候，信箱里长出了花', '治愈', 'linwan', 'snow', 6],
]

/** Older dramas that no list shows any more. People who have watched them find them again. */
export const earlierDramas: readonly Drama[] = rows.map(([title, subtitle, tag, owner, film, episodeCount], index) => ({
  kind: 'drama',
  releaseId: `earlier-${index + 1}`,
  title,
  subtitle,
  owner,
  episodeCount,
  films: [film],
  tags: [tag],
  publishedAt: new Date(Date.UTC(2025, 0, 5 + 9 * index, 12)).toISOString(),
  views: 40_000 + 7310 * index,
  cover: `${film}-cover-${index % 2 ? 2 : 1}`,
  preview: { episode: 1, title: '第一集', summary: subtitle },
}))
