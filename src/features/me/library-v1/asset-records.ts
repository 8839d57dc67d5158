import { formatLocalTime } from '@/lib/date-time'
import { randomBase36 } from '@/platform/random'

export const ASSET_KINDS = [
  { id: 'character', label: '人物' },
  { id: 'prop', label: '道具' },
  { id: 'scene', label: '场景' },
] as const
export type AssetKind = (typeof ASSET_KINDS)[number]['id']

export const ASSET_PERIODS = [
  { id: 'child', label: '幼年' },
  { id: 'teen', label: '少年' },
  { id: 'youth', label: '青年' },
  { id: 'middle', label: '中年' },
  { id: 'elderly', label: '老年' },
] as const
export type AssetPeriod = (typeof ASSET_PERIODS)[number]['id']

/** The four photos of one person that a character is made of. */
export const CHARACTER_PHOTO_VIEWS = [
  { id: 'face', label: '清晰面部', hint: '五官清晰，无墨镜和大面积遮挡', pose: '正对镜头' },
  { id: 'front', label: '全身正面', hint: '正面站立，双臂自然下垂', pose: '完整全身' },
  { id: 'side', label: '全身侧面', hint: '身体侧向镜头，保持自然站姿', pose: '侧对镜头' },
  { id: 'back', label: '全身背面', hint: '背向镜头，完整露出头部和双脚', pose: '背对镜头' },
] as const

/** Props and scenes have one photo, the reference. */
export type AssetPhotoSlot = (typeof CHARACTER_PHOTO_VIEWS)[number]['id'] | 'reference'

export interface AssetMediaRef {
  mediaId: string
  /** A "data:" or "blob:" address, a file of this phone, or a picture of the app. */
  url: string
  /** "local-preview": only this phone has it. */
  origin: 'managed' | 'local-preview'
  mimeType?: string
  byteCount?: number
}

/** The newest drawing of an asset. */
export interface AssetGeneration {
  operationKey: string
  taskId: string | null
  state: 'queued' | 'running' | 'saving' | 'completed' | 'failed' | 'save_failed' | 'unknown'
  message?: string
  /** The only one that is drawn. */
  period?: AssetPeriod
}

/** What the server calls a catalogued asset. */
export interface AssetEngineRef {
  projectRef: string
  subjectRef: string
  assetRef: string
  assetVersionRef: string
  contentDigest: string
  catalogRevision: number
}

export interface AssetLibraryRecord {
  assetId: string
  /** Grows with every change. A write names the one that it was based on. */
  revision: number
  kind: AssetKind
  mode: 'ai' | 'photo' | 'unknown'
  name: string
  description: string
  createdAt: string
  updatedAt: string
  traits: readonly string[]
  periods: readonly AssetPeriod[]
  /** The age at which the photos show a character. */
  sourcePeriod: AssetPeriod | null
  sourcePhotos: Partial<Record<AssetPhotoSlot, AssetMediaRef>>
  authorization: boolean
  city: string
  year: string
  era: string
  /** A character's pictures. */
  variants: Partial<Record<AssetPeriod, AssetMediaRef>>
  /** The picture of a prop or a scene. */
  result: AssetMediaRef | null
  voice: AssetMediaRef | null
  generation: AssetGeneration | null
  readOnly?: boolean
  /** Stands in place of a picture that is missing. */
  previewMessage?: string
  engineRef: AssetEngineRef | null
}

export const assetKindLabel = (kind: AssetKind): string => ASSET_KINDS.find(({ id }) => id === kind)?.label ?? ''

const firstVariant = ({ variants }: AssetLibraryRecord): AssetMediaRef | undefined =>
  ASSET_PERIODS.map(({ id }) => variants[id]).find(Boolean)

export const assetCoverUrl = (asset: AssetLibraryRecord): string => (asset.result ?? firstVariant(asset))?.url ?? ''

const MODE_LABELS = { ai: 'AI生成', photo: '照片参考', unknown: '已入库' } as const
export const assetModeLabel = ({ mode }: AssetLibraryRecord): string => MODE_LABELS[mode]

const GENERATION_LABELS: Record<AssetGeneration['state'], string> = {
  queued: '排队中',
  running: '生成中',
  saving: '加入中',
  completed: '',
  failed: '生成失败',
  save_failed: '保存失败',
  unknown: '结果待确认',
}

export const generationStatusLabel = (generation: AssetGeneration | null): string =>
  generation ? GENERATION_LABELS[generation.state] : ''

export const isBeingDrawn = ({ generation }: AssetLibraryRecord): boolean =>
  generation !== null && ['queued', 'running', 'saving'].includes(generation.state)

/** Names one write, however often it is sent. */
export const createLibraryOperationKey = (): string => `library-${Date.now().toString(36)}-${randomBase36(10)}`

/** Local time as "2026-03-05 09:07". */
export const formatAssetTime = (instant: string): string => formatLocalTime(instant) ?? '—'
