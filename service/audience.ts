/*
 * Adds a crowd of plain viewers to the sample people, so there are more names and faces to fill
 * lists with. A viewer's ids, phone number, counts and look all follow from the position in the
 * list of names, so they are the same after each start. A new name belongs at the end, or those
 * after it change their identity.
 */
import { samplePeople, type SamplePerson } from './people'
import type { PortraitLook } from './portraits'

/** People who only watch and talk. */
const NAMES = [
  '晚风和橘子',
  '山有木兮',
  '不吃香菜的鱼',
  '今天也要早睡',
  '老街修表匠',
  '阿澈',
  '周末去看海',
  '半糖加冰',
  '林间小鹿',
  '一只会飞的拖鞋',
  '沈星回',
  '豆豆妈',
  '北方有大雪',
  '追光的人',
  '栀子花开了没',
  '退休的船长',
  '小熊软糖',
  '阿远在路上',
  '南瓜粥',
  '蓝色收音机',
  '十二楼的猫',
  '青团子',
  '月亮邮递员',
  '程序员老李',
  '云朵贩卖机',
]

/**
 * The lists of looks have 7, 4, 5, 6 and 8 entries. As each wraps at its own length, a whole look
 * comes back only after 840 people.
 */
const HEADS: Choice<Pick<PortraitLook, 'hair' | 'rearHair' | 'beard'>> = [
  { hair: 'sideComed', rearHair: 'longStraight' },
  { hair: 'undercut' },
  { hair: 'bun' },
  { hair: 'spiky' },
  { hair: 'sideComed', rearHair: 'shoulderHigh' },
  { hair: 'undercut', beard: 'chin' },
  { hair: 'bun', rearHair: 'longWavy' },
]
const CLOTHES: Choice<PortraitLook['clothes']> = ['tShirt', 'openJacket', 'turtleNeck', 'shirt']
const FACES: Choice<PortraitLook['face']> = ['smile', 'laugh', 'calm', 'wink', 'agape']
const COLORS: Choice<PortraitLook['colors']> = [
  ['2c1b18', '147f3c'],
  ['724133', 'eab308'],
  ['a55728', '0b3286'],
  ['2c1b18', 'ec4899'],
  ['b9b9b9', '545454'],
  ['2c1b18', 'f97316'],
]
const SKIES: Choice<PortraitLook['sky']> = [
  ['ffe5c4', 'f3a683'],
  ['c9f0e8', '5aa9a3'],
  ['e2d6ff', '8c7ae6'],
  ['ffd6dd', 'e77f9a'],
  ['d2e7ff', '6c9bd2'],
  ['f5efc9', 'b8ad5b'],
  ['d9f2c4', '78a85a'],
  ['ffd9b8', 'd97757'],
]

/**
 * A tuple with at least one value, so that pick has a first one to fall back on.
 */
type Choice<Value> = readonly [Value, ...Value[]]

/**
 * Wraps around at the end: index 9 takes entry 2 of the seven heads and entry 1 of the eight
 * skies. The fallback is there for the type, as a whole index from 0 up finds a value.
 */
const pick = <Value>(values: Choice<Value>, index: number): Value => values[index % values.length] ?? values[0]

/** A face that nobody near them in the list has. */
export const lookOf = (index: number): PortraitLook => ({
  ...pick(HEADS, index),
  clothes: pick(CLOTHES, index),
  face: pick(FACES, index),
  colors: pick(COLORS, index),
  sky: pick(SKIES, index),
})

const audience = NAMES.map((name, index): SamplePerson => {
  // Two digits complete the twelve of the last group in the user id and the eleven of the phone
  // number. That holds for up to 99 names.
  const number = String(index + 1).padStart(2, '0')
  return {
    signInName: `viewer${number}`,
    userId: `6f1d2c3e-8a41-4b7c-9d20-5e1f0a7b3d${number}`,
    publicUserId: `9073516${number}`,
    name,
    phone: `138000200${number}`,
    isCreator: false,
    hasPassword: false,
    bio: '',
    gender: 'unspecified',
    birthday: '1995-01-01',
    region: '',
    regionCodes: [],
    education: [],
    tags: [],
    stats: { followingCount: 20 + index * 3, followerCount: index, likeCount: index * 11, releaseCount: 0 },
    look: lookOf(index),
  }
})

/**
 * The audience comes after the sample people, whose positions thus don't depend on it.
 */
export const everybody: readonly SamplePerson[] = [...samplePeople, ...audience]
