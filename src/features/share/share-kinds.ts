interface ShareKind {
  /** On the head of its poster. */
  posterTitle: string
  /** Beside the poster's QR code. */
  scanHint: string
  /** The poster's own line; else the description of what is shared. */
  posterText?: string
  /** Recommends it behind its title. */
  recommendation?: string
  /** The picture is somebody's portrait. */
  isPerson?: true
}

const PREMIERE = { scanHint: '扫码查看首映礼' }
const PERSON = { posterTitle: '创作者名片', scanHint: '扫码查看个人主页', isPerson: true } as const

/** What can be shared, by the word that people read for it. `shareKindOf` adds what a row leaves out. */
const SHARE_KINDS = {
  故事: {
    scanHint: '扫码阅读完整故事',
    posterText: '把真实经历，写成值得分享的故事',
    recommendation: '真实故事，值得分享给你！',
  },
  视频: { posterText: '真实故事改编', recommendation: '真实故事改编视频，精彩推荐给你！' },
  宣发视频: { posterTitle: '宣发视频', posterText: '故事即将登场，邀你先睹为快。' },
  作品: {},
  名片: { ...PERSON, posterText: '用真实经历创作故事，也记录普通人的生活。' },
  主页: PERSON,
  采访邀请: { scanHint: '扫码参与采访' },
  参演邀请: { posterTitle: '参演邀请', scanHint: '扫码查看参演邀请' },
  App邀请: { scanHint: '扫码下载TavloApp' },
  首映礼: PREMIERE,
  首映礼直播: PREMIERE,
  首映邀请: PREMIERE,
  首映纪念: PREMIERE,
  首映礼纪念: { ...PREMIERE, posterTitle: '首映礼纪念' },
  好友代言: { posterTitle: '好友代言' },
  分享链接: { posterTitle: '分享链接' },
} satisfies Record<string, Partial<ShareKind>>

export type ShareKindLabel = keyof typeof SHARE_KINDS

export const shareKindOf = (label: ShareKindLabel): ShareKind => ({
  posterTitle: `${label}分享`,
  scanHint: '扫码观看完整视频',
  ...SHARE_KINDS[label],
})
