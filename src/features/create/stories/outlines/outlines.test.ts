/*
 * Exercises the outline code from decoding up to the setups of two pages, against an account app
 * whose replies come from the shared `answers` table. A page test puts replies under their paths,
 * opens the setup, lets pending work settle and then looks at the page's refs or at the addresses
 * that were opened. The functions for records, cards, next steps and generation states are called
 * directly, mostly with tables of cases.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { openAccountApp, signInAs, type AccountApp } from '../../../../../tests/support/account-app'
import { closePageSetups, openPageSetup } from '../../../../../tests/support/page-setup'
import { decode } from '@/lib/decode'
import { messages } from '@/platform/messages/message-state'
import { takeStoryOrder } from '../story-order'
import { decodeOutlineRecord } from './fetch-outline'
import { resolveOutlinePrimaryAction } from './outline-action'
import { outlineGenerationView, reduceOutlineGeneration, type OutlineGenerationEvent } from './outline-generation'
import { findStoryOutline, storyMetaSchema } from './story-card-outlines'
import { useOutlineGeneratedPage } from './use-outline-generated-page'
import { useOutlinePage } from './use-outline-page'

let app: AccountApp
/**
 * The app is opened with this very object and tests add replies to it afterwards, so it is emptied
 * in place before each test. A reply left over would answer in the next one.
 */
const answers: NonNullable<Parameters<typeof openAccountApp>[0]> = {}

beforeEach(() => {
  for (const path of Object.keys(answers)) delete answers[path]
  app = openAccountApp(answers)
  signInAs('lin')
})
afterEach(() => {
  closePageSetups()
  app.close()
})

/**
 * The pages start their loads without handing back a promise, so there is nothing to await. A
 * short real delay lets the chain of replies run out.
 */
const settle = () => new Promise((resolve) => setTimeout(resolve, 10))

it('reads an outline whose fields are half missing', () => {
  // The summary 7 is no text, so the chapter takes its `text`, '雨'. The entry without a title and
  // the bare 3 drop out, which leaves one chapter, and the missing `chapters` takes that count, 1.
  const items = [{ title: '第一章', summary: 7, text: '雨' }, { summary: '没有名字' }, 3]
  expect(decodeOutlineRecord({ outlineId: 'o1', title: '红伞', status: 'odd', published: 'yes', items })).toMatchObject(
    {
      status: 'pending',
      published: false,
      chapters: 1,
      chapterItems: [{ title: '第一章', summary: '雨' }],
      generatedAssetId: null,
      completeness: 0,
      storyHook: '',
    },
  )
  // A title has no default to fall back on, so an empty one costs the whole record and not just
  // the field.
  expect(decodeOutlineRecord({ outlineId: 'o1', title: '' })).toBeNull()
})

// A release goes before the story's own id and arrives trimmed and encoded: ' r/1 ' becomes r%2F1.
// Without a release the story opens in the editor, and a blank story id leaves an empty address.
it.each([
  [{ published: true, releaseId: ' r/1 ' }, '/pages/consume/novel-detail?releaseId=r%2F1&visualSeed=1'],
  [{ published: true }, '/pages/create/novel-editor?novelId=a1&outlineId=o1&visualSeed=1'],
  [{ published: true, generatedAssetId: ' ' }, ''],
])('goes on from %j with %j', (changes, url) => {
  const outline = { outlineId: 'o1', generatedAssetId: 'a1', releaseId: null, ...changes }
  expect(resolveOutlinePrimaryAction(outline, true).url).toBe(url)
})

/**
 * One hour past midnight UTC, so a card made at 23:59:59 the evening before is little more than an
 * hour old and still belongs to another day.
 */
const NOW = '2026-12-23T01:00:00.000Z'
const card = (storyId: string, changes: object = {}) => ({ storyId, title: storyId, createdAt: NOW, ...changes })
/**
 * The changes replace whole fields: a case that gives `storyCards` loses the default card and has
 * to name 's1' itself.
 */
const metaOf = (changes: object) => ({ activeStoryId: null, stories: [], storyCards: [card('s1')], ...changes })

// The expected objects name only what a case is about, since toMatchObject ignores other fields.
// Two cases are easy to misread: a job that is done but has no `novelId` leaves the card under its
// day, and a failed job may be ordered again even while another story is active.
it.each<[what: string, changes: object, shown: object]>([
  ['a new one', {}, { tab: 'today', generateAction: 'generate', selectionHint: null }],
  [
    'one of yesterday in UTC',
    { storyCards: [card('s1', { createdAt: '2026-12-22T23:59:59.000Z' })] },
    { tab: 'pending' },
  ],
  [
    'one that is written',
    { generationJobs: [{ storyId: 's1', status: 'running' }], activeStoryId: 's1' },
    { tab: 'today', generateAction: 'generating', generateBlocked: false },
  ],
  [
    'one that was written',
    { generationJobs: [{ storyId: 's1', status: 'done', novelId: 'n1' }] },
    { tab: 'ready', generatedAssetId: 'n1' },
  ],
  ['one whose story is missing', { generationJobs: [{ storyId: 's1', status: 'done' }] }, { tab: 'today' }],
  ['one beside the active story', { activeStoryId: 's2' }, { generateAction: 'blocked', generateBlocked: true }],
  [
    'one that has failed, beside the active story',
    { activeStoryId: 's2', generationJobs: [{ storyId: 's1', status: 'failed' }] },
    { generateAction: 'generate' },
  ],
  [
    'one beside a story that is written',
    { generationJobs: [{ storyId: 's2', status: 'running' }] },
    { generateAction: 'blocked' },
  ],
  ['the later of two cards', { storyCards: [card('s1'), card('s1', { title: '新的' })] }, { title: '新的' }],
  [
    'one with newer material, from before there were bindings',
    { storyCards: [card('s1', { updateAvailable: true, bindingMode: 'legacy_unbound' })] },
    { selectionHint: '采访有更新；写作仍按已选版本。 · 历史卡：生成前服务端可能要求确认当前材料。' },
  ],
])('shows %s', (_what, changes, shown) => {
  // Decoding comes first, as on the page, and turns the `generationJobs` that most cases leave out
  // into an empty list.
  expect(findStoryOutline(decode(storyMetaSchema, metaOf(changes)), 's1', new Date(NOW))).toMatchObject(shown)
})

/**
 * `open` returns before its load is through, hence the wait before the page is handed to the test.
 */
async function openOutline(query: Record<string, string>) {
  const { result } = openPageSetup(useOutlinePage)
  result.open(query)
  await settle()
  return result
}

it('opens the card when a link names both, and leads an adopted story to its details', async () => {
  const generationJobs = [{ storyId: 's1', status: 'done', novelId: 'n1' }]
  answers['/api/v1/creation/story-meta'] = () => ({ data: metaOf({ generationJobs }) })
  // With both ids given the story wins, so no reply for 'o1' is set up, and ' s1 ' is trimmed
  // before the lookup.
  const page = await openOutline({ storyId: ' s1 ', outlineId: 'o1' })
  expect(page.view.value).toMatchObject({ loadState: 'ready', legacyOutline: null, outline: { storyId: 's1' } })
  answers['/api/v1/novels/n1/confirmation'] = () => ({
    data: { assetId: 'n1', state: 'confirmed', metadataRevision: 1 },
  })
  // The job is done and names 'n1', so `goOn` asks for the confirmation instead of a price.
  const details = 'navigate /pages/create/story-info-editor?assetId=n1&storyId=s1'
  void page.goOn()
  await vi.waitFor(() => expect(app.opened).toEqual([details]))
  await settle()
  // A confirmation that can't be read counts as not adopted, so the same card now leads to the
  // list of stories. `app.opened` gathers over the whole test and therefore holds both addresses.
  answers['/api/v1/novels/n1/confirmation'] = () => ({ status: 500, error: 'boom' })
  void page.goOn()
  await vi.waitFor(() => expect(app.opened).toEqual([details, 'navigate /pages/create/my-stories?assetId=n1']))
})

it('asks before it orders a story, and leaves the yes to the page that follows it', async () => {
  answers['/api/v1/creation/story-meta'] = () => ({ data: metaOf({}) })
  answers['/api/v1/points/model-quote'] = () => ({ data: { executable: true, reservedPoints: 1200 } })
  const page = await openOutline({ storyId: 's1' })
  messages.setDrawn(true)
  // The refusal has to come first: the count of opened pages is then 0 after the no and 1 after
  // the yes. The order is taken in the same check, and is there only after the yes.
  for (const [answer, isOrdered] of [
    ['cancelled', false],
    ['confirmed', true],
  ] as const) {
    void page.goOn()
    await vi.waitFor(() => expect(messages.state.modals[0]?.content).toContain('1200 积分'))
    messages.state.modals[0]?.answer(answer)
    await settle()
    expect([app.opened.length, takeStoryOrder('s1')]).toEqual([Number(isOrdered), isOrdered])
  }
  // `messages` is imported and not opened anew for each test, so what was switched on here is
  // switched back by hand.
  messages.setDrawn(false)
})

// No card for 's2' and no reply for 'gone' both mean that there is no such outline. The reply for
// 'broken' does arrive, but its empty object lacks the id and title that a record needs, which is
// an error.
it.each([
  [{ storyId: 's2' }, 'miss'],
  [{ outlineId: 'gone' }, 'miss'],
  [{ outlineId: 'broken' }, 'error'],
])('tells of %j: %s', async (query, loadState) => {
  answers['/api/v1/creation/story-meta'] = () => ({ data: metaOf({}) })
  answers['/api/v1/outlines/broken'] = () => ({ data: {} })
  expect((await openOutline(query)).view.value.loadState).toBe(loadState)
})

it('fails when its own card has no day, and not when another one’s has none', async () => {
  // 7 is no text, so this card can't be decoded. Only the card that is looked up gets decoded,
  // which is why 's2' opens beside it.
  const storyCards = [card('s1', { createdAt: 7 }), card('s2')]
  answers['/api/v1/creation/story-meta'] = () => ({ data: metaOf({ storyCards }) })
  expect((await openOutline({ storyId: 's1' })).view.value.loadState).toBe('error')
  expect((await openOutline({ storyId: 's2' })).view.value.loadState).toBe('ready')
})

/**
 * Holds an old outline, a provider that isn't live and a negative inset, so that the cases below
 * can show what each event clears, keeps or counts as 0.
 */
const generation = outlineGenerationView({
  workflowId: 'w',
  ownerAccountId: 'a',
  capability: 'ready',
  phase: 'idle',
  narrativeText: '',
  keyboardInsetPx: 20,
  safeAreaBottomPx: -4,
  provider: { id: 'off', live: false },
  resultOutlineIds: ['old'],
  correlationId: 'c0',
  message: null,
})

// In the phase 'idle' a cancel must give back the state as it is. 'off' fails even with an outline
// because the known provider isn't live, while 'on' counts as live and fails only with an empty
// list.
it.each<[event: OutlineGenerationEvent, result: object]>([
  [{ type: 'cancelled' }, generation],
  [{ type: 'blockedByEnvironment' }, { phase: 'failed', capability: 'blockedByEnvironment', resultOutlineIds: [] }],
  [
    { type: 'unknown', correlationId: 'c1' },
    { phase: 'unknown', correlationId: 'c1', message: '结果未知，可回查' },
  ],
  [
    { type: 'success', providerId: 'off', outlineIds: ['o1'] },
    { phase: 'failed', message: '缺少真实 provider/result，不得展示生成成功', showGeneratedSuccess: false },
  ],
  [{ type: 'success', providerId: 'on', outlineIds: [] }, { phase: 'failed' }],
  [
    { type: 'success', providerId: 'on', outlineIds: ['o1'] },
    { phase: 'generated', correlationId: null, showGeneratedSuccess: true, composerBottomPx: 20 },
  ],
])('takes %j', (event, result) => {
  expect(reduceOutlineGeneration(generation, event)).toMatchObject(result)
})

const outline = (outlineId: string) => ({ data: { outlineId, title: outlineId } })

// The empty piece in 'o2,,o1' is skipped and the order of the address kept. With one of three
// outlines gone the other two are shown, but not as a success. The text 'yes' doesn't make a
// provider live, and a `corr` hides the outlines that `ids` might name.
it.each<[query: Record<string, string>, capability: object, ids: string[], isSuccess: boolean]>([
  [{ ids: 'o2,,o1' }, { ready: true }, ['o2', 'o1'], true],
  [{ ids: 'o1,gone,o2' }, { ready: true }, ['o1', 'o2'], false],
  [{ ids: 'o1' }, { live: 'yes' }, ['o1'], false],
  [{ ids: 'o1', corr: 'c1' }, { live: true }, [], false],
])('shows what came of %j', async (query, capability, ids, isSuccess) => {
  answers['/api/v1/capabilities/outline-generate'] = () => ({ data: capability })
  for (const id of ['o1', 'o2']) answers[`/api/v1/outlines/${id}`] = () => outline(id)
  // The query goes in with the setup, because this page reads its address itself, whereas
  // `useOutlinePage` is handed one through `open`.
  const { result: page } = openPageSetup(() => useOutlineGeneratedPage(() => true), query)
  await settle()
  expect(page.candidates.value.map(({ outlineId }) => outlineId)).toEqual(ids)
  expect(page.generation.value.showGeneratedSuccess).toBe(isSuccess)
})
