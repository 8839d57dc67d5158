import { afterEach, beforeEach, expect, it } from 'vitest'
import { openPersonApp, type PersonApp } from '../../../../tests/support/person-library'

let app: PersonApp
beforeEach(() => void (app = openPersonApp()))
afterEach(() => app.close())

const isWanted = () => true

/** Somebody who was drawn for the first role, and then anew in the first of their two ages. */
async function drawTwice() {
  const owner = await app.signIn('linwan')
  const productionId = await app.produce('staged')
  const opened = await app.openReady(productionId, owner)
  const { library, page } = opened
  page.isFormOpen = true
  await library.prepareGenerate('短发', undefined, isWanted, '')
  app.pass(30)
  await library.recover()
  page.isFormOpen = false
  await app.until(() => expect(library.libraryItems[0]).toMatchObject({ source: 'generation', ready: true }))
  const personId = library.libraryItems[0]?.person_id ?? ''
  await library.openLibraryItem(personId)
  const periodId = library.preview?.periods[0]?.id
  expect(await library.prepareGenerate('长发', undefined, isWanted, '', periodId)).toBe(true)
  library.close()
  app.pass(30)
  await library.recover()
  const [first = '', second = ''] = (await app.usesOf(productionId)).map((use) => use.operation_key)
  return { ...opened, owner, productionId, personId, first, second }
}

it('shows whoever was drawn anew at once, and gives them the role', async () => {
  const { library, personId, staged, second } = await drawTwice()
  await app.until(() => expect(library.libraryItems[0]).toMatchObject({ person_id: personId, ready: true }))
  await library.openLibraryItem(personId)
  expect([library.preview?.sourceGeneration, library.imageReady]).toEqual([second, true])
  await library.confirm()
  expect(staged.value['role-1']?.generation?.operationKey).toBe(second)
})

it('sells no age again that there is a picture of, also after a restart', async () => {
  const before = await drawTwice()
  before.close()
  const { library } = await app.openReady(before.productionId, before.owner)
  await library.openLibraryItem(before.personId)
  expect(library.preview?.periods.map((period) => period.state)).toEqual(['ready', 'ready'])
  expect(await library.prepareGenerate('话少')).toBe(false)
  expect(await app.usesOf(before.productionId)).toHaveLength(2)
})

it('keeps a newer drawing when it reads whom the server had drawn by itself', async () => {
  const { library, personId, first, second } = await drawTwice()
  await library.loadInitialCandidate(first)
  await library.openLibraryItem(personId)
  expect([library.hasInitialCandidate(first), library.preview?.sourceGeneration]).toEqual([true, second])
})
