/*
 * Makes up ten minutes of viewers' remarks for a video from nothing but its key. A hash of the key
 * seeds one random source, which then drives the choice of texts, their times and their creation
 * dates. Four passes collect opening calls, steady chatter, waves of reactions and notes from the
 * creators, and a last step turns them into items with ids.
 */
import { createHash } from 'node:crypto'
import type { DanmakuItem } from '@/features/consume/danmaku/danmaku-records'
import { createDeck, createRandom } from './chance'

const OPENING = ['来了来了', '第一！', '二刷报到', '又是等更新的一天', '终于更了', '关灯，戴耳机，开始', '前排占座']

const REMARKS = [
  '这个镜头好美',
  '配乐是谁选的，太会了',
  '他是不是早就知道了',
  '注意看桌上那封信',
  '妈妈那句话我破防了',
  '这雨下得真应景',
  '女主好清醒，爱了',
  '有没有人觉得他在说谎',
  '细节控狂喜',
  '倒回去看第 3 秒',
  '原来钥匙在这里！',
  '这个眼神，教科书级别',
  '下班路上看，坐过站了',
  '求原著，一口气想看完',
  '奶奶演得太好了',
  '台词好有生活气',
  '不要相信穿风衣的那个人',
  '同款围巾已加购物车',
  '她笑起来像我初恋',
  '每一帧都能当壁纸',
  '凌晨两点，我还在看',
  '这条巷子是在重庆吧',
  '别开门啊啊啊',
  '男二是好人，我押一包辣条',
  '好想吃那碗面',
  '灯一亮我就哭了',
  '导演你没有心',
  '短短一分钟，信息量好大',
  '猫：只有我知道真相',
  '安静，听她说',
]

/** What everybody writes at once when something happens. */
const WAVES = [
  ['哈哈哈哈哈哈', '笑死，根本忍不住', '救命哈哈哈哈', '他好像那只橘猫', '编剧你出来', '这段我能看一百遍', '笑出鹅叫'],
  ['泪目', '不行，我先哭为敬', '😭😭😭', '抱抱她', '纸巾呢纸巾呢', '谁在切洋葱', '想家了'],
  ['前方高能', '啊啊啊啊啊', '我就知道！', '鸡皮疙瘩起来了', '反转了反转了', '等等，所以他才是？', '倒吸一口凉气'],
  ['在一起！', '甜到牙疼', '民政局我搬来了', '嘴角放下来，我是姨母', '快牵手啊', '我宣布这门亲事成了', '❤️❤️❤️'],
]

const FROM_CREATORS = [
  '这场雨是真的，我们等了四天',
  '这一条拍了 17 遍，辛苦大家',
  '彩蛋在她身后的墙上',
  '谢谢你看到这里，下一集更好看',
]

const LENGTH_MS = 10 * 60_000

/** Always the same for one video, so that it looks the same after a restart. */
export function sampleDanmaku(videoKey: string): DanmakuItem[] {
  const hash = createHash('sha256').update(videoKey).digest()
  // Decks and loops all draw from this one source, so the order of the draws is part of the
  // result. One more draw anywhere changes what follows it for every video.
  const random = createRandom(hash.readUInt32LE())
  const deal = (texts: readonly string[]) => createDeck(texts, random)
  const [remarks, creators] = [deal(REMARKS), deal(FROM_CREATORS)]
  const said: [playbackMs: number, content: string, role?: DanmakuItem['actorRole']][] = []

  // entries() counts after the filter, so the lines that remain have no gaps: 400 ms, 1700 ms,
  // 3000 ms.
  for (const [turn, content] of OPENING.filter(() => random() < 0.5).entries()) said.push([400 + turn * 1300, content])
  for (let at = 3000; at < LENGTH_MS; at += 2400 + random() * 3200) said.push([at, remarks()])
  for (let at = 9000 + random() * 4000; at < LENGTH_MS; at += 18_000 + random() * 9000) {
    const wave = deal(WAVES[Math.floor(random() * WAVES.length)] ?? [])
    // The count starts with a fraction and drops by one: 4.3 gives five messages, 5.6 gives six.
    for (let count = 4 + random() * 2, ms = at; count > 0; count -= 1, ms += 200 + random() * 700)
      said.push([ms, wave()])
  }
  // The first note falls 6 to 15 seconds in and one follows each minute, which makes ten.
  for (let at = 6000 + random() * 9000; at < LENGTH_MS; at += 60_000) said.push([at, creators(), 'creator'])

  const id = hash.toString('hex').slice(0, 10)
  // Numbers follow the order of the passes, not the playback time, so a reader that wants the
  // order of the video has to sort.
  return said.map(([playbackMs, content, actorRole = 'audience'], number): DanmakuItem => ({
    danmakuId: `dm-${id}-${String(number).padStart(4, '0')}`,
    playbackMs: Math.round(playbackMs),
    content,
    actorRole,
    createdAt: new Date(Date.UTC(2026, 10, 1) + Math.floor(random() * 30 * 86_400) * 1000).toISOString(),
  }))
}
