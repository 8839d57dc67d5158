/*
 * Turns the facts about a production whose assets can't be shown yet into a title, a text, a
 * spinner and at most one button. describePreparing picks one of two ways: waiting, when there is
 * no record, a recovery runs or the preparation is ready, and otherwise the status of the record.
 * Nothing is kept or fetched here. The button carries just the name of an action, which whoever
 * shows the view has to carry out.
 */
import type { PromoCreationRecord } from '../../creations/creation-record'
import { promoPreparationRetryLabel, promoPreparationStatus } from '../../creations/preparation'
import { areFirstAssetsAwaited, describeFirstAssets, type FirstAssetsStatus } from './first-assets'

export interface PreparationFacts {
  production: PromoCreationRecord | null
  /** A step of the preparation runs, or nobody knows how the last one ended. */
  isRunning: boolean
  hasFailed: boolean
  isPreparationPending: boolean
  isWorkbenchPending: boolean
  pageError: string
  isEntering: boolean
  isRecovering: boolean
  /** Reading the assets has failed, and nothing is going on that could still help. */
  canReload: boolean
  /** How far the props and scenes are that the server draws by itself. */
  objects: FirstAssetsStatus | null
}

export type PreparationAction = 'refresh' | 'settle' | 'admission' | 'retry-preparation'

export interface PreparationView {
  title: string
  text: string
  isWorking: boolean
  /** "reload" is a round button in the place of the spinner. */
  button: { action: PreparationAction | 'reload'; label: string; isRound?: boolean } | null
}

/** What the page says while the assets of a production can't be shown yet. */
export function describePreparing(facts: PreparationFacts): PreparationView {
  const { production, isRecovering } = facts
  const isReady = production !== null && promoPreparationStatus(production) === 'ready'
  // The test for a missing record also narrows the type, so describeStatus can rely on one. A
  // ready production goes the waiting way too, as its entry in TITLES is empty and would leave the
  // page without a title.
  return isRecovering || !production || isReady ? describeWaiting(facts) : describeStatus(facts, production)
}

const KEPT = '当前进度已保留，可以稍后重新检查'

function describeWaiting(facts: PreparationFacts): PreparationView {
  const { production, pageError, isRecovering, canReload, objects } = facts
  const first = production?.first_assets
  const status = describeFirstAssets(first)
  if (canReload) {
    // With a record, the title speaks of the images only if describeFirstAssets had something to
    // tell; without one, it is the page error. If that leaves nothing, the title falls back to the
    // general wording below, and the text adds that progress is kept.
    const title = production ? status && '待确认图片暂未读全，请重试' : pageError
    const unsaid = isRecovering ? '准备请求结果待核对' : '暂时无法读取制作状态'
    return {
      title: title || unsaid,
      text: title ? '' : KEPT,
      isWorking: false,
      button: { action: 'reload', label: '重新加载资产', isRound: true },
    }
  }
  // What the record tells of its first assets goes before the props and scenes. Whichever is told,
  // a stall swaps the spinner for a button.
  const told = status ?? objects
  const isStalled = told?.isStalled ?? false
  const usual = areFirstAssetsAwaited(first) ? '正在准备默认图片' : '视频所需资产正在整理中'
  return {
    title: told?.text ?? usual,
    text: told ? '' : '请稍作等待',
    isWorking: !isStalled,
    button: isStalled ? { action: 'refresh', label: '查看进度' } : null,
  }
}

const TITLES = {
  unavailable: '资产制作暂不可用',
  blocked: '资产整理暂时中断',
  unknown: '暂时无法确认资产准备状态',
  stopped: '本次制作已停止',
  preparing: '视频所需资产正在整理中',
  ready: '',
}

function describeStatus(facts: PreparationFacts, production: PromoCreationRecord): PreparationView {
  const { isRunning, hasFailed, pageError } = facts
  const status = promoPreparationStatus(production)
  const isQuiet = status !== 'preparing' || hasFailed
  // A running step spins whatever else is true, even beside an error text. Without one,
  // "preparing" spins only as long as nothing has failed: with hasFailed set, the spinner stops
  // and the refresh button appears, unless a more specific button applies.
  const isWorking = isRunning || (status === 'preparing' && !pageError && !hasFailed)
  return {
    title: titleOf(facts, production),
    text: pageError || (isQuiet ? KEPT : '可返回，稍后继续查看准备进度'),
    isWorking,
    button: buttonOf(facts, production, isWorking),
  }
}

function titleOf(facts: PreparationFacts, production: PromoCreationRecord): string {
  // The first match wins, so a running read hides an unconfirmed request, and that in turn hides a
  // failure.
  if (facts.isRunning) return '正在读取制作状态'
  if (facts.isPreparationPending) return '准备请求结果待核对'
  if (facts.pageError || facts.hasFailed) return '暂时无法读取制作状态'
  if (production.can_request_admission) return '可以开始准备故事资产'
  return TITLES[promoPreparationStatus(production)]
}

function buttonOf(facts: PreparationFacts, production: PromoCreationRecord, isWorking: boolean) {
  // An operation whose result is unknown has to be settled before a new one is offered, so this
  // comes before admission and retry. A pending workbench changes the button alone; titleOf
  // doesn't look at it.
  if (facts.isPreparationPending || facts.isWorkbenchPending) {
    return { action: 'settle', label: '核对原操作', isRound: true } as const
  }
  if (production.can_request_admission) return { action: 'admission', label: '开始准备' } as const
  if (production.assembly?.can_retry) {
    return { action: 'retry-preparation', label: promoPreparationRetryLabel(production) } as const
  }
  return isWorking ? null : ({ action: 'refresh', label: '重新检查' } as const)
}
