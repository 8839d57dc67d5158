/*
 * Holds the people whom the local back end knows from the start, and the shape that every account
 * has. The sample people and the two strangers are separate lists, so that code can treat them
 * differently, and signInPeople joins them for sign-in. Both lookups at the end search the joined
 * list: hasSamples by user id, findSamplePerson by name. A person added to either list is
 * therefore found by both without further steps.
 */
import type { PortraitLook } from './portraits'

/** An account of the local back end. */
export interface Person {
  /**
   * Sessions and settings refer to a person by this id, so it has to be unique across both lists
   * and stay the same when name or phone change.
   */
  userId: string
  /**
   * A second id beside userId, nine digits in the samples. It is a string, so nothing should
   * calculate with it.
   */
  publicUserId: string
  /**
   * Sent to the app as displayName. People can edit it, so it is no key for an account.
   */
  name: string
  /**
   * Eleven digits without +86, the form in which the phone change stores a new number too. No two
   * accounts may share one. It is left out when people get their edited profile back.
   */
  phone: string
  /**
   * Set by itself and not worked out from the releases: zhouyi has one release and is still no
   * creator.
   */
  isCreator: boolean
  /**
   * Tells only that there is a password, not what it is. Like the phone, it is left out of the
   * edited profile's reply.
   */
  hasPassword: boolean
  /**
   * May be empty and may hold line breaks, as sangyu's does. An edit allows up to 300 characters.
   */
  bio: string
  /**
   * The samples use female, male and unspecified, but an edit takes any text of up to 20
   * characters, so code can't count on these three.
   */
  gender: string
  /**
   * Year, month and day as an ISO day, which can be compared as text. An empty string means that
   * none was given; the edit route turns null into that.
   */
  birthday: string
  /**
   * Names for display, from the widest area to the narrowest. Their number varies: chenmo has two
   * names but three codes, so the two fields can't be matched up by position.
   */
  region: string
  /**
   * From the widest area to the narrowest as well, and empty for somebody who has given no region.
   * An edit sets this and region separately, and nothing there compares the two.
   */
  regionCodes: string[]
  /**
   * Empty for somebody who has named no school. An edit takes up to eight entries.
   */
  education: { stage: string; schoolName: string }[]
  /**
   * An edit allows six at most, all different, each of up to 12 characters.
   */
  tags: string[]
  /**
   * For the samples these are written down and not counted from any lists, so they needn't agree
   * with what a world really holds. Editing a profile leaves them alone.
   */
  stats: { followingCount: number; followerCount: number; likeCount: number; releaseCount: number }
  /**
   * None of the sample entries sets this; their picture is described by look. An uploaded avatar
   * puts its URL here.
   */
  avatarUrl?: string
}

/**
 * Adds what only people known from the start need. The lists are readonly, but the fields of their
 * entries aren't, and routes such as the phone change write into the account they get.
 */
export interface SamplePerson extends Person {
  /** What `?as=` calls them. */
  signInName: string
  /** Null for somebody without a picture. */
  look: PortraitLook | null
}

/** Ids, numbers and phones never change, so that links and stored sign-ins outlive a restart. */
export const samplePeople: readonly SamplePerson[] = [
  {
    signInName: 'linwan',
    userId: '6f1d2c3e-8a41-4b7c-9d20-5e1f0a7b3c01',
    publicUserId: '218604913',
    name: '林晚',
    phone: '13800010001',
    isCreator: true,
    hasPassword: true,
    bio: '白天在书店理书，晚上写雨里的故事。第三部短剧正在写结局，猜猜谁先回头？',
    gender: 'female',
    birthday: '1996-11-08',
    region: '浙江省 / 杭州市 / 西湖区',
    regionCodes: ['330000', '330100', '330106'],
    education: [{ stage: 'university', schoolName: '江城大学' }],
    tags: ['都市', '慢热', '下雨天'],
    stats: { followingCount: 128, followerCount: 36420, likeCount: 518300, releaseCount: 7 },
    look: {
      hair: 'sideComed',
      rearHair: 'longWavy',
      clothes: 'turtleNeck',
      face: 'smile',
      colors: ['2c1b18', 'e8e9e6'],
      sky: ['f6c9b8', '8f7bd6'],
    },
  },
  {
    signInName: 'chenmo',
    userId: '6f1d2c3e-8a41-4b7c-9d20-5e1f0a7b3c02',
    publicUserId: '305517728',
    name: '陈默',
    phone: '13800010002',
    isCreator: true,
    hasPassword: true,
    bio: '前刑警，现编剧。悬疑剧里的每一把钥匙，都真的能打开一扇门。',
    gender: 'male',
    birthday: '1985-03-21',
    region: '重庆市 / 渝中区',
    regionCodes: ['500000', '500100', '500103'],
    education: [{ stage: 'university', schoolName: '山城政法学院' }],
    tags: ['悬疑', '反转', '山城'],
    stats: { followingCount: 41, followerCount: 89210, likeCount: 1204000, releaseCount: 12 },
    look: {
      hair: 'undercut',
      beard: 'chin',
      clothes: 'openJacket',
      face: 'calm',
      colors: ['2c1b18', '545454'],
      sky: ['5f7fa8', '1f2a4a'],
    },
  },
  {
    signInName: 'xiaoman',
    userId: '6f1d2c3e-8a41-4b7c-9d20-5e1f0a7b3c03',
    publicUserId: '442090165',
    name: '小满不加糖',
    phone: '13800010003',
    isCreator: false,
    hasPassword: false,
    bio: '追剧比上班准时。弹幕护卫队队长，甜剧只看大结局在一起的！',
    gender: 'female',
    birthday: '2001-05-21',
    region: '四川省 / 成都市 / 锦江区',
    regionCodes: ['510000', '510100', '510104'],
    education: [{ stage: 'university', schoolName: '锦里师范学院' }],
    tags: ['甜宠', '弹幕', '火锅'],
    stats: { followingCount: 862, followerCount: 1304, likeCount: 9120, releaseCount: 0 },
    look: { hair: 'bun', clothes: 'tShirt', face: 'laugh', colors: ['724133', 'ec4899'], sky: ['ffe29a', 'ff9a8b'] },
  },
  {
    signInName: 'heqingshan',
    userId: '6f1d2c3e-8a41-4b7c-9d20-5e1f0a7b3c04',
    publicUserId: '517380246',
    name: '贺青山',
    phone: '13800010004',
    isCreator: true,
    hasPassword: true,
    bio: '六十七岁，退休语文老师。把村里四十年的事，一集一集讲给孙女听。',
    gender: 'male',
    birthday: '1959-09-10',
    region: '陕西省 / 延安市 / 宝塔区',
    regionCodes: ['610000', '610600', '610602'],
    education: [{ stage: 'university', schoolName: '塬上师范学校' }],
    tags: ['乡土', '家书', '老照片'],
    stats: { followingCount: 23, followerCount: 152800, likeCount: 2361000, releaseCount: 21 },
    look: {
      hair: 'sideComed',
      beard: 'moustacheTwirl',
      clothes: 'shirt',
      face: 'smile',
      colors: ['b9b9b9', '147f3c'],
      sky: ['f3d9a4', '7ba37b'],
    },
  },
  {
    signInName: 'suye',
    userId: '6f1d2c3e-8a41-4b7c-9d20-5e1f0a7b3c05',
    publicUserId: '630274891',
    name: '苏野',
    phone: '13800010005',
    isCreator: true,
    hasPassword: false,
    bio: '一台二手相机，一列夜车。拍过雪山、盐湖，和不肯露脸的摄影师自己。',
    gender: 'unspecified',
    birthday: '1993-12-30',
    region: '青海省 / 西宁市 / 城西区',
    regionCodes: ['630000', '630100', '630104'],
    education: [],
    tags: ['公路', '纪录', '夜车'],
    stats: { followingCount: 310, followerCount: 20750, likeCount: 187600, releaseCount: 4 },
    look: {
      hair: 'spiky',
      clothes: 'openJacket',
      face: 'wink',
      colors: ['a55728', 'eab308'],
      sky: ['9adbe8', '3a6ea5'],
    },
  },
  {
    signInName: 'tangli',
    userId: '6f1d2c3e-8a41-4b7c-9d20-5e1f0a7b3c06',
    publicUserId: '748126530',
    name: '唐梨',
    phone: '13800010006',
    isCreator: true,
    hasPassword: true,
    bio: '古装扮相爱好者，配音演员。你听过的那位冷面将军，其实是我。',
    gender: 'female',
    birthday: '1998-04-16',
    region: '河南省 / 洛阳市 / 老城区',
    regionCodes: ['410000', '410300', '410302'],
    education: [{ stage: 'university', schoolName: '东都传媒学院' }],
    tags: ['古风', '配音', '汉服'],
    stats: { followingCount: 205, followerCount: 67300, likeCount: 840900, releaseCount: 9 },
    look: {
      hair: 'bun',
      rearHair: 'longStraight',
      clothes: 'dress',
      face: 'calm',
      colors: ['2c1b18', 'b11f1f'],
      sky: ['f8d5d0', 'c05b6e'],
    },
  },
  {
    signInName: 'zhouyi',
    userId: '6f1d2c3e-8a41-4b7c-9d20-5e1f0a7b3c07',
    publicUserId: '859431077',
    name: '周一不上班',
    phone: '13800010007',
    isCreator: false,
    hasPassword: true,
    bio: '程序员，写代码也写科幻。最近在想：如果地铁会做梦，它会梦见哪一站？',
    gender: 'male',
    birthday: '1994-07-04',
    region: '广东省 / 深圳市 / 南山区',
    regionCodes: ['440000', '440300', '440305'],
    education: [{ stage: 'university', schoolName: '南湾理工学院' }],
    tags: ['科幻', '脑洞', '猫'],
    stats: { followingCount: 96, followerCount: 412, likeCount: 3087, releaseCount: 1 },
    look: {
      hair: 'spiky',
      clothes: 'turtleNeck',
      face: 'agape',
      colors: ['2c1b18', '0b3286'],
      sky: ['b7f0d8', '4c8dd6'],
    },
  },
  {
    signInName: 'anuo',
    userId: '6f1d2c3e-8a41-4b7c-9d20-5e1f0a7b3c08',
    publicUserId: '961258304',
    name: '阿诺',
    phone: '13800010008',
    isCreator: false,
    hasPassword: false,
    bio: '高考完的第一个夏天！想演一次反派，越坏越好。',
    gender: 'male',
    birthday: '2008-06-09',
    region: '云南省 / 大理白族自治州 / 大理市',
    regionCodes: ['530000', '532900', '532901'],
    education: [{ stage: 'high', schoolName: '苍山中学' }],
    tags: ['校园', '反派', '吉他'],
    stats: { followingCount: 57, followerCount: 38, likeCount: 214, releaseCount: 0 },
    look: {
      hair: 'undercut',
      clothes: 'tShirt',
      face: 'laugh',
      colors: ['724133', 'f97316'],
      sky: ['ffd3e0', '8ec5fc'],
    },
  },
  {
    signInName: 'guyun',
    userId: '6f1d2c3e-8a41-4b7c-9d20-5e1f0a7b3c09',
    publicUserId: '173940682',
    name: '顾云舒',
    phone: '13800010009',
    isCreator: true,
    hasPassword: true,
    bio: '儿科医生。值夜班的间隙，写给大人看的童话：月亮也会发烧，要多喝水。',
    gender: 'female',
    birthday: '1990-02-14',
    region: '上海市 / 黄浦区',
    regionCodes: ['310000', '310100', '310101'],
    education: [{ stage: 'university', schoolName: '沪滨医学院' }],
    tags: ['治愈', '童话', '夜班'],
    stats: { followingCount: 74, followerCount: 45180, likeCount: 702500, releaseCount: 6 },
    look: {
      hair: 'sideComed',
      rearHair: 'shoulderHigh',
      clothes: 'openJacket',
      face: 'smile',
      colors: ['2c1b18', '731ac3'],
      sky: ['d9d2ff', '6a74c9'],
    },
  },
]

/** Two whom the sample people don't know. One has made something in every state, the other nothing at all. */
export const strangers: readonly SamplePerson[] = [
  {
    signInName: 'sangyu',
    userId: '6f1d2c3e-8a41-4b7c-9d20-5e1f0a7b3f01',
    publicUserId: '284615307',
    name: '桑榆',
    phone: '13800050001',
    isCreator: true,
    hasPassword: true,
    bio: '在县文化馆管了三十年钥匙，听来的故事比钥匙还多。\n写得快，改得慢。',
    gender: 'female',
    birthday: '1968-10-23',
    region: '江西省 / 景德镇市 / 昌江区',
    regionCodes: ['360000', '360200', '360202'],
    education: [{ stage: 'university', schoolName: '昌江师范学院' }],
    tags: ['乡土', '手艺人', '群像'],
    stats: { followingCount: 64, followerCount: 12850, likeCount: 93400, releaseCount: 9 },
    look: {
      hair: 'bun',
      clothes: 'openJacket',
      face: 'smile',
      colors: ['b9b9b9', '0b3286'],
      sky: ['ffe5c4', 'd97757'],
    },
  },
  {
    signInName: 'chujian',
    userId: '6f1d2c3e-8a41-4b7c-9d20-5e1f0a7b3f02',
    publicUserId: '397206148',
    name: '初见',
    phone: '13800050002',
    isCreator: false,
    hasPassword: false,
    bio: '',
    gender: 'unspecified',
    birthday: '2000-01-01',
    region: '',
    regionCodes: [],
    education: [],
    tags: [],
    stats: { followingCount: 0, followerCount: 0, likeCount: 0, releaseCount: 0 },
    look: null,
  },
]

/** Whom one can sign in as. */
export const signInPeople: readonly SamplePerson[] = [...samplePeople, ...strangers]

/** Only they have things of their own when a world begins. Whoever else signs in has made, met and been told nothing yet. */
export const hasSamples = (userId: string): boolean => signInPeople.some((person) => person.userId === userId)

/**
 * The sign-in name is found in any case, so LinWan gives linwan, while the display name has to
 * match exactly. Strangers are found too. An unknown name gives undefined, which callers have to
 * handle: the closure tool then takes the text for a user id.
 */
export const findSamplePerson = (name: string): SamplePerson | undefined =>
  signInPeople.find((person) => person.signInName === name.toLowerCase() || person.name === name)
