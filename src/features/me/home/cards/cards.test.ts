/*
 * Covers the cards of a person's own stories, videos and premieres, and the number format they
 * use. Shared samples are changed one property at a time, so each case shows what that property
 * alone decides. Tables of cases check the texts, either from the describing functions directly or
 * from a mounted card; the remaining tests tap the cards and look at the events.
 */
import { mount } from '@vue/test-utils'
import { describe, expect, it } from 'vitest'
import type { MineStoryItem } from '@/features/create/works/mine-stories'
import type { WorkItem } from '@/features/create/works/work-item'
import type { MyPremiereItem } from '@/features/launch/apply/my-premieres'
import { formatMineCount } from './mine-card-texts'
import { describeDramaCard } from './drama-card'
import MineHomeDramaCard from './MineHomeDramaCard.vue'
import MineHomePremiereCard from './MineHomePremiereCard.vue'
import MineHomeStoryCard from './MineHomeStoryCard.vue'
import { describePremiere, premiereTitle, supportPercent } from './premiere-card'

/**
 * The counts lie on both sides of the limit for shortening: 9999 stays whole and 12,345 becomes
 * '1.2w'. One tag is blank.
 */
const base = {
  title: '雨夜',
  summary: '',
  tags: ['悬疑', ' '],
  visibility: 'public',
  releasePreset: null,
  itemCount: 12,
  coverUrl: null,
  coverMediaId: null,
  publishedReleaseId: null,
  publishedVersionId: null,
  publishedAt: null,
  stats: { likeCount: 9999, viewCount: 0, playCount: 12_345 },
}
const story: MineStoryItem = {
  ...base,
  assetId: 'story-1',
  kind: 'novel',
  reviewState: 'unsubmitted',
  confirmedVersionId: 'v1',
}
const drama: WorkItem = {
  ...base,
  assetId: 'drama-1',
  kind: 'drama',
  reviewState: 'not-submitted',
  coverSource: '',
  draftSequence: 1,
  coverCandidateUrl: null,
  coverCandidateMediaId: null,
  openSubmission: null,
  releaseMode: null,
  premiereEligibility: null,
}
/**
 * The numbers agree with each other: 12 of 30 supporters leave 18, and make 40 percent.
 */
const premiere: MyPremiereItem = {
  id: 'p1',
  dramaId: 'drama-1',
  dramaTitle: '雨夜',
  status: 'booking',
  slotLabel: '',
  deadlineAt: '',
  assistCount: 12,
  threshold: 30,
  remain: 18,
  cancelReason: null,
  watchReserveCount: null,
}
const online = {
  releaseId: 'r1',
  versionId: 'v1',
  revision: 1,
  title: null,
  intro: null,
  coverUrl: null,
  coverMediaId: null,
  publishedAt: null,
  coverSource: null,
  tags: [],
}
const capabilities = {
  canEdit: false,
  canSubmit: false,
  canRestore: false,
  canDelist: true,
  canPremiere: false,
  canPublish: false,
}
/**
 * Only the preset varies. It is typed as a plain string so that a word nobody knows, such as
 * 'vip', can be tried. The `visibility` of the sample stays 'public', so a scope for friends can
 * only come from the preset.
 */
const publishedAs = (preset: string): Partial<WorkItem> => ({
  workStatus: 'published',
  publishedReleaseId: 'r1',
  publication: {
    schemaVersion: 1,
    revision: 1,
    workStatus: 'published',
    firstPublishedAt: null,
    currentApproved: null,
    candidate: null,
    delistKind: 'none',
    delistReason: null,
    suppressionRevision: 0,
    hasUnsubmittedChanges: false,
    online: { ...online, preset },
    capabilities,
  },
})
const eligible = { state: 'eligible', eligible: true, hasActivePremiere: false, directPublishScheduled: false } as const
/**
 * Differs from `eligible` in that a direct publication is already planned, so the card offers a
 * look at the work instead of publishing it.
 */
const locked = { ...eligible, state: 'release_mode_locked', eligible: false, directPublishScheduled: true } as const
const submission = { submissionId: 's1', versionId: 'v1', state: 'queued', decision: null }

it('shortens large numbers', () => {
  // 99,960 is 9.996 times ten thousand and rounds up to '10w', without a decimal. 3.9 is cut to 3.
  // Negative numbers, NaN and the text '7' all give 0.
  const counts = [9999, 10_000, 12_345, 99_960, 3.9, -4, Number.NaN, '7']
  expect(counts.map(formatMineCount)).toEqual(['9999', '1w', '1.2w', '10w', '3', '0', '0', '0'])
})

describe('a story', () => {
  // The review comes before the publication: a story with a release that is being reviewed again
  // shows the review. Twelve chapters are counted in the text, while zero has a wording of its
  // own.
  it.each<[string, Partial<MineStoryItem>, string[]]>([
    [
      'is being reviewed again while it is online',
      { reviewState: 'reviewing', publishedReleaseId: 'r1' },
      ['审核中', '故事已提交，请等待审核结果'],
    ],
    ['was refused', { reviewState: 'rejected' }, ['审核失败', '审核失败，可以选择重新审核']],
    [
      'is online',
      { reviewState: 'published', publishedReleaseId: 'r1', publishedAt: new Date(2025, 5, 21, 20).toISOString() },
      ['已发布', '版本已确认', '全12章 · 可一键生成短片', '2025年06月21日 20:00'],
    ],
    ['has no chapters', { reviewState: 'published', publishedReleaseId: 'r1', itemCount: 0 }, ['暂无章节']],
    ['was never submitted', {}, ['未发布', '版本已确认', '完善故事信息后提交审核并发布']],
  ])('%s', (_name, changes, texts) => {
    const shown = mount(MineHomeStoryCard, { props: { work: { ...story, ...changes } } }).text()
    // Only texts that are missing remain, so a failure names them.
    expect(texts.filter((text) => !shown.includes(text))).toEqual([])
    // The badge has said it.
    expect(shown).not.toContain('故事审核中')
  })

  it('offers only what can be made of it', async () => {
    const card = mount(MineHomeStoryCard, { props: { work: story } })
    // A function, so that the buttons are read anew after each change of props.
    const labels = () => card.findAll('.row-button').map((button) => button.text())
    expect(labels()).toEqual(['生宣发视频', '做成视频'])
    // An explicit null takes both offers away, unlike the sample, which leaves
    // `productionVersionId` out. A promo video already in progress still shows its button; once
    // that state is gone too, nothing is left.
    await card.setProps({ work: { ...story, productionVersionId: null }, promoState: 'progress' })
    expect(labels()).toEqual(['宣发生成中'])
    await card.setProps({ promoState: undefined })
    expect(labels()).toEqual([])
  })

  it('takes no second tap while somebody waits for its promo video', async () => {
    const card = mount(MineHomeStoryCard, { props: { work: story, promoPending: true } })
    await card.get('[aria-label="查询中… · 《雨夜》"]').trigger('click')
    // Undefined means that the event was never sent, not that it was sent without arguments.
    expect(card.emitted('promo')).toBeUndefined()
  })
})

describe('a video', () => {
  // Each case gives the status, the scope and, where there is one, the button. Only a work
  // published for everybody can be promoted; for friends, for an unknown preset or in private, the
  // button is there but disabled. Without a publication record, the scope comes from `visibility`.
  // A removed work has no button, even though its release is still known.
  it.each<[string, Partial<WorkItem>, [status: string, scope: string, action?: string]]>([
    ['removed', { visualStatus: 'removed', publishedReleaseId: 'r1' }, ['已下架', '已下架']],
    ['for everybody', publishedAs('public'), ['已发布', '公开发布', '我要上热门']],
    ['for friends', publishedAs('friends'), ['已发布', '好友可见', '我要上热门 (disabled)']],
    ['online in a way that is new', publishedAs('vip'), ['已发布', '发布范围待确认', '我要上热门 (disabled)']],
    [
      'known only by its release',
      { publishedReleaseId: 'r1', visibility: 'private' },
      ['已发布', '隐私', '我要上热门 (disabled)'],
    ],
    ['approved', { workStatus: 'draft', premiereEligibility: eligible }, ['审核通过', '待发布', '正式发布']],
    ['approved, not to be published now', { visualStatus: 'approved' }, ['审核通过', '待发布', '查看信息']],
    [
      'about to go online',
      { visualStatus: 'approved', premiereEligibility: locked },
      ['审核通过', '待发布', '查看信息'],
    ],
    ['refused', { workStatus: 'rejected' }, ['审核未通过', '审核未通过', '提交审核']],
    ['in a queue', { reviewState: 'pending', openSubmission: submission }, ['审核中', '审核中', '正式发布 (disabled)']],
    ['new', {}, ['未发布', '未发布', '提交审核']],
    ['in an unknown state', { reviewState: 'paused' }, ['状态待确认', '状态待确认', '查看信息']],
  ])('%s', (_name, changes, texts) => {
    const { status, scope, action } = describeDramaCard({ ...drama, ...changes })
    // Folds the disabled state into the label, so that one string tells both. Without an action
    // the list below has just two texts.
    const button = action && `${action.label}${action.disabled ? ' (disabled)' : ''}`
    expect([status, scope, ...(button ? [button] : [])]).toEqual(texts)
  })

  it('is played from its cover, and otherwise opened', async () => {
    // The published work sends `watch` from its cover and `hot` from its button. The unpublished
    // one then sends `detail` three times, as its cover, its submit button and its details button
    // all lead there.
    const card = mount(MineHomeDramaCard, { props: { work: { ...drama, ...publishedAs('public') } } })
    await card.get('[aria-label="播放视频《雨夜》"]').trigger('click')
    await card.get('[aria-label="为《雨夜》上热门"]').trigger('click')
    await card.setProps({ work: drama })
    await card.get('[aria-label="查看视频《雨夜》"]').trigger('click')
    await card.get('[aria-label="提交审核：《雨夜》"]').trigger('click')
    await card.get('[aria-label="查看《雨夜》详情"]').trigger('click')
    expect(card.emitted()).toMatchObject({ watch: [[]], hot: [[]], detail: [[], [], []] })
  })

  it('has counts only while somebody can see it', async () => {
    // Noon in UTC is expected as 20:00 on the card, which is eight hours ahead.
    const work = { ...drama, ...publishedAs('public'), publishedAt: '2025-06-21T12:00:00Z' }
    const card = mount(MineHomeDramaCard, { props: { work } })
    const labels = () => card.findAll('[role=img]').map((mark) => mark.attributes('aria-label'))
    expect(labels()).toEqual(['发布时间 2025年06月21日 20:00', '播放量 1.2w', '点赞量 9999', '评论数暂未提供'])
    // The publishing time is still set, but it isn't passed off as the time of removal. The counts
    // disappear as well.
    await card.setProps({ work: { ...work, visualStatus: 'removed' } })
    expect(labels()).toEqual(['下架时间暂未提供'])
    await card.setProps({ work: drama })
    expect(labels()).toEqual(['上传或生成完成时间暂未提供'])
  })
})

describe('a premiere', () => {
  // The one reason that reads as a failed attempt, '未成功'; a premiere cancelled for another reason
  // reads '已取消'.
  const unmet = 'assist_threshold_unmet'
  // Each expected line is the state, situation, date prefix, date, metric and action in that
  // order. A slot that is no timestamp, like '本周六晚', is shown as it stands, while an empty one or
  // '—' becomes '待确认'.
  it.each<[string, Partial<MyPremiereItem>, string]>([
    [
      'looks for support',
      { deadlineAt: '2025-06-21 20:00' },
      '助力中 截止日期前需满30人助力 截止时间 2025年06月21日 20:00 support 邀请好友助力',
    ],
    ['has no goal', { threshold: 0 }, '助力中 助力目标待确认 截止时间 待确认 support 邀请好友助力'],
    [
      'has its evening',
      { status: 'scheduled', slotLabel: '2025-06-21T12:00:00Z' },
      '预约成功 档期已锁定 档期 2025年06月21日 20:00 reservations 邀请好友观看',
    ],
    [
      'is on',
      { status: 'live', slotLabel: '2025-06-21T12:00:00Z' },
      '预约成功 档期已锁定 档期 2025年06月21日 20:00 reservations 进入放映厅',
    ],
    [
      'was missed',
      { status: 'cancelled', cancelReason: unmet, slotLabel: '本周六晚' },
      '未成功 可重新选择档期发起 已到期 本周六晚 support 重新申请首映礼',
    ],
    [
      'was called off',
      { status: 'cancelled', cancelReason: 'author', slotLabel: '—' },
      '已取消 可重新选择档期发起 档期 待确认 重新申请首映礼',
    ],
    ['is over', { status: 'ended' }, '已结束 档期已结束 档期 待确认'],
  ])('%s', (_name, changes, expected) => {
    const told = describePremiere({ ...premiere, ...changes })
    const texts = [told.state, told.situation, told.datePrefix, told.date, told.metric, told.action?.label]
    // Parts that are absent drop out before joining, so the ended premiere has neither a metric
    // nor an action in its line.
    expect(texts.filter(Boolean).join(' ')).toBe(expected)
  })

  it('never shows an id in place of a title', () => {
    // A title equal to the premiere's own id gives the general name. One equal to the video's id
    // is replaced by the video's title, trimmed. A real title stays, even without a video to
    // compare.
    const titles = [
      premiereTitle({ ...premiere, dramaTitle: 'p1' }, undefined),
      premiereTitle({ ...premiere, dramaTitle: 'drama-1' }, { ...drama, title: ' 雨夜 ' }),
      premiereTitle(premiere, undefined),
    ]
    expect(titles).toEqual(['首映作品', '雨夜', '雨夜'])
  })

  it('fills its bar as far as there is support', () => {
    // 12 of 30 is 40 percent. 45 of 30 would be 150 and is held at 100. A goal of 0 gives 0
    // instead of a division by zero.
    const percents = [{}, { assistCount: 45 }, { threshold: 0 }].map((one) => supportPercent({ ...premiere, ...one }))
    expect(percents).toEqual([40, 100, 0])
  })

  it('opens from everywhere but its button', async () => {
    const card = mount(MineHomePremiereCard, { props: { premiere } })
    // Two parts carry this label, hence two `open` events. The button adds no third, so its tap
    // doesn't also open the card.
    for (const part of card.findAll('[aria-label="查看《雨夜》首映礼详情"]')) await part.trigger('click')
    await card.get('[aria-label="邀请好友助力：《雨夜》"]').trigger('click')
    expect(card.emitted()).toMatchObject({ open: [[], []], action: [['invite-support']] })
  })
})
