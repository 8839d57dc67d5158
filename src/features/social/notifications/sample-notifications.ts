/*
 * Holds fixed rows and detail texts to show in place of real notifications. The lists are keyed by
 * scope, and a scope without an entry gives undefined. Targets are plain names here, and nothing
 * in this code opens them.
 */
import type { NotificationScope } from '../inbox/inbox-texts'
import type { MessageRow } from './message-row'

/**
 * The title doubles as the id, so titles must differ within a list. Without a target the row has
 * no button, although its action still reads "查看".
 */
const row = (avatar: string, title: string, detail: string, target = '', action = '查看'): MessageRow => ({
  id: title,
  avatar,
  title,
  detail,
  target,
  action,
  time: '',
  unreadCount: 0,
})

/**
 * The same array serves two scopes below, so a change here shows in both.
 */
const SYSTEM = [
  row('审', '故事已通过审核', '《雨停之前别回头》已经发布', 'novel-detail'),
  row('演', '参演资料需要补充', '请换一张正面、不戴眼镜的照片', 'cast-reupload-detail'),
  row('系', '欢迎来到 Tavlo', '写下第一个故事，或者先看一部别人的'),
]

/** What the lists show to those who build and test them. */
export const SAMPLE_NOTIFICATIONS: Readonly<Partial<Record<NotificationScope, readonly MessageRow[]>>> = {
  all: SYSTEM,
  'system-inbox': SYSTEM,
  earnings: [
    row('广', '流量广告收益', '昨日收益 12.80 元，已计入余额'),
    row('提', '提现成功', '200.00 元已到账，请留意银行通知'),
    row('审', '提现审核中', '预计两个工作日内完成'),
    row('赏', '收到赞助', '小满不加糖赞助了《他在楼下卖早餐》', 'drama-detail'),
  ],
  support: [
    row('服', '客服回复了你', '你反馈的播放问题已经解决'),
    row('举', '举报已处理', '感谢你一起维护这里的氛围'),
    row('邀', '邀请好友参演', '给新的宣发视频找一位主角', 'role-invite', '去邀请'),
    row('选', '有人想参演', '三位朋友提交了参演资料', 'cast-review', '去审核'),
    row('待', '参演资料待审核', '作者会尽快查看你的照片', 'cast-pending-detail'),
    row('宣', '宣发视频已生成', '可以分享给大家了', 'promo-share-center', '去分享'),
    row('首', '首映礼准备开始', '提前十分钟入场，灯会慢慢暗下来', 'conference-pre-ad'),
  ],
  interaction: [
    row('赞', '收到点赞', '苏野赞了你的故事', 'novel-detail'),
    row('评', '收到评论', '陈默：雨声配得太好了', 'player'),
    row('关', '新增关注', '阿诺关注了你', 'user-profile'),
    row('友', '新的好友', '和林晚打个招呼吧', 'add-friend-friends'),
  ],
}

/**
 * Shared by both detail samples. Their primary and secondary pairs hold the button's label first
 * and its target second.
 */
const FACTS = [
  { label: '消息类型', value: '系统消息' },
  { label: '关联内容', value: '可查看' },
  { label: '发送时间', value: '今天 09:05' },
  { label: '处理状态', value: '待处理' },
]

/** The same for the pages of one notification. */
export const SAMPLE_DETAILS = {
  system: {
    badge: '系统消息',
    heading: '宣发视频已生成',
    description: '可以分享给大家，也可以邀请朋友参演。',
    facts: FACTS,
    primary: ['去分享', 'promo-share-center'],
    secondary: ['邀请参演', 'role-invite'],
  },
  interaction: {
    badge: '互动消息',
    heading: '苏野邀请你参加首映礼',
    description: '灯暗下来以前，先去大厅坐坐。',
    facts: FACTS,
    primary: ['查看首映礼', 'conference-pre-ad'],
    secondary: ['查看主页', 'user-profile'],
  },
} as const
