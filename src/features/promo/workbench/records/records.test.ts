/*
 * Tests the record decoders of the workbench and the mapping of failures to messages. Refusals are
 * mostly built by spreading a breach over a record that is accepted elsewhere, so that the data
 * error can be put down to that breach. The fixtures come from test-records, and the helpers here
 * add what several cases share, such as a running progress or a small picture.
 */
import { expect, it } from 'vitest'
import { DATA_ERROR_MESSAGE, toPromoWorkbenchError } from '../workbench-error'
import { decodePromoAssetUse, decodePromoUseView } from './asset-use'
import { decodePromoGenerationProgress } from './generation-progress'
import { decodePromoImagePayload, decodePromoPreview, decodePromoThumbnail } from './image-payload'
import { decodePromoPreparationSnapshot } from './preparation-snapshot'
import { digest, medium, requirement, useView, version, workspace } from './test-records'
import { decodePromoResumeEntry, decodePromoWorkspace } from './promo-workspace'

const readyCoverage = { ...workspace().coverage, state: 'ready', handoff: version('handoff-3') }
/**
 * Valid as it stands: 1 of 4 clips, no poster, and no reason, as 'running' demands. The rows
 * further down override just what they break.
 */
const progress = (more: object = {}) => ({
  handoff: version('handoff-3'),
  state: 'running',
  reason: null,
  videos: { total: 4, completed: 1 },
  posters: { total: 1, completed: 0 },
  ...more,
})

it('reads a workspace, and leaves out what it does not know', () => {
  const read = decodePromoWorkspace(workspace({ somethingNew: 1, video_prompts: null }))
  expect(read).toMatchObject({
    video_generation: { state: 'unknown' },
    capabilities: { confirm_new_and_save: false },
  })
  expect(read).not.toHaveProperty('somethingNew')
  // Progress is accepted only beside a ready coverage that names the same handoff, here
  // 'handoff-3' in both.
  const running = decodePromoWorkspace(workspace({ coverage: readyCoverage, generation_progress: progress() }))
  expect(running.generation_progress?.videos).toEqual({ total: 4, completed: 1 })
})

/**
 * Both looks name 'umbrella' as the one to confirm, so 'umbrella' links to itself as the rule on
 * links demands. Figure and kind agree, which leaves the age to decide.
 */
const look = (name: string, age: string) =>
  requirement(name, 'character_look', {
    entity_ref: 'grandma',
    confirmation_requirement_id: 'umbrella',
    constraints: [{ key: 'age', value: age, origin: 'source_fact' }],
  })

// 'lamp' gets a requirement but no coverage item, 'umbrella' twice gives one id for two entries,
// and '01' has a leading zero. A null catalog_revision fails because that field may be missing but
// not null.
it.each([
  ['a coverage item too few', { requirements: [...workspace().requirements, requirement('lamp')] }],
  ['a requirement twice', { requirements: [requirement('umbrella'), requirement('umbrella')] }],
  ['a link to another age', { requirements: [look('umbrella', '青年'), look('station', '老年')] }],
  ['another handoff revision', { handoff_input: { expected_handoff_revision: 2, selection_operations: ['one'] } }],
  ['a selection twice', { handoff_input: { expected_handoff_revision: 3, selection_operations: ['one', 'one'] } }],
  ['an asset of another revision', { selected_assets: [{ ...workspace().selected_assets[0], binding_revision: 1 }] }],
  ['prompts before the assets', { video_prompts: { state: 'pending', reference: null, group_count: 0 } }],
  ['a progress without a handoff', { generation_progress: progress() }],
  ['a revision that is no number', { catalog_revision: '01' }],
  ['a revision that is null', { catalog_revision: null }],
])('refuses a workspace with %s', (_, breach) => {
  expect(() => decodePromoWorkspace(workspace(breach))).toThrow(DATA_ERROR_MESSAGE)
})

it('takes one look for another of the same age', () => {
  const requirements = [look('umbrella', '青年'), look('station', '青年')]
  expect(decodePromoWorkspace(workspace({ requirements })).requirements).toHaveLength(2)
})

// The rows lean on the defaults: 'completed' with 4 of 4 clips still has 0 of 1 posters, 'blocked'
// keeps the null reason, 129 is one above the limit of 128, and the running cut meets 1 of 4
// clips.
it.each([
  ['of another handoff', { handoff: version('handoff-2') }],
  ['done without its poster', { state: 'completed', videos: { total: 4, completed: 4 } }],
  ['blocked for no reason', { state: 'blocked' }],
  ['with more clips than there can be', { videos: { total: 129, completed: 0 } }],
  ['with two posters', { posters: { total: 2, completed: 0 } }],
  ['cut before the clips are there', { editorial_stage: 'editing', editorial_state: 'running' }],
])('refuses a progress %s', (_, breach) => {
  expect(() => decodePromoGenerationProgress(progress(breach), version('handoff-3'))).toThrow(DATA_ERROR_MESSAGE)
})

it('resumes only what can go on', () => {
  // Leaves out progress and start, so the state and the automatic flag alone decide whether it can
  // go on.
  const entry = (state: string, isAutomatic: boolean) => ({
    coverage: { state: 'ready', handoff: version('handoff-3'), handoff_revision: 3 },
    video_generation: { state },
    capabilities: { confirm_new_and_save: true, automatic_asset_handoff: isAutomatic },
  })
  expect(decodePromoResumeEntry(entry('not_started', true)).coverage.handoff_revision).toBe(3)
  expect(() => decodePromoResumeEntry(entry('not_started', false))).toThrow(DATA_ERROR_MESSAGE)
})

const { subject } = useView()
const character = {
  name: '外婆',
  age_stage: '老年',
  identity_definition: '爱笑的老人',
  requirement_ids: ['umbrella'],
}
const ofAge = { purpose_version: 'promo-character-age-use.v1', character }

it.each([
  ['a character for a prop', { character }],
  ['a prop for a character', ofAge],
  ['two pictures in one role', { subject: { ...subject, media: [medium('main'), medium('main')] } }],
  ['a picture without a role', { subject: { ...subject, media: [medium()] } }],
  ['no picture', { subject: { ...subject, media: [] } }],
  ['no digest', { subject_digest: null }],
  ['a library asset to be saved again', { save_to_personal_library: true }],
  [
    'a relation to nothing',
    {
      subject: {
        ...subject,
        relations: [{ role: 'holds', asset_version_ref: 'lib-9', content_digest: digest('a') }],
      },
    },
  ],
])('refuses a view with %s', (_, breach) => {
  // Shows that the view is accepted without the breach, so the refusal below comes from the
  // breach.
  expect(decodePromoUseView(useView()).state).toBe('ready')
  expect(() => decodePromoUseView(useView(breach))).toThrow(DATA_ERROR_MESSAGE)
})

it('takes a use for completed only with all that it has brought', () => {
  const use = {
    operation_key: 'op',
    view_ref: 'view-1',
    state: 'completed',
    requirement_id: 'umbrella',
    phase: 'completed',
    saved_to_library: true,
    library_version: version('lib-1'),
    asset_version: version('asset-1'),
    binding_revision: 0,
    issue_code: null,
  }
  // Revision 0 is a real value and must not be taken for a missing one, as a plain truth test
  // would do; null is what makes a completed use fail.
  expect(decodePromoAssetUse(use).binding_revision).toBe(0)
  expect(() => decodePromoAssetUse({ ...use, binding_revision: null })).toThrow(DATA_ERROR_MESSAGE)
})

it('wants the views in the order in which it has asked for them', () => {
  const item = { candidate_key: digest('e'), state: 'ready', view: useView(), issue_code: null }
  const snapshot = (...items: object[]) => ({ scope_revision: digest('f'), revision: digest('0'), items })
  const wanted = { requirement_id: 'umbrella', expected_binding_revision: 0 }
  expect(decodePromoPreparationSnapshot(snapshot(item), [wanted]).items).toHaveLength(1)
  // In turn: one item for two queries, an item that answers for another requirement, a 'missing'
  // item that still has a view, and a 'ready' item without one.
  for (const [items, queries] of [
    [[item], [wanted, wanted]],
    [[item], [{ ...wanted, requirement_id: 'station' }]],
    [[{ ...item, state: 'missing' }], [wanted]],
    [[{ ...item, view: null }], [wanted]],
  ] as const) {
    expect(() => decodePromoPreparationSnapshot(snapshot(...items), queries)).toThrow(DATA_ERROR_MESSAGE)
  }
})

const named = medium('main')
const whole = { url: 'data:image/webp;base64,AAAA', mime_type: 'image/webp', sha256: named.sha256, byte_count: 1200 }
/**
 * Has its own digest and count, and is tied to the medium through source instead. A side of 960 is
 * the largest that a preview may have.
 */
const small = (more: object = {}) => ({
  ...whole,
  sha256: digest('9'),
  byte_count: 900,
  rendition: 'preview.v1',
  source: named,
  width: 960,
  height: 960,
  ...more,
})

it('shows the very picture that was named, or a small one of it', () => {
  expect(decodePromoImagePayload(whole, named)).toEqual(whole)
  // 262,144 bytes is exactly the preview limit and still passes; one byte more is refused below.
  expect(decodePromoPreview(small({ byte_count: 262_144 }), named).width).toBe(960)
  expect(decodePromoPreview(whole, named)).toEqual(whole)
  // The whole picture is a valid answer, but this caller insists on a small one, hence a message
  // other than the data error.
  expect(() => decodePromoThumbnail(whole, named, true)).toThrow('缩略图暂未准备好')
  // The thumbnail name fails because a preview was wanted, the line break is outside the Base64
  // alphabet, and the png address contradicts the webp type. The last one has no rendition, so it
  // is compared as a whole picture and misses the medium's count of 1200 by one.
  for (const wrong of [
    small({ width: 961 }),
    small({ byte_count: 262_145 }),
    small({ source: { ...named, byte_count: '1201' } }),
    small({ rendition: 'thumbnail.v1' }),
    small({ url: 'data:image/webp;base64,AA\nAA' }),
    small({ url: 'data:image/png;base64,AAAA' }),
    { ...whole, byte_count: 1201 },
  ]) {
    expect(() => decodePromoPreview(wrong, named)).toThrow(DATA_ERROR_MESSAGE)
  }
})

// The same 409 reads differently with a server code than without, and the same code gives another
// message and kind under 400. A 500 and a missing status both count as pending.
it.each([
  [409, 'promo_workbench_not_admitted', '本次操作尚未提交，请检查当前候选、输入或依赖资产后重试', 'unavailable'],
  [400, 'promo_workbench_not_admitted', '提交内容未通过检查，请检查照片或填写内容后重试', 'invalid'],
  [422, 'insufficient_available', '积分不足，请充值后重试', 'unavailable'],
  [409, undefined, '资产状态已变化，请刷新后核对当前选择', 'unavailable'],
  [403, undefined, '登录或作品访问权限已变化，请重新进入', 'forbidden'],
  [500, undefined, '正在同步处理进度，请稍候…', 'pending'],
  [undefined, undefined, '正在同步处理进度，请稍候…', 'pending'],
])('tells a failure %s %s', (status, serverCode, message, kind) => {
  const error = toPromoWorkbenchError(Object.assign(new Error('Network request failed'), { status, serverCode }))
  expect(error).toMatchObject({ message, kind })
  // An error that was converted before is returned itself, so it keeps its message and kind when
  // it passes through twice.
  expect(toPromoWorkbenchError(error)).toBe(error)
})
