import type { PromoFirstAssets } from '../../creations/creation-record'

/** The first pictures are drawn by themselves, and the assets are shown once those to be confirmed are there. */
export function areFirstAssetsAwaited(first: PromoFirstAssets | undefined): boolean {
  if (!first) return false
  const { confirmation, state, items } = first
  if (confirmation !== undefined) return confirmation === null || confirmation.ready < confirmation.total
  return (
    state === 'preparing' &&
    items.every(
      (item) =>
        (item.state === 'queued' || item.state === 'generating') &&
        item.issue_code !== 'dependency_confirmation_required',
    )
  )
}

export const areFirstAssetsPending = (first: PromoFirstAssets | undefined): boolean =>
  first?.state === 'waiting_requirements' || first?.state === 'preparing'

const BLOCKED_BECAUSE: Readonly<Record<string, string | undefined>> = {
  budget_limited: '已达本次出图额度',
  person_source_required: '需要补齐人物参考图',
  dependency_confirmation_required: '正在等前置资产',
}

export interface FirstAssetsStatus {
  text: string
  /** Nothing goes on by itself. */
  isStalled: boolean
}

/** How far the pictures are that wait to be confirmed. Null when there is nothing to say. */
export function describeFirstAssets(first: PromoFirstAssets | undefined): FirstAssetsStatus | null {
  if (!first || first.confirmation === undefined) return null
  const { confirmation: summary, state } = first
  if (!areFirstAssetsAwaited(first)) return summary?.total ? { text: '正在读取待确认图片', isStalled: false } : null
  if (state === 'stopped' || (state === 'needs_attention' && !summary)) {
    return { text: '待确认图片暂时无法准备', isStalled: true }
  }
  if (summary?.blocked) {
    const { display_name: name, issue_code: issue } = summary.blocked
    return { text: `${name}，${BLOCKED_BECAUSE[issue ?? ''] ?? '图片暂未准备好'}`, isStalled: true }
  }
  const count = summary ? `（${summary.ready}/${summary.total}）` : ''
  return { text: `正在准备待确认图片${count}`, isStalled: false }
}
