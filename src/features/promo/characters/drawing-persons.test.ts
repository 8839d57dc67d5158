/*
 * Runs the person library against a test server and follows a drawing from the order to the role
 * that gets the person. Each test signs in, produces a 'staged' or 'direct' production and opens
 * the library on it; page stands for what the creator looks at, and heard collects what the
 * library reports. Faults are set up with app.order before the call they should hit. The drawing
 * itself moves on through app.pass, after which recover makes the library look again. The wish
 * decides the outcome: 失败 fails, 暂停 pauses and 不通过 is refused.
 */
import { afterEach, beforeEach, expect, it } from 'vitest'
import { openPersonApp, type PersonApp } from '../../../../tests/support/person-library'

let app: PersonApp
// The void keeps the assigned app from being returned by the hook, since Vitest takes a function
// returned from beforeEach as a cleanup.
beforeEach(() => void (app = openPersonApp()))
afterEach(() => app.close())

/**
 * Counts what the server holds and not what the library believes, so an order sent twice would
 * show up here. Uses of other kinds are left out.
 */
const generations = async (productionId: string) =>
  (await app.usesOf(productionId)).filter((use) => use.kind === 'person-generation')
/**
 * Stands for a form that still wants its answer, for tests in which leaving the form plays no
 * part.
 */
const isWanted = () => true

it('draws somebody once, however often the same form is sent', async () => {
  const owner = await app.signIn('linwan')
  const productionId = await app.produce('staged')
  const { library, page, heard } = await app.openReady(productionId, owner)
  page.isFormOpen = true
  const path = `/api/v2/promo-creations/${productionId}/asset-workbench/*`
  // The server does get this order and only its answer is lost, once. Sending again must therefore
  // find the drawing that exists.
  await app.order({ path, method: 'POST', does: 'drop-answer', times: 1 })
  expect(await library.prepareGenerate('短发，爱笑', undefined, isWanted, '')).toBe(true)
  expect(library.formGenerating).toBe(true)
  // The same description joins the order under way and returns true. Another description is turned
  // away with the message that the person is still being processed.
  expect(await library.prepareGenerate('短发，爱笑', undefined, isWanted, '')).toBe(true)
  expect(await library.prepareGenerate('长发', undefined, isWanted, '')).toBe(false)
  expect(library.error).toBe('当前人物仍在处理中，请稍后再试')
  expect((await generations(productionId)).length).toBe(1)
  expect(library.generatingPeople.map((person) => person.name)).toEqual(['青禾'])
  // Passing time alone tells the library nothing. It learns of the finished drawing through
  // recover, and the pictures follow later, hence the waiting.
  app.pass(30)
  await library.recover()
  await app.until(() => expect(heard.finished).toEqual(['completed']))
  const chosen = { label: '青禾', selected: true, source: 'generation', ready: true }
  await app.until(() => expect(library.libraryItems[0]).toMatchObject(chosen))
  expect([library.pending, library.formGenerating]).toEqual([false, false])
})

it('waits in the form for no order that was lost while its creator looked elsewhere', async () => {
  const owner = await app.signIn('linwan')
  const productionId = await app.produce('staged')
  const { library, page } = await app.openReady(productionId, owner)
  page.isFormOpen = true
  await app.order({ path: app.pathOf('*', '*'), method: 'POST', does: 'drop-request', times: 1 })
  // Not awaited, because the stage 'preparing' can be seen only while the order is under way, and
  // the page has to turn inactive before it ends.
  const ordered = library.prepareGenerate('短发', undefined, isWanted, '')
  expect(library.formGenerationStage).toBe('preparing')
  page.isActive = false
  await ordered
  page.isActive = true
  await app.until(() => expect(library.recoverable).toBe(true))
  // The lost order can be recovered, yet the form shows no stage for it. Sending the same wish
  // again then leads to exactly one drawing.
  expect(library.formGenerationStage).toBeNull()
  expect(await library.prepareGenerate('短发', undefined, isWanted, '')).toBe(true)
  expect((await generations(productionId)).length).toBe(1)
})

it('knows that a drawing was ordered, though somebody else was opened before the answer came', async () => {
  const owner = await app.signIn('linwan')
  const productionId = await app.produce('staged')
  const { library } = await app.openReady(productionId, owner)
  await library.openLibraryItem('person-jianguo')
  await app.order({ path: app.pathOf('*', '*'), method: 'POST', does: 'answer-late', delayMs: 200 })
  const ordered = library.prepareGenerate('沉稳', undefined, undefined, '')
  // Waits until the server has the drawing while its answer is still held back for 200 ms. Opening
  // somebody else sooner could come before the order and would test something different.
  await app.until(async () => expect(await generations(productionId)).toHaveLength(1))
  await library.openLibraryItem('person-qinghe')
  // True means that the drawing was ordered, even though the person it was ordered for is no
  // longer the one on view.
  expect(await ordered).toBe(true)
})

// Here the request itself is lost, so no drawing can exist. The call returns false and nothing
// stays pending, which leaves the creator free to try again.
it('says plainly that nobody is drawn for whom nothing could be sent', async () => {
  const owner = await app.signIn('linwan')
  const { library } = await app.openReady(await app.produce('staged'), owner)
  await library.openLibraryItem('person-jianguo')
  await app.order({ path: app.pathOf('*', 'person-uses'), does: 'drop-request', times: 1 })
  expect(await library.prepareGenerate('沉稳')).toBe(false)
  expect([library.error, library.pending]).toEqual(['人物生成未完成，请重试', false])
})

it('lets a refused description be changed', async () => {
  const owner = await app.signIn('linwan')
  const productionId = await app.produce('staged')
  const { library, page, heard } = await app.openReady(productionId, owner)
  page.isFormOpen = true
  // A refusal by the content check is final for this wish: nothing stays pending, and no drawing
  // is reported as finished, since none began. The next description is then accepted in the same
  // form.
  expect(await library.prepareGenerate('不通过', undefined, isWanted, '')).toBe(false)
  expect([library.error, library.pending]).toEqual(['提交内容未通过检查，请检查照片或填写内容后重试', false])
  expect(heard.finished).toEqual([])
  expect(await library.prepareGenerate('短发', undefined, isWanted, '')).toBe(true)
})

it('lets another person be chosen after a drawing has failed, also after a restart', async () => {
  const owner = await app.signIn('linwan')
  const productionId = await app.produce('staged')
  const before = await app.openReady(productionId, owner)
  before.page.isFormOpen = true
  await before.library.prepareGenerate('失败', undefined, isWanted, '')
  app.pass(5)
  await before.library.recover()
  // A failed drawing is reported but stays pending, and it is still pending after the library is
  // closed and opened again.
  expect([before.heard.finished, before.library.pending]).toEqual([['failed'], true])
  before.close()
  const { library } = await app.openReady(productionId, owner)
  expect(library.pending).toBe(true)
  // Opening another person releases the failed drawing. Without that, the confirmation below would
  // find the role still busy.
  await library.openLibraryItem('person-suyun')
  expect([library.pending, library.imageReady]).toEqual([false, true])
  await library.confirm()
  expect(library.selected).toBe('person-suyun')
})

it('frees whoever is looked at once the drawing of somebody else has failed', async () => {
  const owner = await app.signIn('linwan')
  const { library, page } = await app.openReady(await app.produce('staged'), owner)
  page.isFormOpen = true
  await library.prepareGenerate('失败', undefined, isWanted, '')
  page.isFormOpen = false
  await library.openLibraryItem('person-suyun')
  // While the drawing still runs, opening somebody else does not release it. That takes the
  // failure, which the library learns from recover after time has passed.
  expect(library.pending).toBe(true)
  app.pass(5)
  await library.recover()
  expect(library.pending).toBe(false)
  await library.confirm()
  expect(library.selected).toBe('person-suyun')
})

it('offers to go on with a drawing that was paused, whoever is looked at', async () => {
  const owner = await app.signIn('linwan')
  const { library, page } = await app.openReady(await app.produce('staged'), owner)
  page.isFormOpen = true
  await library.prepareGenerate('暂停', undefined, isWanted, '')
  page.isFormOpen = false
  await library.openLibraryItem('person-suyun')
  app.pass(5)
  await library.recover()
  // A plain recover only finds the pause and leaves it both pending and recoverable. Passing true
  // is what makes the drawing go on, even with another person open.
  expect([library.pending, library.recoverable]).toEqual([true, true])
  await library.recover(true)
  app.pass(30)
  await library.recover()
  await app.until(() => expect(library.pending).toBe(false))
})

it('shows who was drawn to whoever has asked for it after a restart', async () => {
  const owner = await app.signIn('linwan')
  const productionId = await app.produce('staged')
  const before = await app.openReady(productionId, owner)
  before.page.isFormOpen = true
  // The order for the drawing is lost and the library closed, so the second library starts with an
  // order that has yet to reach the server.
  await app.order({ path: app.pathOf('*', 'person-generations'), method: 'POST', does: 'drop-request', times: 1 })
  await before.library.prepareGenerate('短发', undefined, isWanted, '')
  before.close()
  const { library } = await app.openReady(productionId, owner)
  await library.recover(true)
  // Asking for the order again brings up the preview at once, with both ages still loading. The
  // pictures come only after the drawing has had its time.
  expect(library.preview?.periods.map((period) => period.state)).toEqual(['loading', 'loading'])
  app.pass(30)
  await library.recover()
  await app.until(() => expect(library.imageReady).toBe(true))
})

it('completes the ages that a role needs, and then gives it', async () => {
  const owner = await app.signIn('linwan')
  const { library, staged } = await app.openReady(await app.produce('staged'), owner)
  await library.openLibraryItem('person-jianguo')
  // The role needs an age that this person lacks, so the picture set is not ready although the
  // person exists. Only the missing 青年 has to be drawn.
  expect([library.missing.map((period) => period.label), library.imageReady]).toEqual([['青年'], false])
  expect(await library.prepareGenerate('沉稳')).toBe(true)
  // The action is 'complete' and not a new creation: the person stays the same, as the staged
  // person id shows further down.
  expect([library.action, library.preview?.message]).toEqual(['complete', '人物生成中'])
  app.pass(30)
  await library.recover()
  await app.until(() => expect([library.imageReady, library.pending]).toEqual([true, false]))
  // A finished drawing for missing ages does not give the role by itself. The creator is asked to
  // look at the whole person and then confirm.
  expect(library.preview?.message).toBe('请查看完整人物内容后确认使用')
  await library.confirm()
  expect([library.error, staged.value['role-1']?.personId]).toEqual(['', 'person-jianguo'])
  // Opened again after the confirmation, the same pictures must be recognised as the confirmed
  // ones.
  await library.openLibraryItem('person-jianguo')
  await app.until(() => expect([library.imageReady, library.confirmedPreview]).toEqual([true, true]))
})

it('gives a role to somebody who was drawn, without asking the server to prepare them again', async () => {
  const owner = await app.signIn('linwan')
  const productionId = await app.produce('direct')
  const { library, page, heard } = await app.openReady(productionId, owner)
  page.isFormOpen = true
  await library.prepareGenerate('短发', undefined, isWanted, '')
  app.pass(25)
  await library.recover()
  await app.until(() => expect(heard.finished).toEqual(['completed']))
  page.isFormOpen = false
  const personId = library.libraryItems[0]?.person_id ?? ''
  // A completed drawing is not enough to go on: the entry has to be ready as well before the
  // person is opened and confirmed.
  await app.until(() => expect(library.libraryItems[0]?.ready).toBe(true))
  await library.openLibraryItem(personId)
  await library.confirm()
  app.pass(5)
  await library.recover()
  expect([library.error, library.preview === null, library.selected]).toEqual(['', true, personId])
  // The log covers the whole test, so an empty list proves that neither the drawing nor the
  // confirmation sent a separate preparation. One binding shows that the role was given once.
  expect(app.sentTo('POST').filter((one) => one.endsWith('/person-preparations'))).toEqual([])
  expect(heard.bindings).toBe(1)
})

it('says why nobody opens who was drawn, while somebody else is given the role', async () => {
  const owner = await app.signIn('linwan')
  const productionId = await app.produce('direct')
  const { library, page } = await app.openReady(productionId, owner)
  page.isFormOpen = true
  await library.prepareGenerate('短发', undefined, isWanted, '')
  app.pass(25)
  await library.recover()
  page.isFormOpen = false
  await app.until(() => expect(library.libraryItems[0]).toMatchObject({ source: 'generation', ready: true }))
  await library.openLibraryItem('person-qinghe')
  await library.confirm()
  // Closing the preview does not end the confirmation of the first person. The drawn person is
  // therefore refused with a reason, and no preview opens.
  library.close()
  await library.openLibraryItem(library.libraryItems[0]?.person_id ?? '')
  expect([library.preview, library.error]).toEqual([null, '上次人物选择仍在处理中，请稍后重试'])
})

it.each([404, 409])('lets a choice be made anew that the server refuses for good with a %i', async (status) => {
  const owner = await app.signIn('linwan')
  const productionId = await app.produce('direct')
  const { library } = await app.openReady(productionId, owner)
  await library.openLibraryItem('person-qinghe')
  const path = app.pathOf(productionId, 'person-uses')
  // The code is one the library has no special answer for, so it must rely on isFinal. Both
  // statuses have to lead to the same end.
  await app.order({ path, method: 'POST', does: 'refuse', status, code: 'unheard_of', isFinal: true, times: 1 })
  await library.confirm()
  // After the first refusal the choice is still pending and can be tried again. The forced recover
  // then lets it go and asks for a new confirmation.
  expect([library.pending, library.error]).toEqual([true, '确认未完成，请重试'])
  await library.recover(true)
  expect([library.pending, library.error]).toEqual([false, '人物资料已变化，请重新确认'])
  // Empties the request log so that the count below covers only the second confirmation, which has
  // to ask for a new view exactly once.
  app.asked.length = 0
  await library.confirm()
  expect([library.pending, library.error]).toEqual([true, ''])
  expect(app.sentTo('POST').filter((one) => one.endsWith('/person-use-views'))).toHaveLength(1)
})

it('looks at somebody anew whose earlier view can not be taken over any more', async () => {
  const owner = await app.signIn('linwan')
  const productionId = await app.produce('direct')
  const { library } = await app.openReady(productionId, owner)
  await library.openLibraryItem('person-qinghe')
  // Shared by both refusals, each of which holds for one request. The const assertion keeps 'POST'
  // and 'refuse' as literal types when the object is spread.
  const order = {
    path: app.pathOf(productionId, 'person-use-views'),
    method: 'POST',
    does: 'refuse',
    times: 1,
  } as const
  // A 503 may pass, so the choice stays pending. The 409 with its code says that the earlier view
  // cannot be reused, and that ends the choice.
  await app.order({ ...order, status: 503 })
  await library.confirm()
  expect(library.pending).toBe(true)
  await app.order({ ...order, status: 409, code: 'promo_review_person_preview_reuse_unavailable' })
  await library.recover(true)
  expect([library.pending, library.error]).toEqual([false, '人物资料已变化，请重新确认'])
})

it('asks for something else when the server never heard of the first wish', async () => {
  const owner = await app.signIn('linwan')
  const productionId = await app.produce('staged')
  const opened = await app.openReady(productionId, owner)
  const { library, page, workspace } = opened
  // Replaces the workspace object instead of changing it in place. With person_generation_start
  // off, the order that gets lost here is the one to person-preparations.
  if (workspace.value)
    workspace.value = {
      ...workspace.value,
      capabilities: { ...workspace.value.capabilities, person_generation_start: false },
    }
  page.isFormOpen = true
  const path = app.pathOf(productionId, 'person-preparations')
  await app.order({ path, method: 'POST', does: 'drop-request', times: 1 })
  expect(await library.prepareGenerate('短发', undefined, isWanted, '')).toBe(false)
  // The first wish is kept after its request was lost. It has to be given up through
  // restartUnstartedCreation before another description is taken.
  expect(library.generationInput?.description).toBe('短发')
  expect(await library.restartUnstartedCreation()).toBe(true)
  expect(await library.prepareGenerate('长发', undefined, isWanted, '')).toBe(true)
  expect((await generations(productionId)).length).toBe(1)
  // Now a drawing exists on the server, so there is no unstarted order left to give up and the
  // same call returns false.
  expect(await library.restartUnstartedCreation()).toBe(false)
})

it('holds up nothing but its own character with a drawing that never began', async () => {
  const owner = await app.signIn('linwan')
  const productionId = await app.produce('staged')
  const { library, page } = await app.openReady(productionId, owner)
  await library.openLibraryItem('person-jianguo')
  const path = app.pathOf(productionId, 'person-preparations')
  await app.order({ path, method: 'POST', does: 'drop-request', times: 1 })
  await library.prepareGenerate('话少', undefined, undefined, '')
  library.close()
  // Reads pending right after each change of role, without waiting. The last step returns to
  // 'role-1', which the recover below needs in order to send that role's order.
  const states = ['role-1', '', 'role-1'].map((roleId) => {
    page.roleId = roleId
    return library.pending
  })
  expect(states).toEqual([true, false, true])
  await library.recover(true)
  expect((await generations(productionId)).length).toBe(1)
})

it('goes on with a paused drawing when its creator asks for it', async () => {
  const owner = await app.signIn('linwan')
  const productionId = await app.produce('staged')
  const { library, page, heard } = await app.openReady(productionId, owner)
  page.isFormOpen = true
  await library.prepareGenerate('暂停一下', undefined, isWanted, '')
  await library.recover()
  expect([library.generationReadback, library.generationRecoveryLabel]).toEqual([true, '继续生成'])
  page.roleId = 'role-2'
  // A forced recover from another role must not resume this drawing. It returns false with the
  // busy message, and the drawing goes on only once its own role is back.
  expect(await library.recover(true)).toBe(false)
  expect(library.error).toBe('当前人物仍在处理中，请稍后再试')
  page.roleId = 'role-1'
  await library.recoverGeneration()
  app.pass(30)
  await library.recover()
  // Looks only at the last report, because the pause and the resumption may have been reported
  // before it.
  await app.until(() => expect(heard.finished.at(-1)).toBe('completed'))
})

it('lets somebody be opened whose picture can not be read', async () => {
  const owner = await app.signIn('linwan')
  const productionId = await app.produce('staged')
  const before = await app.openReady(productionId, owner)
  before.page.isFormOpen = true
  await before.library.prepareGenerate('短发', undefined, isWanted, '')
  before.close()
  app.pass(30)
  // No number of times is given, so the refusal is not limited to one request. The person has to
  // be ready with a failed thumbnail and without an error for the whole entry.
  await app.order({ path: app.pathOf(productionId, 'results/preview'), method: 'POST', does: 'refuse', status: 500 })
  const { library } = await app.openReady(productionId, owner)
  await app.until(() => expect(library.libraryItems[0]).toMatchObject({ thumbnailFailed: true, ready: true }))
  expect([library.entryReady, library.entryError]).toEqual([true, ''])
})

it('says why a description is refused that reaches the server only at the second try', async () => {
  const owner = await app.signIn('linwan')
  const productionId = await app.produce('staged')
  const { library, page, heard } = await app.openReady(productionId, owner)
  page.isFormOpen = true
  const path = app.pathOf(productionId, 'person-generations')
  await app.order({ path, method: 'POST', does: 'drop-request', times: 1 })
  expect(await library.prepareGenerate('不通过', undefined, isWanted, '')).toBe(false)
  // The lost request leaves the outcome unknown, so the order stays pending. That differs from a
  // refusal, which frees the form.
  expect([library.pending, heard.finished]).toEqual([true, ['unknown']])
  expect(await library.prepareGenerate('不通过', undefined, isWanted, '')).toBe(false)
  expect([library.error, library.pending]).toEqual(['提交内容未通过检查，请检查照片或填写内容后重试', false])
  // The second try reaches the server and is refused. That shows as an error in the form and adds
  // no second report.
  expect(heard.finished).toEqual(['unknown'])
})

it('shows somebody again who was left while the role was being given to them', async () => {
  const owner = await app.signIn('linwan')
  const productionId = await app.produce('direct')
  const { library, page, heard } = await app.openReady(productionId, owner)
  page.isFormOpen = true
  await library.prepareGenerate('短发', undefined, isWanted, '')
  app.pass(25)
  await library.recover()
  await app.until(() => expect([heard.finished, library.libraryItems[0]?.ready]).toEqual([['completed'], true]))
  page.isFormOpen = false
  const personId = library.libraryItems[0]?.person_id ?? ''
  await library.openLibraryItem(personId)
  const path = app.pathOf(productionId, 'person-use-views')
  await app.order({ path, method: 'POST', does: 'answer-late', delayMs: 80, times: 1 })
  // Left running on purpose: the late answer has to arrive after the preview was closed and opened
  // again for the same person.
  const left = library.confirm()
  library.close()
  await library.openLibraryItem(personId)
  await left
  // The reopened preview must end its loading with a failed read instead of waiting forever.
  // Reloading then makes it usable, with no pending choice left over.
  expect([library.preview?.loading, library.preview?.readFailed]).toEqual([false, true])
  await library.reloadPreview()
  expect([library.imageReady, library.pending, library.error]).toEqual([true, false, ''])
})

it('lets the creator ask for somebody else in the same form, once a second look says that the drawing has failed', async () => {
  const owner = await app.signIn('linwan')
  const { library, page, heard } = await app.openReady(await app.produce('staged'), owner)
  page.isFormOpen = true
  await library.prepareGenerate('失败', undefined, isWanted, '')
  app.pass(5)
  await library.recover()
  // The first look reports the failure and the second reports it again and clears the order. Only
  // then is a different wish accepted in the same form.
  await library.recoverGeneration()
  expect([heard.finished, library.pending]).toEqual([['failed', 'failed'], false])
  expect(await library.prepareGenerate('短发', undefined, isWanted, '')).toBe(true)
})

it('gives the role to whoever is chosen while somebody else is drawn for it', async () => {
  const owner = await app.signIn('linwan')
  const { library, page, staged } = await app.openReady(await app.produce('staged'), owner)
  page.isFormOpen = true
  await library.prepareGenerate('短发', undefined, isWanted, '')
  page.isFormOpen = false
  await library.openLibraryItem('person-suyun')
  // Two kinds of waiting are kept apart: the role still has a drawing under way, but the person on
  // view is not held up and can be confirmed.
  expect([library.pending, library.previewPending]).toEqual([true, false])
  await library.confirm()
  app.pass(30)
  await library.recover()
  await app.until(() => expect(library.libraryItems.some((item) => item.creationMode === 'ai')).toBe(true))
  // The drawn person does reach the library, yet must not replace the one who was confirmed while
  // the drawing ran.
  expect([staged.value['role-1']?.personId, library.error]).toEqual(['person-suyun', ''])
})

it('gives one role to somebody of the library, while another gets whoever is drawn for it', async () => {
  const owner = await app.signIn('linwan')
  const { library, page, staged } = await app.openReady(await app.produce('staged'), owner)
  page.isFormOpen = true
  await library.prepareGenerate('短发', undefined, isWanted, '')
  Object.assign(page, { isFormOpen: false, roleId: 'role-2' })
  await library.openLibraryItem('person-suyun')
  await library.confirm()
  app.pass(30)
  await library.recover()
  // The order of the keys counts here, as an object keeps string keys in the order they were
  // added: first the confirmed 'role-2', then 'role-1' when its drawing is done.
  await app.until(() => expect(Object.keys(staged.value)).toEqual(['role-2', 'role-1']))
  expect(staged.value['role-2']?.personId).toBe('person-suyun')
})

it('gives two roles to those who were drawn for them one after the other', async () => {
  const owner = await app.signIn('linwan')
  const productionId = await app.produce('staged')
  const before = await app.openReady(productionId, owner)
  for (const roleId of ['role-1', 'role-2']) {
    Object.assign(before.page, { isFormOpen: true, roleId })
    // Starts a separate creation each time, so the order for 'role-2' does not run into the one
    // still open for 'role-1'.
    expect(await before.library.beginIndependentCreation()).toBe(true)
    expect(await before.library.prepareGenerate('短发', undefined, isWanted, '')).toBe(true)
  }
  before.close()
  app.pass(30)
  const { staged } = await app.openReady(productionId, owner, 'role-2')
  // Sorted, because either role may be filled first once the library has been opened again. The
  // check after it makes sure that they did not get the same person.
  await app.until(() => expect(Object.keys(staged.value).sort()).toEqual(['role-1', 'role-2']))
  expect(staged.value['role-1']?.personId).not.toBe(staged.value['role-2']?.personId)
})

it('gives a role to whoever was ordered for it last, when several were left to the server', async () => {
  const owner = await app.signIn('linwan')
  const productionId = await app.produce('staged')
  const before = await app.openReady(productionId, owner)
  for (const [roleId, wish] of [
    ['role-1', '短发'],
    ['role-1', '长发'],
    ['role-2', '短发'],
  ] as const) {
    Object.assign(before.page, { isFormOpen: true, roleId })
    expect(await before.library.beginIndependentCreation()).toBe(true)
    expect(await before.library.prepareGenerate(wish, undefined, isWanted, '')).toBe(true)
  }
  // Takes the second of three drawings: 短发 and then 长发 for 'role-1', 短发 for 'role-2'. The later
  // wish for 'role-1' must win, which relies on the uses being listed in the order they were made.
  const [, last] = await generations(productionId)
  before.close()
  app.pass(30)
  const { staged } = await app.openReady(productionId, owner, 'role-2')
  await app.until(() => expect(Object.keys(staged.value).sort()).toEqual(['role-1', 'role-2']))
  expect(staged.value['role-1']?.generation?.operationKey).toBe(last?.operation_key)
})

it.each([
  ['to whoever was ordered for it last, in place of whom it had', false],
  ['back to nobody who was ordered before its creator chose somebody else', true],
])('gives a role %s, also when another role was seen to since', async (_, isChosenSince) => {
  const owner = await app.signIn('linwan')
  const { library, page, staged } = await app.openReady(await app.produce('staged'), owner)
  const choose = async (personId: string) => {
    await library.openLibraryItem(personId)
    await library.confirm()
  }
  // The role has somebody before the drawing is ordered, so the first case has to replace a person
  // and not just fill an empty role.
  await choose('person-suyun')
  for (const roleId of ['role-1', 'role-2']) {
    Object.assign(page, { isFormOpen: true, roleId })
    expect(await library.beginIndependentCreation()).toBe(true)
    expect(await library.prepareGenerate('短发', undefined, isWanted, '')).toBe(true)
  }
  Object.assign(page, { isFormOpen: false, roleId: 'role-1' })
  // This choice comes after the order, so the finished drawing must leave it alone. Without it the
  // drawn person takes the place of 'person-suyun'.
  if (isChosenSince) await choose('person-shenzhou')
  app.pass(30)
  await library.recover()
  // 'role-2' was ordered last, so waiting for it gives the result for 'role-1' its chance to
  // arrive before that role is checked.
  await app.until(() => expect(staged.value['role-2']?.generation).toBeDefined())
  const { personId } = staged.value['role-1'] ?? {}
  expect(personId).toMatch(isChosenSince ? 'person-shenzhou' : /^person-drawn/)
})

it('keeps an order that never began for its character, whatever is ordered for others', async () => {
  const owner = await app.signIn('linwan')
  const productionId = await app.produce('staged')
  const before = await app.openReady(productionId, owner)
  await before.library.openLibraryItem('person-jianguo')
  const path = app.pathOf(productionId, 'person-preparations')
  // Only the first preparation is lost, the one for 'person-jianguo'. The order for 'role-2' after
  // it goes through and must not push the lost one out.
  await app.order({ path, method: 'POST', does: 'drop-request', times: 1 })
  await before.library.prepareGenerate('话少', undefined, undefined, '')
  Object.assign(before.page, { isFormOpen: true, roleId: 'role-2' })
  await before.library.beginIndependentCreation()
  await before.library.prepareGenerate('短发', undefined, isWanted, '')
  before.close()
  app.pass(30)
  const { library, page } = await app.openReady(productionId, owner, 'role-2')
  await app.until(() => expect(library.pending).toBe(false))
  page.roleId = 'role-1'
  // The lost order belongs to 'role-1' and shows only there: with 'role-2' open nothing was
  // pending, even after a restart.
  expect([library.pending, library.recoverable]).toEqual([true, true])
  await library.recover(true)
  expect((await generations(productionId)).map((use) => use.person_id)).toContain('person-jianguo')
  app.pass(30)
  await library.recover()
  // Leaves the role and comes back, so that the finished order is also shown not to return. Two
  // drawings in all means that neither was ordered twice.
  page.roleId = 'role-2'
  page.roleId = 'role-1'
  expect([library.pending, (await generations(productionId)).length]).toEqual([false, 2])
})

it('offers nothing again that was refused while nobody looked', async () => {
  const owner = await app.signIn('linwan')
  const productionId = await app.produce('staged')
  const { library, page } = await app.openReady(productionId, owner)
  page.isFormOpen = true
  const path = app.pathOf(productionId, 'person-generations')
  await app.order({ path, method: 'POST', does: 'answer-late', delayMs: 40, times: 1 })
  // The form's wish is read from the page at the time of asking, so it turns false while the
  // answer is held back for 40 ms. The refusal must still clear the order.
  const sent = library.prepareGenerate('不通过', undefined, () => page.isFormOpen, '')
  page.isFormOpen = false
  expect([await sent, library.pending]).toEqual([false, false])
})

it.each(['失败', '暂停'])('holds up no other character with a drawing that has stopped (%s)', async (wish) => {
  const owner = await app.signIn('linwan')
  const { library, page } = await app.openReady(await app.produce('staged'), owner)
  page.isFormOpen = true
  await library.prepareGenerate(wish, undefined, isWanted, '')
  page.isFormOpen = false
  app.pass(5)
  await library.recover()
  const held = ['role-1', '', 'role-2'].map((roleId) => {
    page.roleId = roleId
    return library.isHoldingUp
  })
  // A stopped drawing concerns its own role alone, whether it failed or can go on. The empty role
  // and 'role-2' stay free.
  expect(held).toEqual([true, false, false])
})

it('holds up no other asset while somebody is drawn, and shows their face to whoever comes back', async () => {
  const owner = await app.signIn('linwan')
  const { library, page } = await app.openReady(await app.produce('staged'), owner)
  page.isFormOpen = true
  await library.prepareGenerate('短发', undefined, isWanted, '')
  Object.assign(page, { isFormOpen: false, roleId: '' })
  // A running drawing is still pending with no role open, unlike an order that never began, but it
  // holds nothing up there.
  expect([library.pending, library.isHoldingUp]).toEqual([true, false])
  app.pass(30)
  await library.recover()
  await app.until(() => expect(library.pending).toBe(false))
  // The drawing finished while no role was open. Coming back to its role must be enough to show
  // the person with a readable picture, without another recover.
  page.roleId = 'role-1'
  await app.until(() => expect(library.libraryItems[0]).toMatchObject({ source: 'generation', ready: true }))
})

it('lets missing ages be asked for again, once a second look says that they could not be drawn', async () => {
  const owner = await app.signIn('linwan')
  const { library } = await app.openReady(await app.produce('staged'), owner)
  await library.openLibraryItem('person-jianguo')
  expect(await library.prepareGenerate('失败')).toBe(true)
  app.pass(5)
  await library.recover()
  // The plain recover shows the failure but keeps the preview pending. The forced one leaves the
  // message as it is and releases the preview, so the same ages can be ordered again.
  expect([library.preview?.message, library.previewPending]).toEqual(['人物生成失败，请稍后重试', true])
  await library.recover(true)
  expect([library.preview?.message, library.previewPending]).toEqual(['人物生成失败，请稍后重试', false])
  expect(await library.prepareGenerate('沉稳')).toBe(true)
})
