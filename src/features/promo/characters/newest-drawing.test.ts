/*
 * Plays whole scenes of the person library against a test app, mostly about which drawing of a
 * person counts and how often one is ordered. A scene signs in, opens a production, orders a
 * drawing, lets time pass and calls recover, after which the pictures can be seen. Counting the
 * uses of the production shows whether an age was ordered twice. Some scenes disturb requests or
 * order from a second phone through plain calls. Each test has its own app, closed afterwards.
 */
import { afterEach, beforeEach, expect, it } from 'vitest'
import { openPersonApp, type PersonApp } from '../../../../tests/support/person-library'

let app: PersonApp
// Vitest takes a function returned from beforeEach as a cleanup, so void keeps the assigned value
// from being returned.
beforeEach(() => void (app = openPersonApp()))
afterEach(() => app.close())

/**
 * Answers yes at each call, so this callback turns down no order here.
 */
const isWanted = () => true

/** Somebody who was drawn for the first role. */
async function drawOnce(road: 'staged' | 'direct') {
  const owner = await app.signIn('linwan')
  const productionId = await app.produce(road)
  const opened = await app.openReady(productionId, owner)
  const { library, page } = opened
  page.isFormOpen = true
  await library.prepareGenerate('短发', undefined, isWanted, '')
  app.pass(30)
  await library.recover()
  page.isFormOpen = false
  // Waits for ready as well, since an item can't be opened while that is false.
  await app.until(() => expect(library.libraryItems[0]).toMatchObject({ source: 'generation', ready: true }))
  return { ...opened, owner, productionId, personId: library.libraryItems[0]?.person_id ?? '' }
}

/** And then anew in the first of their two ages. */
async function drawTwice() {
  const opened = await drawOnce('staged')
  const { library, personId } = opened
  await library.openLibraryItem(personId)
  // Naming a period asks for that age anew although it has a picture; without one, only missing
  // ages are ordered.
  const periodId = library.preview?.periods[0]?.id
  expect(await library.prepareGenerate('长发', undefined, isWanted, '', periodId)).toBe(true)
  library.close()
  app.pass(30)
  await library.recover()
  // Relies on the uses being listed oldest first: the tests take second for the redrawing.
  const [first = '', second = ''] = (await app.usesOf(opened.productionId)).map((use) => use.operation_key)
  return { ...opened, first, second }
}

it('shows whoever was drawn anew at once, and gives them the role', async () => {
  const { library, personId, staged, second } = await drawTwice()
  await app.until(() => expect(library.libraryItems[0]).toMatchObject({ person_id: personId, ready: true }))
  await library.openLibraryItem(personId)
  // The key tells the two drawings apart, as both are of the same person.
  expect([library.preview?.sourceGeneration, library.imageReady]).toEqual([second, true])
  await library.confirm()
  // The role must get the same drawing that the sheet showed, not the first one.
  expect(staged.value['role-1']?.generation?.operationKey).toBe(second)
})

it('sells no age again that there is a picture of, also after a restart', async () => {
  const before = await drawTwice()
  // Nothing of the first library is handed over but the production and its owner, so the ages have
  // to be read anew.
  before.close()
  const { library } = await app.openReady(before.productionId, before.owner)
  await library.openLibraryItem(before.personId)
  expect(library.preview?.periods.map((period) => period.state)).toEqual(['ready', 'ready'])
  // No period is named and no age is missing, so nothing is left to order. The count stays at the
  // two uses that drawTwice made.
  expect(await library.prepareGenerate('话少')).toBe(false)
  expect(await app.usesOf(before.productionId)).toHaveLength(2)
})

it('keeps a newer drawing when it reads whom the server had drawn by itself', async () => {
  const { library, personId, first, second } = await drawTwice()
  // Asks for the older key on purpose. It has to count as present without pushing the newer
  // drawing out of the sheet.
  await library.loadInitialCandidate(first)
  await library.openLibraryItem(personId)
  expect([library.hasInitialCandidate(first), library.preview?.sourceGeneration]).toEqual([true, second])
})

it('orders missing ages once, also when somebody else was begun meanwhile', async () => {
  const owner = await app.signIn('linwan')
  const productionId = await app.produce('staged')
  const { library } = await app.openReady(productionId, owner)
  await library.openLibraryItem('person-jianguo')
  expect(await library.prepareGenerate('沉稳')).toBe(true)
  // Beginning somebody else leaves the order under way, so the reopened sheet still has one
  // missing age and shows it as pending.
  expect(await library.beginIndependentCreation()).toBe(true)
  await library.openLibraryItem('person-jianguo')
  expect([library.missing.length, library.previewPending]).toEqual([1, true])
  expect(await library.prepareGenerate('沉稳')).toBe(false)
  app.pass(30)
  await library.recover()
  await app.until(() => expect([library.imageReady, library.previewPending]).toEqual([true, false]))
  // One use after two attempts proves that the second attempt ordered nothing.
  expect(await app.usesOf(productionId)).toHaveLength(1)
})

it('shows the missing ages in the sheet in which their order was sent again', async () => {
  const owner = await app.signIn('linwan')
  const productionId = await app.produce('staged')
  const { library } = await app.openReady(productionId, owner)
  await library.openLibraryItem('person-jianguo')
  // Drops one preparation request only, so the attempt below fails and the repeated one gets
  // through.
  await app.order({ path: app.pathOf('*', 'person-preparations'), method: 'POST', does: 'drop-request', times: 1 })
  expect(await library.prepareGenerate('沉稳')).toBe(false)
  await library.openLibraryItem('person-jianguo')
  // The forced recovery sends the lost order again while the sheet is open; the plain one further
  // down fetches the result.
  await library.recover(true)
  app.pass(30)
  await library.recover()
  await app.until(() =>
    expect([library.imageReady, library.missing, library.previewPending]).toEqual([true, [], false]),
  )
})

it('reads the ages that were drawn, when their pictures got lost at first', async () => {
  const owner = await app.signIn('linwan')
  const { library } = await app.openReady(await app.produce('staged'), owner)
  await library.openLibraryItem('person-jianguo')
  expect(await library.prepareGenerate('沉稳')).toBe(true)
  app.pass(30)
  // Set after the order, so that only reading the pictures fails. It has no times, so it holds
  // until the faults are deleted below.
  await app.order({ path: app.pathOf('*', 'results/preview'), method: 'POST', does: 'refuse', status: 503 })
  await library.recover()
  await app.until(() => expect(library.preview?.readFailed).toBe(true))
  await fetch('http://localhost/dev/faults', { method: 'DELETE' })
  // Reads the pictures again without another order, and that alone has to fill the missing age.
  await library.reloadPreview()
  expect([library.imageReady, library.missing]).toEqual([true, []])
})

// In both cases the other phone's drawing is finished before this one tries to order or to
// recover.
it.each(['before they were ordered here', 'after an order that got lost'])(
  'pays for no age that another phone has ordered %s',
  async (moment) => {
    const owner = await app.signIn('linwan')
    const productionId = await app.produce('staged')
    const { library } = await app.openReady(productionId, owner)
    await library.openLibraryItem('person-jianguo')
    const isLost = moment.startsWith('after')
    if (isLost) {
      // The path goes one step deeper than the preparations themselves, so the preparation
      // succeeds and the drawing request is what gets lost.
      await app.order({
        path: app.pathOf('*', 'person-preparations/*'),
        method: 'POST',
        does: 'drop-request',
        times: 1,
      })
      await library.prepareGenerate('沉稳')
    }
    // The other phone uses keys of its own, so the two orders can't be matched by key, only by
    // person and age.
    const order = { operation_key: 'other', role_id: 'role-1', display_name: '建国', person_id: 'person-jianguo' }
    const made = (await app.call(app.pathOf(productionId, 'person-preparations'), order)) as { preparation_ref: string }
    const drawing = app.pathOf(productionId, `person-preparations/${made.preparation_ref}/generate`)
    await app.call(drawing, { operation_key: 'other-drawing', description: '稳重' })
    app.pass(30)
    expect(isLost ? await library.recover(true) : await library.prepareGenerate('沉稳')).toBe(false)
    expect(library.error).toBe('人物资料已变化，请重新打开预览后再生成')
    await library.openLibraryItem('person-jianguo')
    expect([library.imageReady, library.previewPending]).toEqual([true, false])
    // The single use is the other phone's; the order from here never became one.
    expect(await app.usesOf(productionId)).toHaveLength(1)
  },
)

it('still has every age of somebody who got another role in one of them', async () => {
  const { library, page, personId } = await drawOnce('direct')
  page.roleId = 'role-2'
  await library.openLibraryItem(personId)
  await library.confirm()
  app.pass(5)
  await library.recover()
  expect(library.selected).toBe(personId)
  // Back in the first role, both ages must still be there, although the second role was given the
  // person in one of them.
  page.roleId = 'role-1'
  await library.openLibraryItem(personId)
  expect([library.imageReady, library.missing]).toEqual([true, []])
})

it('shows whom another phone has ordered to whoever comes back, whatever is still under way', async () => {
  const owner = await app.signIn('linwan')
  const productionId = await app.produce('staged')
  const { library, page } = await app.openReady(productionId, owner)
  page.isFormOpen = true
  // This order is never recovered by hand; it stays under way while the other phone's is read.
  await library.prepareGenerate('暂停', undefined, isWanted, '')
  page.isFormOpen = false
  const order = { operation_key: 'other', role_id: 'role-1', display_name: '小满', description: '短发' }
  await app.call(app.pathOf(productionId, 'person-generations'), order)
  app.pass(30)
  // Leaving and coming back has to start the reading by itself, as recover isn't called here.
  page.isActive = false
  page.isActive = true
  await app.until(() => expect(library.libraryItems[0]).toMatchObject({ source: 'generation', ready: true }))
})

it('shows the newer drawing that comes while an older one is being opened', async () => {
  const before = await drawOnce('staged')
  const { productionId, owner, personId } = before
  const [known] = await app.usesOf(productionId)
  // Building on the first drawing's preparation makes the new one a drawing of the same person,
  // not of a new one.
  const order = { role_id: 'role-1', display_name: '小满', source_preparation_ref: known?.preparation_ref }
  const post = (route: string, body: object) => app.call(app.pathOf(productionId, route), body)
  const made = (await post('person-preparations', { ...order, operation_key: 'other' })) as { preparation_ref: string }
  const wish = { operation_key: 'newer', description: '长发', period_id: `${personId}-young` }
  await post(`person-preparations/${made.preparation_ref}/generate`, wish)
  before.close()
  const { library } = await app.openReady(productionId, owner)
  // Two late answers keep the older drawing loading long enough for the newer one to arrive in
  // between.
  await app.order({
    path: app.pathOf('*', 'results/preview'),
    method: 'POST',
    does: 'answer-late',
    delayMs: 80,
    times: 2,
  })
  // Not awaited yet, so that recover runs while the sheet is still opening.
  const opening = library.openLibraryItem(personId)
  expect(library.previewPending).toBe(true)
  app.pass(30)
  await library.recover()
  await opening
  // Checked after both have ended: the older read, finishing late, must neither replace the newer
  // drawing nor leave the sheet pending.
  expect([library.preview?.sourceGeneration, library.previewPending, library.imageReady]).toEqual([
    'newer',
    false,
    true,
  ])
})
