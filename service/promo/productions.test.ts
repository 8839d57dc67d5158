// @vitest-environment node
import { beforeEach, expect, it } from 'vitest'
import { decodePromoCreation } from '@/features/promo/creations/creation-record'
import { libraryPersonCoversGeneration } from '@/features/promo/characters/generated-persons'
import {
  decodePerson,
  decodePersonPage,
  decodePersonPreparation,
  decodePersonUse,
  decodePersonUses,
  decodePersonUseView,
  type PersonRecord,
} from '@/features/promo/characters/person-records'
import { isRoleBindingCurrent } from '@/features/promo/characters/role-binding'
import { promoPreparationStatus } from '@/features/promo/creations/preparation'
import { decodePromoGenerationProgress } from '@/features/promo/workbench/records/generation-progress'
import { decodePromoWorkspace } from '@/features/promo/workbench/records/promo-workspace'
import { answer } from '../index'
import { ask, create, openWorkbench, openWorld, prepare, read, ROOT, signIn, skip, type Progress } from './test-promos'

// Each test opens the world anew, so keys such as "draw" or "use" can't meet those of another
// test.
beforeEach(openWorld)

it('creates one production for one key, and tells after a while what its story needs', async () => {
  const first = await create('key')
  // The requirements are null at first and only come with time, so a client has to bear both.
  expect(first).toMatchObject({ requirements: null, assembly: { state: 'preparing' } })
  // Asking again with the same key has to lead to the same production, not to a second one.
  expect((await create('key')).id).toBe(first.id)
  await skip(30)
  const prepared = await read(first.id)
  // The revision has to grow along with the requirements, so that a client can tell the newer
  // record from the older.
  expect(prepared.revision).toBeGreaterThan(first.revision)
  expect(prepared.requirements?.bindings.map(({ kind }) => kind)).toEqual(
    expect.arrayContaining(['character_identity', 'character_look', 'prop', 'scene']),
  )
  // The points change after the world was opened. The creations above went through, and the next
  // one has to be refused with a code that tells why.
  await ask('/dev/promos', { initialPoints: 9000 })
  await expect(create()).rejects.toThrow('promo_review_points_policy_changed')
})

/** Stages somebody who is in the library, as the person sheet does. */
const stagePerson = (person: PersonRecord, role: string, looks: readonly string[]) => ({
  kind: 'person' as const,
  operationKey: `person-${role}`,
  roleId: role,
  personId: person.person_id,
  name: person.display_name,
  imageFingerprint: 'a'.repeat(64),
  garmentRevisions: {},
  bindingRevisions: Object.fromEntries([`${role}-identity`, ...looks].map((id) => [id, 0])),
  snapshotSource: {
    kind: 'library',
    person_id: person.person_id,
    display_name: person.display_name,
    periods: person.periods.map(({ library_version: source_library, media: _media, ...period }) => ({
      ...period,
      source: { source_library },
    })),
  },
})

// Walks the whole way through the app's own workbench client: staging choices, confirming them as
// a batch, making the video, and submitting it. Each step needs what the one before it returned,
// so the order can't be changed.
it('leads from the first choice to a film that can be played', async () => {
  const id = await prepare()
  const { api, workbench } = openWorkbench(id)
  const entry = await workbench.entrySnapshot({ kind: 'person' })
  if (entry?.schema_version !== 'promo-workbench-entry.v2') throw new Error('There are no assets')
  const workbenchPath = `/api/v2/promo-creations/${id}/asset-workbench`
  const { items: persons } = decodePersonPage(await ask(`${workbenchPath}/persons?limit=4`))
  // One person takes both roles, so the batch also shows that somebody can be bound twice in a
  // production.
  const [somebody] = persons
  if (!somebody) throw new Error('Nobody is in the library')
  // The first role needs two ages and the second only one; the looks named here become the
  // expected revisions, all 0 as nothing is bound yet.
  workbench.updateLocalConfirmation(stagePerson(somebody, 'role-1', ['role-1-young', 'role-1-old']))
  workbench.updateLocalConfirmation(stagePerson(somebody, 'role-2', ['role-2-young']))
  for (const requirement_id of ['prop-1', 'prop-2', 'scene-1', 'scene-2']) {
    // An object goes from candidate to view to staged choice. The view has to come from the
    // server, since the choice is confirmed by its reference and digest.
    const { items } = await workbench.candidates(requirement_id)
    const query = {
      requirement_id,
      expected_binding_revision: 0,
      library_version: items[0]?.library_version ?? undefined,
    }
    const { view } = (await workbench.prepareSnapshot([query])).items[0] ?? {}
    if (!view?.view_digest) throw new Error('There is no view')
    workbench.updateLocalConfirmation({
      kind: 'object',
      operationKey: `choose-${requirement_id}`,
      requirementId: requirement_id,
      name: '旧物',
      tileKey: 'tile',
      bindingRevisions: { [requirement_id]: 0 },
      imageFingerprint: 'a'.repeat(64),
      view: { view_ref: view.view_ref, view_digest: view.view_digest },
    })
  }
  // The same call starts the batch and asks for it again later, so the loop below repeats it with
  // the same workspace.
  let batch = await workbench.confirmAssetSnapshot(entry.workspace)
  expect(batch.state).toBe('pending')
  while (batch.state === 'pending') {
    // The state only moves on with time, and without this the loop would ask at the same moment
    // over and over.
    await skip(3)
    batch = await workbench.confirmAssetSnapshot(entry.workspace)
  }
  const { coverage } = await workbench.workspace()
  // The workspace has to offer the very handoff that the batch returned, as the video is started
  // with it.
  expect([batch.state, coverage.state, coverage.handoff]).toEqual(['completed', 'ready', batch.handoff])
  workbench.finishAssetSnapshot(batch)
  const { items: uses } = decodePersonUses(await ask(`${workbenchPath}/person-entry`))
  const chosen = await workbench.workspace()
  // One use for each role, and both must still be what the workspace has bound.
  expect(uses.map((use) => isRoleBindingCurrent(use, chosen))).toEqual([true, true])

  const { handoff } = batch
  if (!handoff) throw new Error('There is no handoff')
  await workbench.startVideo({ handoff, language: 'cantonese' })
  // A second start with the same handoff but another language, this time straight through the api,
  // has to be accepted as well.
  await api.startVideo({ handoff, language: 'mandarin' })
  // A set, because several polls may find the same stage.
  const stages = new Set<string>()
  while (!stages.has('delivered')) {
    const { stage, handoff: sent, generation_progress: progress } = (await ask(`${ROOT}/${id}/progress`)) as Progress
    // Decoding serves as a check here: it throws if the app couldn't read the progress.
    if (progress) decodePromoGenerationProgress(progress, sent)
    // The workspace has to stay readable while the film is being made, so it is read at each stage
    // too.
    await workbench.workspace()
    stages.add(stage)
    // The steps have to be short enough that a poll falls into generating and into editing, both
    // of which are expected below.
    await skip(4)
  }
  expect([...stages]).toEqual(expect.arrayContaining(['generating', 'editing', 'delivered']))
  const { final_delivery: delivery } = await read(id)
  expect(delivery?.state).toBe('stored')
  // The news of the delivery is looked for only after some more time.
  await skip(30)
  const film = `/api/v1/promo-videos/${delivery?.asset_id}`
  // Takes the last item of the list as the latest news.
  const lastNews = async () => ((await ask('/api/v1/notifications?limit=100')) as { items: object[] }).items.at(-1)
  const told = { deepLinkKind: 'promo', resourceRef: delivery?.asset_id }
  expect(await lastNews()).toMatchObject({ ...told, payload: { title: '宣发视频已生成' } })
  const { draftSequence, assetUrl } = (await ask(film)) as { draftSequence: number; assetUrl: string }
  const { pathname, search } = new URL(assetUrl)
  // The path and query of the asset address are put under /media and answered directly, without a
  // running server.
  const video = await answer(new Request(`http://localhost/media${pathname}${search}`), { isLocal: true })
  expect(video.headers.get('content-type')).toBe('video/mp4')
  // The draft sequence has to be the one just read, so that the film is submitted in the state
  // that was seen.
  await ask(`${film}/submit`, { expectedDraftSequence: draftSequence, declaredAiUsage: 'yes' })
  await skip(30)
  expect(await ask(film)).toMatchObject({ reviewStatus: 'published', published: true })
  // The same film is told of a second time, now as published, so the title is what tells the two
  // apart.
  expect(await lastNews()).toMatchObject({ ...told, payload: { title: '宣发视频已发布' } })
})

it('lists no production whose film was deleted', async () => {
  await signIn('heqingshan')
  const { items } = (await ask(ROOT)) as { items: { id: string; final_delivery?: { asset_id: string } }[] }
  // Any production with a final delivery will do, as only those have a film to delete.
  const delivered = items.find((item) => item.final_delivery)
  await ask(`/api/v1/promo-videos/${delivered?.final_delivery?.asset_id}`, undefined, 'DELETE')
  const { items: rest } = (await ask(ROOT)) as { items: { id: string }[] }
  // The list is asked for again, since the deletion goes to the film and the production has to
  // vanish along with it.
  expect(rest.map(({ id }) => id)).not.toContain(delivered?.id)
})

// Goes from drawing to preparation, view and use, and then compares the library's person with the
// generation. The person must be built from the drawn pictures themselves, not from new ones.
it('keeps somebody who was drawn once they have a role, with the very pictures that were drawn', async () => {
  const id = await prepare()
  const path = `/api/v2/promo-creations/${id}/asset-workbench`
  const start = {
    operation_key: 'draw',
    description: '短发',
    role_id: 'role-1',
    display_name: '外婆',
    numbered_name: true,
  }
  decodePersonUse(await ask(`${path}/person-generations`, start))
  await skip(30)
  // The generation is found among the uses by its own key, and now carries the reference of its
  // preparation.
  const drawn = decodePersonUse(await ask(`${path}/person-uses/draw`))
  const preparation = decodePersonPreparation(await ask(`${path}/person-preparations/${drawn.preparation_ref}`))
  // Every age that the role needs has been drawn, which a view of the person depends on.
  expect(preparation.missing_periods).toEqual([])
  const order = { operation_key: 'look', preparation_ref: preparation.preparation_ref }
  const view = decodePersonUseView(await ask(`${path}/person-use-views`, order))
  // The ages come in the order of the role's stages, the young one first.
  expect(view.periods.map(({ label }) => label)).toEqual(['青年', '老年'])
  // The digest goes along with the reference, so the choice names exactly the view that was shown.
  const choice = { operation_key: 'use', view_ref: view.view_ref, view_digest: view.view_digest }
  await ask(`${path}/person-uses`, choice)
  // The use is pending at first and gets its outcome only after a while.
  await skip(30)
  const use = decodePersonUse(await ask(`${path}/person-uses/use`))
  expect(isRoleBindingCurrent(use, decodePromoWorkspace(await ask(path)))).toBe(true)
  const person = decodePerson(await ask(`${path}/persons/${drawn.person_id}`))
  expect(libraryPersonCoversGeneration(person, drawn)).toBe(true)
  const cover = (await ask(String(person.display_path))) as { rendition: string }
  // The library shows the person by a small picture, so the display path has to lead to a
  // thumbnail and not to the whole one.
  expect(cover.rendition).toBe('thumbnail.v1')
})

it('has a production in every state, each of which the app can read', async () => {
  await signIn('heqingshan')
  const { items } = (await ask(ROOT)) as { items: { id: string }[] }
  const states = new Set<string>()
  for (const item of items) {
    // Each item has to pass the app's decoder, so one unreadable production fails the test.
    const creation = decodePromoCreation(item)
    const { stage, handoff, generation_progress: progress } = (await ask(`${ROOT}/${item.id}/progress`)) as Progress
    if (progress) decodePromoGenerationProgress(progress, handoff)
    // A workbench can only be entered once the requirements are known, and productions that are
    // still preparing have none.
    if (creation.requirements) await openWorkbench(item.id).workbench.entrySnapshot(undefined, 'resume')
    // The states come from three places: the preparation, the billing of the points and the stage
    // of the video. They share one set, as it only matters that each turns up somewhere.
    for (const state of [promoPreparationStatus(creation), creation.point_billing?.state ?? '', stage])
      states.add(state)
  }
  const expected = ['preparing', 'ready', 'unknown', 'timed_out', 'generating', 'blocked', 'failed', 'delivered']
  // Further states may turn up, but none of these may be missing from the sample productions.
  expect([...states]).toEqual(expect.arrayContaining(expected))
})
