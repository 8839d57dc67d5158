/*
 * Runs the person library as a whole against a test server that can be told to refuse, answer
 * late, hang, or lose a request or an answer. A test signs somebody in, makes a production, opens
 * the library on it and then acts as a creator would. What counts is what the library shows
 * afterwards and which requests were sent. Every test gets an app of its own. Promises are left
 * unawaited on purpose where something has to happen while they run.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { storage } from '@/platform/storage'
import { openPersonApp, type PersonApp } from '../../../../tests/support/person-library'
import { validatePromoLocalConfirmation } from '../workbench/commands/local-confirmation'

let app: PersonApp
// The void keeps the app from being returned to vitest, which would take a returned function for a
// cleanup.
beforeEach(() => void (app = openPersonApp()))
afterEach(() => app.close())

it('shows persons together with their faces, four at a time; a lost picture costs only itself', async () => {
  const owner = await app.signIn('linwan')
  const { library } = await app.openReady(await app.produce('direct'), owner)
  const shown = () => library.libraryItems.map((item) => [item.display_name, item.thumbnail !== ''])
  const first = ['青禾', '沈舟', '苏云', '建国'].map((name) => [name, true])
  expect(shown()).toEqual(first)
  // Not awaited yet: 'loading' is set before the first wait in showMore, so it can be seen at once
  // while the row still has its four persons.
  const more = library.refresh(true)
  expect(library.moreState).toBe('loading')
  expect(shown()).toEqual(first)
  await more
  // 无名氏 has no picture to show. A face that failed counts as settled, so the row grows to eight
  // all the same.
  expect(shown().slice(4)).toEqual([
    ['晚晴', true],
    ['阿浪', true],
    ['无名氏', false],
    ['雅兰', true],
  ])
  // Index 6 is the third of the second four, the one whose picture was lost.
  expect(library.libraryItems[6]).toMatchObject({ thumbnailFailed: true, ready: true })
  expect([library.entryError, library.moreState, library.hasMore]).toEqual(['', null, true])
})

it('finds more persons also when the server has forgotten where the row ended', async () => {
  const owner = await app.signIn('linwan')
  const { library } = await app.openReady(await app.produce('direct'), owner)
  // Only the first request is refused with 410. The row must get from four to eight without the
  // creator noticing.
  await app.order({ path: app.pathOf('*', 'persons'), does: 'refuse', status: 410, times: 1 })
  await library.refresh(true)
  expect([library.libraryItems.length, library.moreState]).toEqual([8, null])
})

/** From now on, somebody new stands at the top of the list. */
function welcomePerson(): void {
  // Taken before the stub is set; calling fetch inside it would call the stub itself.
  const send = fetch
  vi.stubGlobal('fetch', async (url: string, init?: RequestInit) => {
    const reply = await send(url, init)
    // Requests with a cursor pass unchanged, so the new person appears on the first page alone.
    if (!url.includes('/persons?') || url.includes('cursor=')) return reply
    const page = (await reply.json()) as { items: object[] }
    return Response.json({ ...page, items: [{ ...page.items[0], person_id: 'person-new' }, ...page.items] })
  })
}

it.each(['nobody', 'somebody'])(
  'shows the next persons at the end of the row also when %s new has come',
  async (who) => {
    const owner = await app.signIn('linwan')
    // Enough persons that a fourth step of four is still full: 16 of 18.
    await app.call('/dev/promos', { personCount: 18 })
    const { library, page } = await app.openReady(await app.produce('direct'), owner)
    await library.refresh(true)
    await library.refresh(true)
    page.isActive = false
    if (who === 'somebody') welcomePerson()
    // Emptied while the page is away, so that the count below covers only what the return asks
    // for.
    app.asked.length = 0
    page.isActive = true
    // The return reads the first page again and nothing more. The row held twelve persons before,
    // and the next step has to end at 16 although the pages after the first are known.
    await app.until(() => expect(app.sentTo('/persons?')).toHaveLength(1))
    await library.refresh(true)
    expect([library.libraryItems.length, library.moreState, library.entryError]).toEqual([16, null, ''])
  },
)

it('asks once for the next persons when they can’t be read', async () => {
  const owner = await app.signIn('linwan')
  const { library } = await app.openReady(await app.produce('direct'), owner)
  // Without a limit on its times the refusal lasts, so a loop that kept trying would show up in
  // the count.
  await app.order({ path: app.pathOf('*', 'persons'), does: 'refuse', status: 503 })
  app.asked.length = 0
  await library.refresh(true)
  expect([library.moreState, app.sentTo('/persons?').length]).toEqual(['failed', 1])
})

it('stops asking for persons when the server only repeats them', async () => {
  const owner = await app.signIn('linwan')
  const productionId = await app.produce('direct')
  const send = fetch
  const counted = () => app.sentTo('/persons?').length
  vi.stubGlobal('fetch', async (url: string, init?: RequestInit) => {
    // Without its cursor, every request is answered with the first page.
    const reply = await send(url.replace(/&?cursor=[^&]*/, ''), init)
    if (!url.includes('/persons?')) return reply
    const { items, ...page } = (await reply.json()) as { items: object[] }
    // The new cursor differs each time, so the check for an unmoved cursor doesn't help here. The
    // limit in readNewPersons has to end it: two known persons and a step of four allow the counts
    // 0 and 4, two further pages.
    return Response.json({ ...page, items: items.slice(0, 2), next_cursor: `again-${counted()}` })
  })
  const { library } = await app.openLibrary(productionId, owner)
  await library.prepareDisplay()
  expect([library.entryError, counted() < 5]).toEqual(['人物资产暂未准备好，可重试', true])
})

it('shows a row that nobody has prepared once its faces are there', async () => {
  const owner = await app.signIn('linwan')
  const productionId = await app.produce('direct')
  await app.order({ path: app.pathOf('*', 'persons/*'), does: 'answer-late', delayMs: 80 })
  const { library } = await app.openLibrary(productionId, owner)
  // Nobody calls prepareDisplay here. Waiting for the first moment at which somebody is shown
  // proves that the pictures, 80 ms late, were waited for.
  await app.until(() => expect(library.libraryItems).not.toHaveLength(0))
  expect(library.libraryItems.map((item) => item.thumbnail !== '')).toEqual(Array(4).fill(true))
})

it('asks again for a face that was lost, once somebody looks after the row', async () => {
  const owner = await app.signIn('linwan')
  const productionId = await app.produce('direct')
  // One refusal costs one face; the other three are read as usual.
  await app.order({ path: app.pathOf('*', 'persons/*'), does: 'refuse', status: 503, times: 1 })
  const { library } = await app.openReady(productionId, owner)
  const lost = () => library.libraryItems.filter((item) => item.thumbnailFailed).length
  expect(lost()).toBe(1)
  await library.refresh()
  // The refresh doesn't wait for faces once the row has been shown, so the test has to.
  await app.until(() => expect(lost()).toBe(0))
})

it('asks again for the faces that were lost, once the pictures of somebody can be read', async () => {
  const owner = await app.signIn('linwan')
  const productionId = await app.produce('direct')
  // Four refusals, one for each face of the first row.
  await app.order({ path: app.pathOf('*', 'persons/*'), does: 'refuse', status: 503, times: 4 })
  const { library } = await app.openReady(productionId, owner)
  const lost = () => library.libraryItems.filter((item) => item.thumbnailFailed).length
  expect(lost()).toBe(4)
  // Nobody refreshes the row here: reading one person's pictures with success is what brings the
  // lost faces back.
  await library.openLibraryItem('person-qinghe')
  await app.until(() => expect(lost()).toBe(0))
})

it('takes no face for a broken one because everything is read anew meanwhile', async () => {
  const owner = await app.signIn('linwan')
  const { library } = await app.openReady(await app.produce('direct'), owner)
  await library.openLibraryItem('person-qinghe')
  await app.order({ path: app.pathOf('*', 'persons/*'), does: 'answer-late', delayMs: 60, times: 4 })
  const more = library.refresh(true)
  // Eight persons are known by now, but their faces are still on their way, which is the moment
  // the reload must fall into.
  await app.until(() => expect(library.items).toHaveLength(8))
  await library.reloadPreview()
  await more
  // toMatchObject also compares the length of the list, so no face but that of 无名氏 may be marked
  // as failed.
  expect([library.moreState, library.libraryItems.filter((item) => item.thumbnailFailed)]).toMatchObject([
    null,
    [{ display_name: '无名氏' }],
  ])
})

it('shows whoever was tapped last', async () => {
  const owner = await app.signIn('linwan')
  const { library } = await app.openReady(await app.produce('direct'), owner)
  // Only the next read is late, the one for the first person tapped, so its answer comes after
  // that of the second.
  await app.order({ path: '/api/v2/*', method: 'GET', does: 'answer-late', delayMs: 80, times: 1 })
  const late = library.openLibraryItem('person-qinghe')
  await library.openLibraryItem('person-suyun')
  await late
  expect(library.preview).toMatchObject({ personId: 'person-suyun', loading: false })
  // The late answer mustn't mix its pictures into the sheet of the person tapped last.
  expect(library.preview?.periods.flatMap((period) => period.images.map((image) => image.key)).join()).not.toContain(
    'qinghe',
  )
  expect([library.imageReady, library.error]).toEqual([true, ''])
})

it('reads a person again, without a word, when the library changes meanwhile', async () => {
  const owner = await app.signIn('linwan')
  const { library } = await app.openReady(await app.produce('direct'), owner)
  await app.order({ path: '/api/v2/*', method: 'GET', does: 'answer-late', delayMs: 60, times: 1 })
  const opening = library.openLibraryItem('person-shenzhou')
  // The row grows while the person is still being read. The sheet must end up complete, with no
  // failure shown.
  await library.refresh(true)
  await opening
  expect(library.items.length).toBeGreaterThan(4)
  expect([library.preview?.readFailed, library.imageReady, library.error]).toEqual([undefined, true, ''])
})

/** Goes on with what was interrupted, as often as the sheet offers it. */
async function retry({ library }: Awaited<ReturnType<PersonApp['openReady']>>): Promise<void> {
  expect([library.pending, library.recoverable]).toEqual([true, true])
  await library.recover(true)
}

it('gives a role once, although the answer was lost and the app was closed', async () => {
  const owner = await app.signIn('linwan')
  const productionId = await app.produce('direct')
  const before = await app.openReady(productionId, owner)
  await before.library.openLibraryItem('person-qinghe')
  const confirmations = `/api/v2/promo-creations/${productionId}/asset-workbench/person-uses`
  // The server carries out the confirmation and only its answer is lost, so sending it as a new
  // one would give the role twice.
  await app.order({ path: confirmations, method: 'POST', does: 'drop-answer', times: 1 })
  await before.library.confirm()
  expect([before.library.error, before.library.action]).toEqual(['确认未完成，请重试', 'confirm'])
  before.close()

  // A second opening by the same owner has nothing in memory and must find the open confirmation
  // in what was written down.
  const after = await app.openReady(productionId, owner)
  const { library, heard } = after
  await library.openLibraryItem('person-qinghe')
  // The sheet can be read although the confirmation isn't settled yet.
  expect([library.preview?.loading, library.imageReady, library.confirmationPending]).toEqual([false, true, true])
  app.pass(5)
  await library.recover()
  expect([library.selected, library.pending, library.confirmedPreview]).toEqual(['person-qinghe', false, true])
  await library.confirm()
  expect(library.preview === null).toBe(true)
  // One use on the server and one message to the wizard, although the confirmation was taken up
  // again and confirm was called twice.
  expect((await app.usesOf(productionId)).map((use) => use.kind)).toEqual(['person-role'])
  expect(heard.bindings).toBe(1)
})

it('sends a confirmation again that never reached the server', async () => {
  const owner = await app.signIn('linwan')
  const productionId = await app.produce('direct')
  const opened = await app.openReady(productionId, owner)
  const { library } = opened
  await library.openLibraryItem('person-qinghe')
  const confirmations = `/api/v2/promo-creations/${productionId}/asset-workbench/person-uses`
  // Here the request itself is lost, so the server knows nothing of it and it must be sent again.
  await app.order({ path: confirmations, method: 'POST', does: 'drop-request', times: 1 })
  await library.confirm()
  await library.recover()
  await retry(opened)
  app.pass(5)
  await library.recover()
  expect([library.selected, library.preview === null, library.pending]).toEqual(['person-qinghe', true, false])
  expect(new Set(app.sentTo('POST /api/v2').filter((one) => one.endsWith('/person-uses'))).size).toBe(1)
})

it('shows the faces of whoever was given a role a moment ago', async () => {
  const owner = await app.signIn('linwan')
  const { library } = await app.openReady(await app.produce('direct'), owner)
  await library.openLibraryItem('person-qinghe')
  await library.confirm()
  app.pass(5)
  await library.recover()
  // The first 11 characters are just 'data:image/', enough to tell a loaded picture from an empty
  // string.
  const faces = () => Object.values(library.selectedTiles).map((tile) => tile.thumbnail.slice(0, 11))
  await app.until(() => expect(faces()).toEqual(['data:image/', 'data:image/']))
})

it('keeps a choice on the phone until all are sent together', async () => {
  const owner = await app.signIn('linwan')
  const { library, staged } = await app.openReady(await app.produce('staged'), owner)
  await library.openLibraryItem('person-suyun')
  await library.confirm()
  // In a staged production the sheet closes and the person counts as selected, yet nothing has
  // been posted.
  expect([library.preview === null, library.selected, app.sentTo('POST /api/v2')]).toEqual([true, 'person-suyun', []])
  const [confirmation] = Object.values(staged.value)
  expect(validatePromoLocalConfirmation(confirmation)).toMatchObject({ roleId: 'role-1', personId: 'person-suyun' })
  // The confirmation carries a revision for every requirement of the role, not just for the look
  // that is shown.
  expect(Object.keys(confirmation?.bindingRevisions ?? {})).toEqual(['role-1-identity', 'role-1-young', 'role-1-old'])
  const images = confirmation && (await library.restoreConfirmationImages(confirmation, () => true))
  expect(Object.values(images ?? {}).map((url) => url.slice(0, 11))).toEqual(['data:image/', 'data:image/'])
  await library.openLibraryItem('person-suyun')
  // The mark goes with the person who was staged: it comes back for the same one and is missing
  // for another.
  expect(library.confirmedPreview).toBe(true)
  await library.openLibraryItem('person-shenzhou')
  expect(library.confirmedPreview).toBe(false)
})

it.each(['an older list is still on its way', 'somebody is being drawn'])(
  'shows who was given a role elsewhere also when %s',
  async (when) => {
    const owner = await app.signIn('linwan')
    const productionId = await app.produce('direct')
    const { library, workspace } = await app.openReady(productionId, owner)
    if (when === 'somebody is being drawn') await library.prepareGenerate('短发')
    else {
      await app.order({ path: app.pathOf(productionId, 'person-uses'), does: 'answer-late', delayMs: 300, times: 1 })
      // Left running: its list is 300 ms late and was asked for before the other role was given,
      // so it mustn't overwrite the newer one.
      void library.recover()
    }
    // A second library on the same production stands for another place where the role is given.
    const elsewhere = await app.openReady(productionId, owner, 'role-2')
    await elsewhere.library.openLibraryItem('person-qinghe')
    await elsewhere.library.confirm()
    app.pass(5)
    await elsewhere.library.recover()
    // Handed over by hand, as the page would after reading the production again.
    workspace.value = elsewhere.workspace.value
    await library.readUsesAgain()
    expect(library.selectedPersons).toEqual({ 'role-2': 'person-qinghe' })
  },
)

it('frees a role whose last confirmation never reached the server', async () => {
  const owner = await app.signIn('linwan')
  const productionId = await app.produce('direct')
  const { library } = await app.openReady(productionId, owner)
  await library.openLibraryItem('person-qinghe')
  await app.order({ path: app.pathOf(productionId, 'person-uses'), method: 'POST', does: 'drop-request', times: 1 })
  await library.confirm()
  // The creator may go on to something else although the confirmation is still open.
  expect(await library.beginIndependentCreation()).toBe(true)
  await library.openLibraryItem('person-suyun')
  await library.confirm()
  // The older confirmation still holds the role, so a second person is refused until recover has
  // cleared it up.
  expect(library.error).toBe('该角色仍在处理上次选择，请稍后重试')
  await library.recover()
  await library.confirm()
  // The lost confirmation left no trace: the only use is the one for the second person.
  expect([library.error, (await app.usesOf(productionId)).length]).toEqual(['', 1])
})

it('begins with nothing for somebody else, and with their own notes for whoever comes back', async () => {
  const owner = await app.signIn('linwan')
  const productionId = await app.produce('direct')
  const first = await app.openReady(productionId, owner)
  await first.library.openLibraryItem('person-qinghe')
  await app.order({ path: app.pathOf(productionId, 'person-uses'), method: 'POST', does: 'drop-request', times: 1 })
  await first.library.confirm()
  const other = await app.signIn('heqingshan')
  // The expectation follows without a wait, so everything of the first owner must be gone as soon
  // as the owner changes.
  first.page.owner = other
  const { library } = first
  expect([library.libraryItems, library.preview, library.pending, library.uses]).toEqual([[], null, false, []])
  await app.signIn('linwan')
  first.page.owner = owner
  // The open confirmation was kept for its owner and is found again, with no request needed first.
  expect(library.pending).toBe(true)
})

it('shows nothing of a preparation during which the page was left', async () => {
  const owner = await app.signIn('linwan')
  const { library, page } = await app.openLibrary(await app.produce('direct'), owner)
  await app.order({ path: app.pathOf('*', 'persons'), does: 'hang', times: 1 })
  // Not awaited, since the request hangs and might never end.
  void library.prepareDisplay()
  page.isActive = false
  // Leaving the page is no failure, so there is no error to show.
  expect([library.entryReady, library.items, library.entryError]).toEqual([false, [], ''])
  page.isActive = true
  // The preparation that was left mustn't block this one, which reads everything from the start.
  await library.prepareDisplay()
  expect([library.entryReady, library.libraryItems.length]).toEqual([true, 4])
})

it('clears everybody away once the production is refused', async () => {
  const owner = await app.signIn('linwan')
  const productionId = await app.produce('direct')
  const { library, heard } = await app.openReady(productionId, owner)
  // Everything of this production is refused from now on, so the row can't come back through
  // another request.
  await app.order({ path: app.pathOf(productionId, '*'), does: 'refuse', status: 403 })
  await library.refresh()
  // A refused refresh is enough: the wizard hears of it and the persons are gone.
  await app.until(() => expect([heard.invalidated > 0, library.libraryItems]).toEqual([true, []]))
})

it('sends nothing that the phone can not write down', async () => {
  const owner = await app.signIn('linwan')
  const { library } = await app.openReady(await app.produce('direct'), owner)
  await library.openLibraryItem('person-qinghe')
  // Behaves like a full storage. An operation must be written down before it is sent, or it
  // couldn't be taken up again after a loss.
  vi.spyOn(storage, 'set').mockImplementation(() => {
    throw new Error('full')
  })
  await library.confirm()
  expect(library.error).toBe('无法保存恢复信息，请检查本机存储后重试')
  library.close()
  expect(await library.prepareGenerate('短发', undefined, () => true, '')).toBe(false)
  expect([library.error, library.pending]).toEqual(['无法保存恢复信息，请检查本机存储后重试', false])
  // Neither the confirmation nor the drawing may have reached the server.
  expect(app.sentTo('POST /api/v2')).toEqual([])
})

it.each(['person-preparations', 'person-use-views'])(
  'offers to go on when %s was lost, and gives the role to nobody else than who is looked at',
  async (route) => {
    const owner = await app.signIn('linwan')
    const productionId = await app.produce('direct')
    const { library } = await app.openReady(productionId, owner)
    await library.openLibraryItem('person-qinghe')
    // Both routes come before the confirmation itself, so at this point the role hasn't been asked
    // for yet.
    await app.order({ path: app.pathOf(productionId, route), method: 'POST', does: 'drop-request', times: 1 })
    await library.confirm()
    expect([library.error, library.recoverable]).toEqual(['确认未完成，请重试', true])
    await library.openLibraryItem('person-suyun')
    // Looking at somebody else gives up the interrupted attempt; going on with it would give the
    // role to the person seen before.
    expect(library.pending).toBe(false)
    await library.confirm()
    app.pass(5)
    await library.recover()
    expect(library.selected).toBe('person-suyun')
  },
)

it('keeps the sheet open while another app is looked at, also while its pictures are on their way', async () => {
  const owner = await app.signIn('linwan')
  const { library, page } = await app.openReady(await app.produce('direct'), owner)
  // Leaves and returns in one go, with no wait between, so that nothing can settle in the
  // meantime.
  const leaveAndReturn = () => {
    page.isActive = false
    page.isActive = true
  }
  await library.openLibraryItem('person-qinghe')
  leaveAndReturn()
  // Checked without a wait: the sheet must have stayed, not been read again.
  expect([library.preview?.personId, library.imageReady]).toEqual(['person-qinghe', true])
  await library.confirm()
  // The choice is still being confirmed when the page is left, and it must close the sheet once it
  // is recovered.
  leaveAndReturn()
  app.pass(5)
  await library.recover()
  await app.until(() => expect([library.selected, library.preview]).toEqual(['person-qinghe', null]))
  // Not awaited, so that the page is left while the pictures are still being read; they must
  // arrive afterwards without another tap.
  void library.openLibraryItem('person-suyun')
  leaveAndReturn()
  await app.until(() => expect([library.preview?.personId, library.imageReady]).toEqual(['person-suyun', true]))
})
