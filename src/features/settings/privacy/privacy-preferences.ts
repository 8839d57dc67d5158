/*
 * Holds the privacy choices with their words, and the schema that the server's preferences have to
 * fit. Keys, key type and allowed values all derive from the one table, so a new option is added
 * only there. A new key needs a line in the schema, too.
 */
import * as v from 'valibot'
import { instant, wholeNumber } from '@/lib/decode'

/**
 * `value` is what is stored and sent; `label` and `hint` are only for reading.
 */
export interface PrivacyPreferenceOption {
  value: string
  label: string
  hint: string
}

/** What can be chosen, in the order of the page. `note` says what it doesn't change. */
export const PRIVACY_CHOICES = {
  profileVisibility: {
    label: '谁可以看我的主页',
    note: '不影响已公开发布的作品在广场中的展示。',
    options: [
      { value: 'everyone', label: '所有人', hint: '任何人可访问你的公开主页' },
      { value: 'friends', label: '仅好友', hint: '仅好友可查看你的主页内容' },
      { value: 'private', label: '仅自己', hint: '主页对他人隐藏' },
    ],
  },
  dmPermission: {
    label: '谁可以给我发私信',
    note: '你仍可主动给他人发私信。',
    options: [
      { value: 'everyone', label: '所有人', hint: '陌生人也可发私信，将进入消息请求' },
      { value: 'mutual_friends', label: '互关与好友', hint: '互相关注或好友可直接私信' },
      { value: 'friends', label: '仅好友', hint: '仅通过好友关系私信' },
      { value: 'off', label: '不允许任何人', hint: '关闭私信入口' },
    ],
  },
  followFansVisibility: {
    label: '关注与粉丝列表',
    note: '控制他人查看对应列表的范围，不影响你管理自己的关注和粉丝。',
    options: [
      { value: 'all', label: '全部公开', hint: '他人可查看你的关注与粉丝列表' },
      { value: 'following_only', label: '仅公开关注列表', hint: '仅关注列表公开，粉丝列表私密' },
      { value: 'fans_only', label: '仅公开粉丝列表', hint: '仅粉丝列表公开，关注列表私密' },
      { value: 'private', label: '全部私密', hint: '仅自己可见，他人无法点开列表' },
    ],
  },
  defaultWorkVisibility: {
    label: '作品默认可见',
    note: '单部作品仍可在发布页单独修改可见范围。',
    options: [
      { value: 'public', label: '公开', hint: '新作品默认所有人可见' },
      { value: 'friends', label: '仅好友', hint: '新作品默认仅好友可见' },
      { value: 'private', label: '仅自己', hint: '新作品默认私密，可在发布页再改' },
    ],
  },
} as const satisfies Record<string, { label: string; note: string; options: readonly PrivacyPreferenceOption[] }>

export type PrivacyPreferenceKey = keyof typeof PRIVACY_CHOICES
/**
 * `Object.keys` keeps the order in which the table is written, so moving an entry there moves it
 * here as well. The cast is needed because `Object.keys` gives plain strings.
 */
export const PRIVACY_PREFERENCE_KEYS = Object.keys(PRIVACY_CHOICES) as PrivacyPreferenceKey[]

/**
 * Only values from the table pass, after trimming: ' off ' is read as 'off' for `dmPermission`. A
 * value that isn't listed under its key makes the preferences as a whole unreadable.
 */
const choice = <Key extends PrivacyPreferenceKey>(key: Key) =>
  v.pipe(v.string(), v.trim(), v.picklist(PRIVACY_CHOICES[key].options.map(({ value }) => value)))

/**
 * Gives the type, and its entries to the loose schema below. Replies aren't decoded with this one:
 * `v.object` drops keys it doesn't name, and the next save would then send the preferences back
 * without them.
 */
const preferencesSchema = v.object({
  profileVisibility: choice('profileVisibility'),
  dmPermission: choice('dmPermission'),
  followFansVisibility: choice('followFansVisibility'),
  defaultWorkVisibility: choice('defaultWorkVisibility'),
  personalizedRecommendations: v.boolean(),
  /** Grows with each change, on any phone. */
  revision: wholeNumber,
  updatedAt: v.nullable(instant),
})
/**
 * Taken from the narrower schema, so keys that this version doesn't know travel along at run time
 * without showing in the type.
 */
export type PrivacyPreferences = Readonly<v.InferOutput<typeof preferencesSchema>>
/** The server takes them back only as a whole, so what this version doesn't know stays, too. */
export const privacyPreferencesSchema = v.looseObject(preferencesSchema.entries)
/** What somebody changes at once. */
export type PrivacyPatch = Partial<Omit<PrivacyPreferences, 'revision' | 'updatedAt'>>
