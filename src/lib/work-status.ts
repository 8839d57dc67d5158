/**
 * Turns the state of a work into what is shown: a tone for a label, and a badge, a status and a
 * subtitle for a version. The three label lists feed one lookup table, which `workStatusTone` asks
 * first for the whole label and then for its pieces. `describeWorkVersionStatus` picks its texts
 * by early returns, so the order of its checks decides which state wins.
 */
export type WorkStatusTone = 'success' | 'warning' | 'danger' | 'neutral'

/**
 * The lists enter the lookup table in the order success, warning, danger; a label standing in two
 * of them would get the tone of the later one.
 */
export const WORK_STATUS_SUCCESS_LABELS = [
  '已发布', '已正式发布', '已上架', '版本已确认', '素材已确认', '审核通过', '已审核通过', '预约成功', '首映中', '直播中',
  '首映礼进行中', '首映礼已结束', '已结束', '制作已完成', '专属音色已就绪', '已使用平台标准音色',
] // prettier-ignore

export const WORK_STATUS_WARNING_LABELS = [
  '未发布', '待发布', '待审核', '审核中', '故事审核中', '待确认', '版本待确认', '信息待确认', '生成中', '文稿生成中',
  '宣发视频生成中', '已生成', '助力中', '未完成', '定时发布', '首映礼已排期', '素材准备中', '素材待确认', '素材调整中',
  '制作准备中', '等待处理', '正在自动恢复', '故事规划中', '正在整理成稿', '审稿完善中', '正在完善文稿', '文稿创作中',
  '正在结束制作', '草稿', '草稿中', '未提交审核', '音色生成中', '音频准备中', '平台标准音色处理中', '部分降级', '转码中…',
] // prettier-ignore

export const WORK_STATUS_DANGER_LABELS = [
  '审核失败', '审核未通过', '审核驳回', '生成失败', '生成未成功', '转码失败', '已下架', '未成功', '已到期',
  '首映礼发起未成功', '已取消', '创作暂时中断', '制作暂时中断',
] // prettier-ignore

const TONES = new Map<string, WorkStatusTone>([
  ...WORK_STATUS_SUCCESS_LABELS.map((label) => [label, 'success'] as const),
  ...WORK_STATUS_WARNING_LABELS.map((label) => [label, 'warning'] as const),
  ...WORK_STATUS_DANGER_LABELS.map((label) => [label, 'danger'] as const),
])

/** A text of several states joined by "·" has the tone of the worst one. */
export function workStatusTone(label: string): WorkStatusTone {
  const text = label.trim()
  const tone = TONES.get(text)
  if (tone) return tone
  const pieces = text.split(/\s*·\s*/)
  // Ends the recursion: a label without "·" that the table doesn't know can't be split further.
  if (pieces.length < 2) return 'neutral'
  const tones = pieces.map(workStatusTone)
  if (tones.includes('danger')) return 'danger'
  if (tones.includes('warning')) return 'warning'
  // One unknown piece is enough for neutral: "已发布 · 第三季" gives success and neutral, so not every
  // piece is a success.
  return tones.every((one) => one === 'success') ? 'success' : 'neutral'
}

export interface WorkVersion {
  confirmed: boolean
  reviewState: string
  published: boolean
  chapterCount: number
  canProduce?: boolean
}

export interface WorkVersionStatus {
  badge: string
  status: string
  subtitle: string
}

export function describeWorkVersionStatus(version: WorkVersion): WorkVersionStatus {
  const { confirmed, reviewState, published, canProduce = true } = version
  // A published version passes on even when it isn't confirmed, and is then described by whether
  // it can be produced.
  if (!confirmed && !published) {
    return { badge: '待确认', status: '版本待确认', subtitle: '版本确认后可一键生成宣发视频' }
  }
  if (reviewState === 'reviewing') {
    return { badge: '审核中', status: '故事审核中', subtitle: '故事已提交，请等待审核结果' }
  }
  if (reviewState === 'rejected') {
    return { badge: '审核失败', status: '审核失败', subtitle: '审核失败，可以选择重新审核' }
  }
  // The badge stays empty for an unpublished version in any other review state;
  // `statusBesideBadge` then returns the whole status.
  const badge = published ? '已发布' : reviewState === 'unsubmitted' ? '未发布' : ''
  const status = confirmed ? '版本已确认' : canProduce ? '可制作视频' : '暂不可制作'
  return { badge, status, subtitle: subtitleOf(version) }
}

/** What there is to say beside the badge; empty when that has said it. */
export const statusBesideBadge = ({ badge, status }: Pick<WorkVersionStatus, 'badge' | 'status'>): string =>
  badge && status.endsWith(badge) ? '' : status

function subtitleOf({ confirmed, published, reviewState, chapterCount, canProduce = true }: WorkVersion): string {
  // Comes before the chapter count, so an unsubmitted version without chapters is still told to
  // complete its story information.
  if (!published && reviewState === 'unsubmitted') return '完善故事信息后提交审核并发布'
  if (chapterCount <= 0) return '暂无章节'
  return `全${chapterCount}章${confirmed && canProduce ? ' · 可一键生成短片' : ''}`
}
