/*
 * Provides the personal library's catalogue and form with sample data. Asset rows are generated
 * from a list of names, and pictures, tab counts and tag terms are derived by position in their
 * lists. `catalog` and `form` are the complete bases, `nothing` is the catalogue without rows or
 * counts, and the states override single fields of these.
 */
import { LIBRARY_ASSET_KINDS, type LibraryAsset } from '@/features/me/library/library-records'
import { thumbnailKeyOf } from '@/features/me/library/use-library-thumbnails'
import { LONG_NAME } from '../sample-works'
import { sampleOf } from '../screen-sample'

const NAMES = ['外婆的红伞', LONG_NAME, '停在三点的座钟', '没寄出的信', '灯笼', '阁楼上的手风琴', '船票', '竹笛']
/**
 * Position decides the condition of a row: 0 to 4 are ordinary, 5 has no current version, 6 is
 * archived and 7 is disabled. Reordering `NAMES` changes which name gets which condition.
 */
const rows = NAMES.map((name, place): LibraryAsset => {
  const isPlain = place < 5
  return {
    id: `prop-${place}`,
    kind: 'prop',
    display_name: name,
    revision: '1',
    tag_ids: [],
    current_version_id: place === 5 ? null : 'v1',
    status: { archived: !isPlain && place === 6, disabled: place === 7, can_create_new_use: false },
  }
})
const STILLS = ['rain', 'lake', 'stage', 'snow']
/**
 * The first four rows get a picture and the rest have no entry. Keys come from `thumbnailKeyOf`,
 * so they follow the rows if their fields change. `STILLS` needs at least as many names as rows
 * sliced here, or a path would contain `undefined`.
 */
const pictures = new Map(
  rows.slice(0, 4).map((row, place) => [thumbnailKeyOf(row), `/service/films/stills/${STILLS[place]}-cover-1.jpg`]),
)
/**
 * Counts are matched to kinds by position. A kind beyond the sixth gets `null`, meaning no count,
 * while the fourth keeps its real 0, because `??` replaces just null and undefined.
 */
const tabs = LIBRARY_ASSET_KINDS.map((kind, place) => ({ ...kind, count: [10, 10, 3, 0, 1114, 12][place] ?? null }))

const catalog = {
  tabs,
  kind: 'prop' as const,
  withArchived: false,
  start: 0,
  phase: 'ready' as const,
  end: 'more' as const,
  message: '',
  isSlow: false,
  rows,
  pictures,
  hasCountsFailed: false,
  isCounting: false,
  canWrite: true,
  hasPending: false,
  isRecoveryBlocked: false,
  openingId: null,
  deed: null,
} as const
const nothing = { ...catalog, rows: [], end: null, tabs: tabs.map((tab) => ({ ...tab, count: null })) }

const TERMS = ['民国', '八十年代', '深秋', '落雪', '雨中', '渡口', '书店', '信物', '思念', '木头', LONG_NAME]
const terms = TERMS.map((label, place) => ({ id: `t${place}`, dimension: '标签', label }))
/**
 * `t2` and `t4` are the third and fifth terms, 深秋 and 雨中. `old` matches none of the ids `t0` to
 * `t10`, so it is a chosen tag that has no label among the loaded terms.
 */
const form = {
  kindLabel: '道具',
  isNew: false,
  name: '外婆的红伞',
  tagIds: ['t2', 't4', 'old'],
  terms,
  deed: null,
  areTermsLoaded: true,
  areTermsLoading: false,
  termsMessage: '',
  hasMoreTerms: true,
  isReadOnly: false,
  isConflicted: false,
  hasPending: false,
  isRecoveryBlocked: false,
  canWrite: true,
  canSave: true,
} as const

/**
 * `waiting` and `blocked` keep the full rows and put a message beside them, whereas `failed` has
 * the message alone. The form's `failed` state also keeps its name and tags while saving is off.
 */
export default {
  PersonalLibraryScreen: sampleOf(() => import('@/features/me/library/PersonalLibraryScreen.vue'), {
    route: 'pages/me/my-assets',
    shell: { bodyMode: 'overlay' },
    states: { 'signed out': { owner: '' } },
  }),
  LibraryCatalogScreen: sampleOf(() => import('@/features/me/library/LibraryCatalogScreen.vue'), {
    route: 'pages/me/my-assets',
    shell: { bodyMode: 'overlay' },
    states: {
      full: catalog,
      loading: { ...nothing, phase: 'loading', isSlow: true, canWrite: false },
      failed: { ...nothing, phase: 'failed', message: '网络连接失败，请重试' },
      empty: { ...nothing, phase: 'empty', kind: 'age_character' },
      waiting: { ...catalog, hasPending: true, hasCountsFailed: true, end: 'old', message: '读取超时，请重试' },
      blocked: { ...catalog, isRecoveryBlocked: true, end: 'failed', message: '读取超时，请重试' },
    },
  }),
  LibraryFormScreen: sampleOf(() => import('@/features/me/library/LibraryFormScreen.vue'), {
    route: 'pages/me/my-assets',
    shell: { bodyMode: 'overlay' },
    states: {
      full: form,
      new: { ...form, isNew: true, kindLabel: '年龄衍生人物', name: '', tagIds: [], canSave: false },
      loading: { ...form, terms: [], areTermsLoaded: false, areTermsLoading: true, canSave: false },
      failed: { ...form, isConflicted: true, canWrite: false, canSave: false, termsMessage: '读取超时，请重试' },
      archived: { ...form, isReadOnly: true },
    },
  }),
}
