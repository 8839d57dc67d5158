/*
 * Runs the whole asset workbench against a scripted server: opening and confirming candidates,
 * restoring a choice after a restart, and ordering, following and resuming drawings. Most tests
 * call `open` with the answers the server gives, start an action, move the fake clock forward and
 * then compare the preview, the candidates and the requests sent. Answers can be swapped on
 * `server` while an action is under way, and `observe` plays a workspace that changes by itself.
 * What the device remembers travels between openings as `phone`.
 */
import { ref } from 'vue'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { refusalError } from '../../workbench/controller/test-workbench'
import { digest } from '../../workbench/records/test-records'
import { operation } from '../../workbench/tiles/test-stage'
import { ShownPicture } from '../preparation/test-preparation'
import { openAssets, urlOf } from './test-assets'

/**
 * Replaced by `open` with the latest opening's own `stop`. A test that opens several must stop the
 * earlier ones itself.
 */
let stop = (): void => {}
// Following a drawing waits between reads, so the tests drive the clock by hand; the tests of lost
// and running drawings would otherwise take seconds or minutes.
beforeEach(() => {
  vi.useFakeTimers()
  vi.stubGlobal('Image', ShownPicture)
})
afterEach(() => {
  // Stopped while the fake timers are still in place, so that nothing left running reaches the
  // real clock.
  stop()
  vi.useRealTimers()
  vi.unstubAllGlobals()
})

async function open(...args: Parameters<typeof openAssets>) {
  const opened = await openAssets(...args)
  stop = opened.stop
  const { assets } = opened
  // Plays the sheet reporting its pictures as loaded. Without it a candidate here can't be
  // confirmed.
  const seeImages = () => assets.preview?.images.forEach(({ key }) => assets.imageLoaded(key))
  const openTile = async (at = 0) => {
    const tile = assets.tiles[at]
    if (tile) await assets.open(tile)
  }
  return { ...opened, openTile, seeImages }
}

it('shows the tiles of the asset on the screen, and no other', async () => {
  const { assets, page, requirements, openTile } = await open()
  expect(assets.tiles.map(({ key }) => key)).toEqual(['library-umbrella-a', 'library-umbrella-b'])
  // Deliberately not awaited: the asset on the screen changes while the candidate is still being
  // opened, and its preview has to go with it.
  void openTile()
  page.requirement = requirements[1] ?? null
  expect([assets.preview, assets.tiles[0]?.key]).toEqual([null, 'library-lamp-a'])
})

it('lets a candidate be confirmed once it was seen, and keeps it as the choice', async () => {
  const { assets, page, workbench, openTile, seeImages } = await open()
  await openTile()
  expect(assets.preview).toMatchObject({ phase: 'ready', readOnly: false, definition: '一把旧伞' })
  // This first confirmation does nothing, because no picture has been reported as loaded. The same
  // call after `seeImages` goes through.
  await assets.confirm()
  expect(workbench.localConfirmations()).toEqual([])
  seeImages()
  await assets.confirm()
  expect([assets.preview, page.stagedTile?.key]).toEqual([null, 'library-umbrella-a'])
  expect(workbench.localConfirmations()).toMatchObject([{ kind: 'object', view: { view_ref: 'view-umbrella-a' } }])
  // The confirmed candidate opens again as the adopted one, for reading.
  await openTile()
  expect(assets.preview).toMatchObject({ adopted: true, readOnly: true })
})

it('shows what was chosen again after a restart', async () => {
  const first = await open()
  await first.openTile()
  first.seeImages()
  await first.assets.confirm()
  first.stop()

  // The same `phone` with a fresh opening stands for a restart: the confirmation is still there,
  // though the page has no staged tile yet.
  const { assets, page, workbench, requirements } = await open({}, { phone: first.phone })
  const [choice] = workbench.localConfirmations()
  if (choice?.kind !== 'object') throw new Error('no choice')
  // Restoring works while another asset is on the screen, because the confirmation itself says
  // what it belongs to.
  page.requirement = requirements[1] ?? null
  const restored = await assets.restoreConfirmationTile(choice, () => true)
  expect(restored).toMatchObject({ key: 'library-umbrella-a', origin: 'restored', thumbnail: urlOf('view-umbrella-a') })
  // The second argument says whether the tile is still wanted; once it isn't, the result is null.
  expect(await assets.restoreConfirmationTile(choice, () => false)).toBeNull()

  page.requirement = requirements[0] ?? null
  page.stagedTile = restored
  if (restored) await assets.open(restored)
  expect(assets.preview).toMatchObject({ adopted: true, canModify: true, images: [{ url: urlOf('view-umbrella-a') }] })
  // The restored tile is swapped for the listed one with the same key, which knows its library
  // version, while the picture above still comes from the staged tile.
  expect(assets.preview?.tile.library?.library_version?.ref).toBe('umbrella-a')
})

it('says why a candidate could not be prepared again: the server failed, or a choice was made elsewhere', async () => {
  const refused = { prepareSnapshot: refusalError(422), preparationSnapshot: refusalError(422) }
  const { assets, server, openTile, asked } = await open(refused)
  await openTile()
  expect(assets.preview?.phase).toBe('failed')
  // A server error gives no clear reason, so the preview fails with a general message.
  server.prepareSnapshot = refusalError(500)
  await assets.recoverView()
  expect([assets.preview?.phase, assets.error]).toEqual(['failed', '确认内容暂未准备好，请稍后重试'])
  // This refusal means that the choice was changed elsewhere. Progress is read again before the
  // message is set, which is the single 'progress' in `asked`.
  server.prepareSnapshot = refusalError(409, 'promo_preparation_changed')
  await assets.recoverView()
  expect([assets.preview?.phase, assets.error]).toEqual(['failed', '资产选择已变化，请核对后重试'])
  expect(asked).toEqual(['progress'])
})

/**
 * Each call makes a new `draft` object, so two inputs count as two forms even with the same
 * fields.
 */
const input = (more: object = {}) => ({ draft: {}, current: () => true, ...more })
/**
 * An operation under 'key-1' with no candidates. `more` comes last and can replace the run, as the
 * row with `run: null` does.
 */
const inState = (state: string, issue: string | null = null, more: object = {}) =>
  operation('key-1', [], { state, run: { id: 'run', revision: 1, state, issue_code: issue }, ...more })
const drawn = operation('key-1', ['front'])

it('makes the first picture of an asset its choice', async () => {
  const { assets, server, page, workbench, sentTo } = await open({
    generate: inState('running'),
    generation: inState('running'),
  })
  const form = input()
  // The spaces around the text are trimmed before it is sent, as the request below shows.
  const made = assets.generate(' 一把旧伞 ', { input: form })
  await vi.advanceTimersByTimeAsync(3000)
  expect([assets.generationPhase(form.draft), assets.busy]).toEqual(['generating', true])
  // The drawing finishes between two reads; the next stretch of the clock lets the following pick
  // it up.
  server.generation = drawn
  await vi.advanceTimersByTimeAsync(3000)
  expect(await made).toBe(true)
  expect(sentTo('generate')).toMatchObject([{ requirement_id: 'umbrella', description: '一把旧伞' }])
  // The key joins the operation key, the set and the candidate: 'key-1', 'set-key-1' and 'front'.
  expect(page.stagedTile).toMatchObject({ key: 'result-key-1-set-key-1-front' })
  expect(workbench.localConfirmations()).toHaveLength(1)
})

it('leaves a picture to the asset when its form is closed, and holds up nothing', async () => {
  let isOpen = true
  const { assets, page, asked } = await open({ generate: inState('running'), generation: inState('running') })
  const form = input({ current: () => isOpen })
  const made = assets.generate('一把旧伞', { input: form })
  await vi.advanceTimersByTimeAsync(3100)
  isOpen = false
  assets.dismissGeneration(form.draft)
  // False says that this form got no result. The operation itself goes on, as `activeGeneration`
  // shows.
  expect(await made).toBe(false)
  expect([assets.busy, assets.activeGeneration?.state, page.stagedTile]).toEqual([false, 'running', null])
  expect(asked).toEqual(['publish running and read'])
})

it('draws after a candidate unseen, while its creator goes on with something else', async () => {
  const first = operation('first', ['a'])
  // Shares the task of the first drawing, which marks it as work after that candidate.
  const next = (state: string, candidates: string[] = []) =>
    operation('key-1', candidates, { state, description: '红伞', task: first.task })
  const { assets, server, openTile, asked } = await open(
    { generate: next('running'), generation: next('running') },
    { more: { operations: [first] } },
  )
  await openTile()
  const tile = assets.preview?.tile
  const isClosed = ref(false)
  const unseen = assets.generate('红伞', { tile, input: input({ unseen: () => isClosed.value }) })
  await vi.advanceTimersByTimeAsync(100)
  expect(assets.busy).toBe(true)
  isClosed.value = true
  // Read without moving the clock: as soon as the form closes, the page is free again while the
  // drawing is still running.
  expect([assets.busy, assets.activeGeneration?.state, asked]).toEqual([false, 'running', ['publish running and read']])
  // Another wish after the same candidate is turned down as long as '红伞' is being drawn.
  expect(await assets.generate('绿伞', { tile, input: input() })).toBe(false)
  server.generation = next('awaiting_confirmation', ['b'])
  await vi.advanceTimersByTimeAsync(3000)
  expect([await unseen, assets.tiles[0]?.key]).toEqual([true, 'result-key-1-set-key-1-b'])
})

it('finds out about a picture whose answer was lost, and never orders it twice', async () => {
  // No answer for `generate` is given here, so the order goes out but nothing usable comes back.
  const { assets, server, sentTo } = await open()
  const form = input()
  const made = assets.generate('一把旧伞', { input: form })
  await vi.advanceTimersByTimeAsync(3000)
  // The run looks for the operation under its key instead of ending with the failure.
  expect(assets.generationPhase(form.draft)).toBe('checking')
  server.generation = drawn
  await vi.advanceTimersByTimeAsync(6000)
  expect(await made).toBe(true)
  expect(sentTo('generate')).toHaveLength(1)
})

it('follows the drawing that is looked at, and closes it once its pictures are among the candidates', async () => {
  const { assets, page, observe, preparation } = await open()
  observe({ ...page.workspace, operations: [inState('queued')] })
  await assets.openActiveGeneration()
  expect(assets.preview).toMatchObject({ phase: 'waiting', message: '等待生成' })
  observe({ ...page.workspace, operations: [inState('running')] })
  // No time needs to pass: the open preview follows the workspace and doesn't wait for the next
  // read.
  await vi.advanceTimersByTimeAsync(0)
  expect(assets.preview?.message).toBe('正在生成')
  observe({ ...page.workspace, operations: [drawn] })
  // The pictures have to be prepared as candidates first; then the waiting preview can close.
  await preparation.prepareDisplay()
  await vi.advanceTimersByTimeAsync(0)
  expect([assets.preview, assets.tiles[0]?.key]).toEqual([null, 'result-key-1-set-key-1-front'])
})

it('puts the pictures among the candidates when somebody asks how far the drawing is', async () => {
  const { assets, page, observe, said } = await open({ generation: drawn })
  observe({ ...page.workspace, operations: [inState('running')] })
  await assets.openActiveGeneration()
  // Confirming a waiting preview asks for the state of the drawing. The server has it finished,
  // though the workspace still says 'running'.
  await assets.confirm()
  expect([assets.preview, assets.tiles[0]?.key, said]).toEqual([null, 'result-key-1-set-key-1-front', []])
})

it('makes the first picture the choice, though the page reads of it while it loads', async () => {
  const { assets, page, server, observe, said } = await open({ generate: drawn })
  const readPicture = server.resultImage as (query: unknown) => unknown
  server.resultImage = (query: unknown) => {
    // The finished drawing turns up in the workspace in the middle of reading its picture, and
    // just once, since `operations` isn't empty afterwards. It must not make the page take the
    // asset for one that already has a choice.
    if (page.workspace.operations.length === 0) observe({ ...page.workspace, operations: [drawn] })
    return readPicture(query)
  }
  expect([await assets.generate('一把旧伞', { input: input() }), said]).toEqual([true, []])
  expect(page.stagedTile).toMatchObject({ key: 'result-key-1-set-key-1-front' })
})

it('keeps saying why a drawing has failed, and takes it up again for the same wish alone, also after a restart and a refusal', async () => {
  const failed = inState('blocked', 'image_provider_failed')
  const answers = { generate: failed, generation: failed, resume: drawn }
  const first = await open(answers)
  const form = input()
  const made = first.assets.generate('一把旧伞', { input: form })
  await vi.advanceTimersByTimeAsync(100)
  expect([await made, first.assets.error]).toEqual([false, '生成未完成，请检查后重试'])
  first.assets.dismissGeneration(form.draft)
  expect(first.assets.error).toBe('')
  first.stop()

  const photo = { sha256: digest('d'), byte_count: 4, content_base64: 'AAAA' }
  const again = { more: { operations: [failed] }, phone: first.phone }
  // Works on a copy of the memory, so that the wish with a photo leaves nothing behind for the
  // openings that follow.
  const other = await open(
    { ...answers, uploadPhoto: refusalError(422) },
    { ...again, phone: structuredClone(first.phone) },
  )
  expect(other.assets.activeGeneration).toBeNull()
  await other.assets.generate('一把旧伞', { input: input(), photo })
  // The photo changes the digest of the wish, so the failed drawing isn't resumed: the photo is
  // uploaded, and its refusal ends the attempt.
  expect([other.sentTo('uploadPhoto').length, other.sentTo('resume')]).toEqual([1, []])
  other.stop()

  const refused = await open({ ...answers, generate: refusalError(422, 'promo_workbench_not_admitted') }, again)
  // Uses up one key, so that the next order doesn't go out under 'key-1', which the failed
  // operation already has.
  refused.workbench.key()
  expect(await refused.assets.generate('一把不许画的伞', { input: input() })).toBe(false)
  expect(refused.sentTo('generate')).toHaveLength(1)
  refused.stop()

  const { assets, sentTo } = await open(answers, again)
  // The refused order in between was remembered too, but the failed drawing was kept beside it.
  // The original wish therefore still matches and resumes 'key-1' without a new order.
  expect(await assets.generate('一把旧伞', { input: input() })).toBe(true)
  expect([sentTo('generate'), sentTo('resume')]).toMatchObject([[], [{ operation_key: 'key-1' }]])
})

it('draws what is asked for after something else has failed', async () => {
  const failed = inState('blocked', 'image_provider_failed')
  const { assets, page, observe, sentTo } = await open({ generate: failed, generation: failed })
  const made = assets.generate('失败的伞', { input: input() })
  await vi.advanceTimersByTimeAsync(0)
  expect(await made).toBe(false)
  observe({ ...page.workspace, operations: [failed] })
  expect(assets.activeGeneration).toBeNull()
  // A different text gives a different digest, so the failed drawing isn't taken up and a second
  // order goes out.
  void assets.generate('一把旧伞', { input: input() })
  await vi.advanceTimersByTimeAsync(0)
  expect(sentTo('generate')).toMatchObject([{ description: '失败的伞' }, { description: '一把旧伞' }])
})

// Each row holds the message, the phase the form is left in and the operation the server keeps
// returning. A cancelled drawing goes back to 'idle', as there is nothing to resume; the others
// can be tried again.
it.each([
  ['生成未完成，请检查后重试', 'retry', inState('blocked', 'image_provider_failed')],
  ['生成未完成，请检查后重试', 'idle', inState('cancelled', 'processing_cancelled')],
  ['生成已暂停，请稍后重试', 'retry', inState('blocked', 'out_of_paper')],
  ['生成结果待核查，请稍后重试', 'retry', inState('unknown', 'image_manual_review')],
  ['暂未取得生成结果，请稍后重试', 'retry', inState('preparing', null, { run: null })],
  ['生成还在进行，可稍后继续查看', 'retry', inState('running')],
])('says "%s", and leaves the generation at "%s"', async (text, phase, state) => {
  const { assets, said } = await open({ generate: state, generation: state })
  const form = input()
  const made = assets.generate('一把旧伞', { input: form })
  // Long enough for the rows that never reach an end to be given up, such as the one that stays at
  // 'running'.
  await vi.advanceTimersByTimeAsync(303_000)
  expect(await made).toBe(false)
  expect(assets.generationPhase(form.draft)).toBe(phase)
  // The message is said once, however often the state was read.
  expect(said).toEqual([text])
})
