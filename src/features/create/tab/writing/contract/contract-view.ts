import { formatPointCount } from '@/features/wallet/payments/money-texts'
import { buildContractCard, confirmedAssetRefs, type ContractCard } from '../../../chat/writing/contract-card'
import { readinessIssueText } from '../../../chat/writing/readiness'
import {
  isAssetConfirmed,
  isNativeDirectionProject,
  isReadinessAwaitingAssessment,
} from '../../../project/asset-reading'
import type { CreationProject } from '../../../project/creation-project'
import type { WritingOffer } from './offer-calls'

/** How far the story of an offer is; "offered" while nobody has said yes. */
export type OfferStanding = 'offered' | 'unverified' | 'running' | 'done' | 'failed' | 'unknown'

const STARTED_LABELS = {
  running: '已开始写故事',
  done: '故事已生成',
  failed: '本次写作已结束',
  unknown: '正在确认写作状态',
} as const

/** A contract whose yes nobody has heard back from. */
export const UNVERIFIED = {
  subtitle: '批准结果尚未核实，请先核对原请求或“我的故事”，不要重复确认。',
  confirmDisabled: true,
  confirmLabel: '正在核对本次写作',
} as const satisfies Partial<ContractCard>

/** Names an offer that was put away. Another one for the same story is shown again. */
const contractDismissKey = ({ nativeHandoffId, offerId, assetSnapshotDigest }: WritingOffer): string =>
  `native-writing:${nativeHandoffId}:${offerId}:${assetSnapshotDigest}`

export function offerCostHint({ maximumPoints, billingVersion, billingMode }: WritingOffer): string {
  const points = `${formatPointCount(maximumPoints)} 积分`
  const isPerCharacter = billingVersion === 'output_char_v1' && billingMode === 'per_unit'
  return isPerCharacter ? `预冻结 ${points}；最终按正文实际字数结算，多退少补，余额可为负` : `最高 ${points}`
}

interface Place {
  ownerId: string
  storyId: string
  isInTalk(chatId: string): boolean
}

/** The offer's card, but only for what its teller has confirmed and still sees. */
export function offeredContractCard(
  offer: WritingOffer | null,
  project: CreationProject | null,
  { ownerId, storyId, isInTalk }: Place,
  standing: OfferStanding,
): ContractCard | null {
  const isShown = offer?.storyId === storyId && ['awaiting_approval', 'approved'].includes(offer.status)
  if (!isShown || !project || !isNativeDirectionProject(project) || !confirmedAssetRefs(project)) return null
  const isOwn = project.ownerUserId === ownerId && isInTalk(project.sessionId) && project.storyId === storyId
  if (!isOwn || project.version !== offer.projectVersion) return null
  const card = buildContractCard(project, { costHint: offerCostHint(offer) })
  return card && { ...card, fingerprint: contractDismissKey(offer), ...wordingOf(project, standing) }
}

function wordingOf(project: CreationProject, standing: OfferStanding): Partial<ContractCard> {
  const declaration = '将按以上内容开始写作；已确认的补充意见优先用于正文。'
  const rewrite = project.rewriteOf
    ? { title: '重写故事契约', subtitle: '沿用之前确认的故事要点和大纲，生成新的一版，原稿保留。' }
    : {}
  if (standing === 'offered') return { ...rewrite, declaration }
  if (standing === 'unverified') return { ...rewrite, declaration, ...UNVERIFIED }
  return {
    title: '故事契约已确认',
    subtitle: '可在下方查看本次故事的进度和结果。',
    declaration,
    confirmDisabled: true,
    confirmLabel: STARTED_LABELS[standing],
  }
}

/** Why there is no card yet, for a story that is led by the talk. */
export function offeredReadinessHint(
  project: CreationProject | null,
  notice: string,
  hasOffer: boolean,
): string | null {
  if (!project || !confirmedAssetRefs(project)) return null
  if (notice) return notice
  const isOpen = isReadinessAwaitingAssessment(project) || !project.readiness.ready
  return !hasOffer && isAssetConfirmed(project, 'outline') && isOpen ? readinessIssueText(project) : null
}
