/*
 * Turns a table of names, bios, regions and optional traits into full sample people, and answers
 * whether a given person has a trait. Nearly everything else about them is worked out from their
 * place in the table, ids included. The trait lookup is built from the same places, so both stay
 * in step as long as neighbourhood maps the table one to one.
 */
import { lookOf } from '../audience'
import type { SamplePerson } from '../people'

/** How somebody differs from the others, who accept nearly everything. */
export type Trait =
  | 'hides-lists'
  | 'hides-card'
  | 'takes-no-requests'
  | 'takes-no-messages'
  | 'declines'
  | 'never-answers'
  | 'no-picture'

/** People whom one can get to know. */
const PEOPLE: readonly [name: string, bio: string, region: string, trait?: Trait][] = [
  ['巷口的裁缝', '三十年老手艺，给戏服钉过两千颗扣子。', '江苏省/苏州市'],
  ['一颗溏心蛋', '早餐店老板娘，五点半开始追剧。', '湖北省/武汉市'],
  ['🌵仙人掌也会开花', '慢热，但会开花。', '宁夏回族自治区/银川市'],
  ['风铃没有响', '', '福建省/厦门市'],
  ['隔壁班的陈同学', '话少，可以慢慢认识。', '四川省/成都市'],
  ['灯塔看守人', '岛上只有我和一只狗，信号时有时无。', '浙江省/舟山市', 'never-answers'],
  ['锁好门的人', '我的关注和粉丝只给自己看。', '天津市', 'hides-lists'],
  ['谢绝加好友', '看看剧就好，不聊天。', '北京市', 'takes-no-requests'],
  ['静音模式', '消息不回，弹幕常在。', '辽宁省/大连市', 'takes-no-messages'],
  ['名片丢了', '', '安徽省/合肥市', 'hides-card'],
  ['先考虑三天', '选择困难，好友申请也要考虑。', '山东省/青岛市', 'declines'],
  ['没有照片的小周', '头像还没想好。', '河北省/石家庄市', 'no-picture'],
  [
    '把名字写得很长很长很长的那位住在六楼的吉他老师',
    '教过四十七个学生，只有一个坚持到了《晴天》的副歌。',
    '贵州省/贵阳市',
  ],
  ['小镇邮差', '每天骑车三十公里，送别人的故事。', '江西省/上饶市'],
  ['拾光旧书店', '收旧书，也收书里夹着的车票。', '湖南省/长沙市'],
  ['夜班护士阿静', '凌晨三点的走廊，适合写鬼故事。', '广西壮族自治区/南宁市'],
  ['雨刮器', '网约车司机，听过最好的故事都在后座。', '重庆市'],
  ['第七排中间', '电影院领票员，最爱看散场时的脸。', '吉林省/长春市'],
  ['麦田捕梦人', '种麦子，也写诗，都看天吃饭。', '河南省/周口市'],
  ['阿婆的糖水铺', '孙子帮我注册的，他说这里有好戏看。', '广东省/潮州市'],
  ['木星来信', '天文系在读，寄过一封没有回音的信。', '江苏省/南京市'],
  ['煎饼要加两个蛋', '日更短评，偶尔说真话。', '山东省/济南市'],
  ['修船的老郑', '年轻时跑过远洋，故事比船多。', '海南省/三亚市'],
  ['半山观云', '民宿老板，云好的时候不接电话。', '云南省/丽江市'],
  ['纸飞机驾驶员', '幼儿园老师，每天被三十个导演指挥。', '四川省/绵阳市'],
  ['冬眠失败的熊', '东北人在南方，正在找暖气。', '黑龙江省/哈尔滨市'],
  ['留一盏灯', '消防员家属。愿每个夜晚都平安。', '山西省/太原市'],
  ['胶片味汽水', '拍照十年，只洗过三卷。', '上海市'],
  ['二胡拉得不错', '公园角落，每晚七点，不见不散。', '陕西省/西安市'],
  ['口袋里的海', '内陆长大，收集贝壳。', '甘肃省/兰州市'],
  ['三楼晾着蓝床单', '租客，写租房奇遇记，已搬家九次。', '浙江省/宁波市'],
  ['老槐树下', '村口情报站站长，消息比天气预报准。', '河北省/保定市'],
  ['鲸落在周四', '海洋馆讲解员，给白鲸讲过整季甜剧。', '山东省/烟台市'],
  ['卖伞的人等天晴', '生意看天，心情也看天。', '浙江省/杭州市'],
  ['明天一定更新', '写小说的，坑品见名字。', '湖北省/宜昌市'],
]

/**
 * Order matters: a new row in the middle moves everyone below it to another userId, phone and
 * look, while a row at the end leaves the others as they are.
 */
export const neighbourhood = PEOPLE.map(([name, bio, region], index): SamplePerson => {
  // The first row gets 01. The userId has room for exactly two digits, so a hundredth row would
  // make it longer than a UUID.
  const number = String(index + 1).padStart(2, '0')
  return {
    signInName: `neighbour${number}`,
    userId: `6f1d2c3e-8a41-4b7c-9d20-5e1f0a7b3e${number}`,
    publicUserId: `8164027${number}`,
    name,
    phone: `138000300${number}`,
    isCreator: false,
    hasPassword: false,
    bio,
    gender: index % 3 === 0 ? 'female' : index % 3 === 1 ? 'male' : 'unspecified',
    birthday: '1992-06-01',
    region,
    regionCodes: [],
    education: [],
    tags: [],
    stats: { followingCount: 0, followerCount: 0, likeCount: index * 17, releaseCount: 0 },
    // Others begin with the same faces.
    look: lookOf(index * 3 + 1),
  }
})

/**
 * Rows without a trait are kept with undefined. They and ids from outside the table therefore
 * answer false to hasTrait. A person can have one trait at most.
 */
const traits = new Map(neighbourhood.map(({ userId }, index) => [userId, PEOPLE[index]?.[3]]))

export const hasTrait = (userId: string, trait: Trait): boolean => traits.get(userId) === trait
