/*
 * Assembles sample props for the promo asset stage and the asset form. Requirements, picture tiles
 * and stage facts are built by small helpers, then `props` and `persons` serve as bases that the
 * entries in `stages` spread and alter. On export each stage is wrapped in a `facts` prop, while
 * the form states are written out directly from `person` and `prop`.
 */
import { emptyAssetDraft } from '@/features/promo/wizard/asset-form/asset-draft'
import type { AssetStageFacts } from '@/features/promo/wizard/asset-stage/stage-facts'
import type { PromoOperation } from '@/features/promo/workbench/records/operation'
import type { PromoAssetTile } from '@/features/promo/workbench/tiles/asset-tile'
import type { PromoStageRequirement } from '@/features/promo/workbench/tiles/stage-requirement'
import { sampleOf } from '../screen-sample'
import { LONG_TITLE } from '../sample-works'

/**
 * Vite expands this glob while transforming the module, so the pattern has to be a literal.
 * `eager` with `?url` and the default import yields a plain map from path to URL, with no promises
 * to await.
 */
const pictures = import.meta.glob<string>('/service/promo/pictures/files/*-thumbnail.webp', {
  eager: true,
  query: '?url',
  import: 'default',
})
/**
 * The key must repeat the glob's path exactly. A name without a matching file gives an empty
 * string instead of undefined.
 */
const pictureOf = (name: string): string => pictures[`/service/promo/pictures/files/${name}-thumbnail.webp`] ?? ''

/**
 * One `id` fills `itemRef`, `entityRef` and `name` unless `more` overrides them, which suits props
 * and scenes that have a single form.
 */
const need = (id: string, kind: PromoStageRequirement['kind'], more: Partial<PromoStageRequirement> = {}) => ({
  itemRef: id,
  id,
  entityRef: id,
  kind,
  name: id,
  description: '',
  variant: '',
  required: true,
  separate: true,
  native: null,
  sourceIds: [],
  ...more,
})
/**
 * Separates a look from its character: `lin-young` and `lin-old` keep their own ids but share the
 * entity `lin`. The age is written both to `variant` and to the native constraint, so the two
 * agree.
 */
const look = (id: string, entityRef: string, name: string, age: string, character_intro: string) =>
  need(id, 'character', {
    entityRef,
    name,
    variant: age,
    native: {
      requirement_id: id,
      kind: 'character_look',
      entity_ref: entityRef,
      look_ref: null,
      character_intro,
      constraints: [{ key: 'age_stage', value: age, origin: 'source_fact' }],
      required: true,
      fulfillment_mode: 'exact_asset',
      embedded_in: null,
      dependencies: [],
    },
  })

const LIN = '二十四岁，夜班电台主持人。说话很轻，总在雨天把伞借给别人，自己淋雨回家。'
const requirements = [
  look('lin-young', 'lin', '林晚', '青年', LIN),
  look('lin-old', 'lin', '林晚', '老年', LIN),
  look('shen', 'shen', '沈舟', '中年', '摆渡人。等一个人等了三十年。'),
  need('umbrella', 'prop', {
    name: '道具·红色旧伞',
    description: '伞骨断过一根，用铜丝缠着。伞柄上刻着一个「晚」字。',
  }),
  need('letter', 'prop', { name: '没寄出的信', description: '信纸被雨打湿过，字迹晕开。', required: false }),
  need('station', 'scene', { name: '雨夜站台', description: '末班车已经开走，只剩一盏还亮着的灯。' }),
]

/**
 * The label takes the last character of the name, so `umbrella-3` becomes 旧伞3.
 */
const tile = (name: string, more: Partial<PromoAssetTile> = {}): PromoAssetTile => ({
  key: name,
  requirementId: 'umbrella',
  name: `旧伞${name.at(-1)}`,
  origin: 'library',
  state: 'ready',
  thumbnail: pictureOf(name),
  media: [],
  ...more,
})
const tiles = [1, 2, 3, 4].map((number) => tile(`umbrella-${number}`))
/**
 * Destructuring with a null default gives `PromoAssetTile | null`, which fits the choice fields
 * even if the list were empty.
 */
const [first = null] = tiles

/**
 * Tab 1 with the umbrella selected. Roles are confirmed by entity (`lin`, `shen`), but `coverage`
 * and `choices` are keyed by requirement id (`lin-young`, `lin-old`, `shen`). The umbrella has no
 * coverage entry yet; `chosen` adds it.
 */
const props: AssetStageFacts = {
  title: LONG_TITLE,
  tab: 1,
  itemRef: 'umbrella',
  furthestTab: 1,
  requirements,
  known: true,
  charactersPreparing: '',
  confirmedRoles: ['lin', 'shen'],
  choice: null,
  defaultChoice: null,
  defaultStatus: '',
  coverage: { 'lin-young': 'registered_bindable', 'lin-old': 'registered_bindable', shen: 'registered_bindable' },
  choices: { 'lin-young': tile('qinghe-young'), 'lin-old': tile('qinghe-old'), shen: tile('shenzhou-young') },
  cardConfirmation: null,
  confirmingChoice: null,
  tiles,
  listState: 'ready',
  more: false,
  moreState: null,
  objectImageNames: {},
  activeGeneration: null,
  status: '',
  loadError: '',
  previousAvailable: true,
}
/**
 * Moves the base to the first tab; `tab`, `itemRef` and `furthestTab` change together so that the
 * selected item is a character.
 */
const persons: AssetStageFacts = { ...props, tab: 0, itemRef: 'lin-young', furthestTab: 0, previousAvailable: false }
/**
 * The cast lets a single field stand for a whole operation, so code reading any other field of it
 * gets undefined.
 */
const drawing = { state: 'running' } as PromoOperation

/**
 * The type checks each entry as complete facts, which is why they all spread a base. `last` moves
 * to tab 2 with the scene item, and `optional` selects the letter, the one requirement with
 * `required: false`.
 */
const stages: Record<string, AssetStageFacts> = {
  persons,
  'persons open': { ...persons, coverage: {}, confirmedRoles: [], choices: {}, nextDisabled: true },
  person: { ...persons, itemRef: 'shen' },
  open: { ...props, nextDisabled: true },
  chosen: { ...props, choice: first, coverage: { ...props.coverage, umbrella: 'registered_bindable' } },
  default: { ...props, defaultChoice: first },
  drawing: { ...props, tiles: [], activeGeneration: drawing, nextDisabled: true },
  'list empty': { ...props, tiles: [], nextDisabled: true },
  'list loading': { ...props, tiles: [], listState: 'loading', nextDisabled: true },
  'list failed': { ...props, tiles: [], listState: 'failed', nextDisabled: true },
  'pictures failed': { ...props, tiles: tiles.map((one) => ({ ...one, thumbnail: '', thumbnailFailed: true })) },
  optional: { ...props, itemRef: 'letter' },
  last: { ...props, tab: 2, furthestTab: 2, itemRef: 'station', tiles: [], defaultStatus: '正在准备默认图片' },
  confirming: { ...props, cardConfirmation: 'pending', confirmingChoice: first },
  retry: { ...props, cardConfirmation: 'retry', confirmingChoice: first },
  handoff: { ...props, handoffPhase: 'confirming', choice: first },
  loading: { ...props, loading: true },
  failed: { ...persons, loadError: '资产制作数据暂不可用，请重新读取' },
  empty: { ...props, known: false, requirements: [], itemRef: null },
}

const photo = '/static/promo-creation/people/reference-face.webp'
/**
 * `emptyAssetDraft` returns a draft without this picture, so the reference is added after the
 * spread; the portrait and working states share the result.
 */
const withPhoto = { ...emptyAssetDraft('photo'), references: { face: photo } }
const person = {
  requirement: { id: 'lin-wan', kind: 'character', name: '林晚', description: LIN },
  draft: emptyAssetDraft('ai'),
  requiredPeriods: ['青年时期', '老年时期'],
  error: '',
} as const
const prop = {
  requirement: { id: 'umbrella', kind: 'prop', name: '道具·红色旧伞', description: '伞骨断过一根，用铜丝缠着。' },
  draft: emptyAssetDraft('photo'),
  requiredPeriods: [],
  error: '',
} as const

/**
 * `Object.fromEntries` keeps the names and order of `stages`, so a new entry there becomes a state
 * without an edit here.
 */
export default {
  PromoAssetStage: sampleOf(() => import('@/features/promo/wizard/asset-stage/PromoAssetStage.vue'), {
    route: 'pages/trailer/promo-creation',
    states: Object.fromEntries(Object.entries(stages).map(([name, facts]) => [name, { facts }])),
  }),
  PromoAssetForm: sampleOf(() => import('@/features/promo/wizard/asset-form/PromoAssetForm.vue'), {
    route: 'pages/trailer/promo-creation',
    states: {
      person,
      portrait: { ...person, draft: withPhoto },
      prop,
      era: { ...prop, draft: { ...emptyAssetDraft('ai'), era: '民国' }, useOnSuccess: true },
      working: { ...person, draft: { ...withPhoto, authorized: true }, busy: true, generating: true },
      failed: { ...prop, retryGeneration: true, error: '生成未完成，请检查后重试' },
    },
  }),
}
