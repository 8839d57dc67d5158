/** The scene of the room in which an item is shown. */
export type ItemScene = 'opening-ceremony' | 'pre-ad' | 'live-viewer' | 'credits' | 'curtain'

interface ItemKind {
  /** In the program's list. */
  label: string
  scene: ItemScene
  /** Whether it has a film or a sound of its own. One that should have it, and hasn't, breaks the whole program. */
  media: 'always' | 'maybe' | 'never'
  /** Can be a part of one stream that holds a whole program. */
  isStitched: boolean
  /** Is held on a stage beside the film: an evening without a stage has no scene for it. */
  needsStage?: true
}

/** What an evening can consist of. The server may name kinds that this app doesn't know yet. */
const ITEM_KINDS: ReadonlyMap<string, ItemKind> = new Map(
  Object.entries<ItemKind>({
    opening_ad: { label: '开场广告', scene: 'pre-ad', media: 'always', isStitched: false },
    opening_ceremony: {
      label: '开场致辞',
      scene: 'opening-ceremony',
      media: 'never',
      isStitched: true,
      needsStage: true,
    },
    opening_voice: { label: '开场致辞', scene: 'live-viewer', media: 'always', isStitched: true },
    virtual_host: { label: '虚拟主持人', scene: 'live-viewer', media: 'always', isStitched: false },
    promo: { label: '宣传片', scene: 'live-viewer', media: 'always', isStitched: false },
    episode_clip: { label: '正片', scene: 'live-viewer', media: 'always', isStitched: true },
    interview_audio: { label: '采访音频', scene: 'live-viewer', media: 'always', isStitched: false },
    credits: { label: '片尾字幕', scene: 'credits', media: 'maybe', isStitched: true },
    curtain_voice: { label: '作者谢幕', scene: 'live-viewer', media: 'always', isStitched: true },
    curtain_call: { label: '作者谢幕', scene: 'curtain', media: 'never', isStitched: true },
  }),
)

export const itemLabelOf = (type: string): string => ITEM_KINDS.get(type)?.label ?? type
/** An item of a kind that this app doesn't know has to bring its film, too. */
export const itemMediaOf = (type: string): ItemKind['media'] => ITEM_KINDS.get(type)?.media ?? 'always'
/** Those that can have a film or a sound of their own. */
export const PLAYABLE_ITEM_TYPES: readonly string[] = [...ITEM_KINDS.keys()].filter(
  (type) => itemMediaOf(type) !== 'never',
)
export const isPlayableItem = (type: string): boolean => PLAYABLE_ITEM_TYPES.includes(type)
export const isStitchedItem = (type: string): boolean => ITEM_KINDS.get(type)?.isStitched === true

export function itemSceneOf(type: string, hasStage: boolean): ItemScene | null {
  const kind = ITEM_KINDS.get(type)
  return kind && (hasStage || !kind.needsStage) ? kind.scene : null
}
