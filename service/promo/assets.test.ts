// @vitest-environment node
import { createHash } from 'node:crypto'
import { beforeEach, expect, it, vi } from 'vitest'
import { decodePromoCreation } from '@/features/promo/creations/creation-record'
import { buildPromoStageRequirements } from '@/features/promo/wizard/asset-stage/requirements'
import { createPromoAssetPreparation } from '@/features/promo/wizard/preparation/create-asset-preparation'
import { ShownPicture } from '@/features/promo/wizard/preparation/test-preparation'
import {
  decodePromoImagePayload,
  decodePromoPreview,
  decodePromoThumbnail,
} from '@/features/promo/workbench/records/image-payload'
import { decodePromoWorkspace } from '@/features/promo/workbench/records/promo-workspace'
import { ask, openWorkbench, openWorld, prepare, read, ROOT, signIn, skip } from './test-promos'

beforeEach(openWorld)

it('shows candidates whose pictures are what their names say, in each size', async () => {
  const id = await prepare()
  const { api, workbench } = openWorkbench(id)
  const { requirements } = decodePromoWorkspace(await api.workspace())
  // Characters are left out here; just props and scenes are looked at.
  for (const { requirement_id } of requirements.filter(({ kind }) => kind === 'prop' || kind === 'scene')) {
    const { items } = await workbench.candidates(requirement_id, null)
    expect(items.length).toBeGreaterThan(1)
    for (const { library_version, media } of items) {
      const [medium] = media
      if (!library_version || !medium) throw new Error('There is no picture')
      // The version names the asset, and the media reference names the picture in it. The same
      // order serves for all three sizes, with a rendition added for the smaller ones.
      const order = { requirement_id, library_version, media_version_ref: medium.media_version_ref }
      const whole = decodePromoImagePayload(await api.candidateImage(order), medium)
      // The picture comes as a data URL, and what follows the comma is its base64 content.
      const bytes = Buffer.from(whole.url.split(',')[1] ?? '', 'base64')
      // The hash is made from the decoded bytes, so a picture that was swapped for another one
      // fails even if its record reads well.
      expect(createHash('sha256').update(bytes).digest('hex')).toBe(medium.sha256)
      // No expectation is needed for the two smaller sizes: a decoder that throws fails the test.
      decodePromoPreview(await api.candidateImage({ ...order, rendition: 'preview' }), medium)
      decodePromoThumbnail(await api.candidateImage({ ...order, rendition: 'thumbnail' }), medium, true)
    }
  }
})

it('draws what is described, once for each key and price, and goes on after a failure', async () => {
  const id = await prepare()
  const { workbench } = openWorkbench(id)
  await workbench.workspace()
  const points = async () => ((await ask('/api/v1/points/balance')) as { availableMinor: number }).availableMinor
  const before = await points()
  // The description asks for a red umbrella "whose drawing fails", and the first run does end as
  // blocked below.
  const order = { operation_key: 'draw', requirement_id: 'prop-1', description: '一把红伞，画失败的' }
  await workbench.generate(order)
  // The same order goes out a second time, past the client, with the same operation key. The
  // balance may fall by 20 once; a second charge would show in the next line.
  await ask(`/api/v2/promo-creations/${id}/asset-workbench/generations`, order)
  expect(await points()).toBe(before - 20)
  await skip(30)
  const failed = await workbench.generation('draw', 'prop-1')
  expect(failed).toMatchObject({ state: 'blocked', run: { issue_code: 'image_provider_failed' } })
  // The retry keeps the key, so the candidates are found under "draw" afterwards and not under a
  // new operation.
  await workbench.retryGeneration({ operation_key: 'draw', requirement_id: 'prop-1' }, () => true)
  await skip(30)
  expect((await workbench.generation('draw', 'prop-1')).candidates).toHaveLength(2)
})

it('brings another candidate to whoever says what is wrong with the first', async () => {
  await signIn('heqingshan')
  const path = `${ROOT}/promo-sample-reviewing`
  const { items, revision } = decodePromoCreation(await ask(path))
  const [item] = items
  if (!item) throw new Error('Nothing is proposed')
  const { item_ref, package_ref, subject_digest } = item
  // The event names the very item, package and subject that were shown, so the feedback is tied to
  // what was seen.
  const event = { operation_key: 'say', action: 'feedback', item_ref, package_ref, subject_digest, comment: '再旧一点' }
  // The draft holds the event as pending before it is sent. Both have the key "say", under which
  // the operation is asked for afterwards.
  const draft = { expected_revision: revision, item_ref, comment: '再旧一点', pending: event }
  expect(decodePromoCreation(await ask(`${path}/draft`, draft, 'PUT')).draft.pending).toMatchObject(event)
  await ask(`${path}/events`, event)
  expect(await ask(`${path}/operations/say`)).toMatchObject({ applied: true })
  await skip(30)
  const [next] = decodePromoCreation(await ask(path)).items
  // The state alone wouldn't prove much, as the first candidate could still be waiting. The digest
  // has to differ, too.
  expect([next?.state, next?.subject_digest === subject_digest]).toEqual(['waiting', false])
})

it('gives the wizard candidates that can be confirmed, for every thing and place of the story', async () => {
  // Node has no Image of its own, so the preparation gets this one until the globals are put back
  // at the end.
  vi.stubGlobal('Image', ShownPicture)
  const id = await prepare()
  const { workbench } = openWorkbench(id)
  const [creation, workspace] = [await read(id), await workbench.workspace()]
  const requirements = buildPromoStageRequirements(creation, workspace)
  // Characters are taken out for the preparation, but the count at the end is made with them.
  const things = requirements.filter(({ kind }) => kind !== 'character')
  const preparation = createPromoAssetPreparation({
    api: workbench,
    current: () => true,
    changed: () => undefined,
    invalidated: () => undefined,
    reviewImage: async () => '',
    characterImage: async () => '',
  })
  // The preparation has to be told about the workspace before it can prepare anything. It gets no
  // characters and no reviews, so the two image callbacks above have nothing to show.
  preparation.observe({ workspace, requirements: things, characters: [], reviews: [] })
  await preparation.prepareDisplay()
  await preparation.prepare()
  for (const thing of things) {
    // The defaults turn a missing context into a failed comparison instead of a thrown error.
    const { state, previews, tiles = [] } = preparation.context(thing.id) ?? {}
    expect([state, tiles.length > 2]).toEqual(['ready', true])
    // Comparing lists checks two things at once: there are as many previews as tiles, and each can
    // be confirmed.
    expect([...(previews?.values() ?? [])].map(({ mode }) => mode)).toEqual(tiles.map(() => 'confirm'))
  }
  preparation.dispose()
  vi.unstubAllGlobals()
  // needsOf makes nine needs from a cast of castStory: two identities, three looks and four
  // things. Seven is what the looks and things come to without the identities.
  expect(requirements.length).toBe(7)
})
