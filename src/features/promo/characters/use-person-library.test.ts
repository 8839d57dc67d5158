import { randomUUID } from 'node:crypto'
import { effectScope, shallowReactive, shallowRef, type EffectScope } from 'vue'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { getConsumerSession, type SessionRecord } from '@/api/consumer-auth'
import { getConsumerLoginIdentity } from '@/features/account/login-identity'
import { answer } from '../../../../service/index'
import { openAccountApp, type AccountApp } from '../../../../tests/support/account-app'
import { validatePromoLocalConfirmation } from '../workbench/commands/local-confirmation'
import { decodePromoImagePayload, decodePromoPreview } from '../workbench/records/image-payload'
import { decodePromoWorkspace, type PromoWorkspace } from '../workbench/records/workspace'
import { createPersonWorkbenchClient } from './person-client'
import type { PersonLibraryContext, StagedPersonConfirmation } from './person-library-types'
import type { PersonUse } from './person-records'
import { createPersonLibraryController } from './use-person-library'

/** Choices are told to the server one by one, or sent together. */
const CHOICES = {
  direct: { asset_confirmation_snapshot: false, automatic_object_assets: true },
  staged: { asset_confirmation_snapshot: true, automatic_object_assets: false },
}

let app: AccountApp
let world: string
let scopes: EffectScope[]
let asked: string[]

async function call(path: string, body?: object): Promise<unknown> {
  const reply = await fetch(`http://localhost${path}`, {
    ...{ method: body ? 'POST' : 'GET', body: body && JSON.stringify(body) },
    headers: {
      Authorization: `Bearer ${getConsumerSession().getAccessToken()}`,
      ...(body && { 'Content-Type': 'application/json' }),
    },
  })
  const record = (await reply.json()) as { data?: unknown }
  return record.data ?? record
}

async function signIn(name: string): Promise<string> {
  const { refreshToken } = (await call(`/dev/sign-in?as=${name}`)) as { refreshToken: string }
  const session = (await call('/api/v1/auth/refresh', { refreshToken, clientChannel: 'native' })) as SessionRecord
  getConsumerSession().setSession({ ...session, refreshToken })
  return getConsumerLoginIdentity()?.userId ?? ''
}

/** Lets the server get on with its work. */
const pass = (seconds: number) => void vi.setSystemTime(Date.now() + seconds * 1000)

/** A production whose story has been read. */
async function produce(road: keyof typeof CHOICES): Promise<string> {
  await call('/dev/promos', { capabilities: CHOICES[road] })
  const source = { work_id: 'story-bookshop', version_id: 'story-bookshop-v1', origin: 'mine' }
  const policy = { points_policy: 'per-stage-v1', expected_initial_points: 1000 }
  const creation = await call('/api/v1/promo-creations', { ...source, ...policy, operation_key: randomUUID() })
  pass(7)
  return (creation as { id: string }).id
}

async function openLibrary(productionId: string, owner: string, roleId = 'role-1') {
  const path = `/api/v2/promo-creations/${productionId}/asset-workbench`
  const readWorkspace = async (): Promise<PromoWorkspace> => decodePromoWorkspace(await call(path))
  const page = shallowReactive({ isActive: true, isPresented: true, owner, roleId, isFormOpen: false })
  const workspace = shallowRef<PromoWorkspace | null>(await readWorkspace())
  const staged = shallowRef<Record<string, StagedPersonConfirmation>>({})
  const heard = { bindings: 0, finished: [] as string[], invalidated: 0 }
  const context: PersonLibraryContext = {
    productionId: () => productionId,
    owner: () => page.owner,
    active: () => page.isActive,
    entryPresented: () => page.isPresented,
    entryScopeRevision: () => null,
    role: () => ({ entityRef: page.roleId, name: '林晚' }),
    workspace: () => workspace.value,
    runtime: createPersonWorkbenchClient,
    stagedPerson: (role) => staged.value[role],
    stageConfirmation: (one) => void (staged.value = { ...staged.value, [one.roleId]: one }),
    bindingChanged: () => void (heard.bindings += 1),
    generationStarted: () => undefined,
    generationFinished: (_key, outcome) => void heard.finished.push(outcome),
    async generationImage(job, candidate, size) {
      const { candidate_set_ref, candidate_key, outputs } = candidate
      const source_result = { operation_key: job.operation_key, candidate_set_ref, candidate_key }
      const query = { requirement_id: job.requirement_id, source_result }
      const rendition = size === 'preview' ? 'preview' : size ? 'thumbnail' : undefined
      const image = await call(`${path}/results/preview`, { ...query, ...(rendition && { rendition }) })
      const { image: medium } = outputs
      if (!medium) throw new Error('no picture')
      if (size === true) return (image as { url: string }).url
      return (size ? decodePromoPreview : decodePromoImagePayload)(image, medium).url
    },
    formOpen: () => page.isFormOpen,
    previewHidden: () => false,
    refreshBindings: async () => void (workspace.value = await readWorkspace()),
    invalidated: () => void (heard.invalidated += 1),
  }
  const scope = effectScope()
  scopes.push(scope)
  const library = scope.run(() => createPersonLibraryController(context))
  if (!library) throw new Error('no library')
  return { library, page, workspace, staged, heard, close: () => scope.stop() }
}

const until = (check: () => void) => vi.waitFor(check, { timeout: 8000, interval: 10 })

beforeEach(() => {
  vi.useFakeTimers({ toFake: ['Date'] })
  app = openAccountApp()
  world = randomUUID()
  scopes = []
  asked = []
  vi.stubGlobal('fetch', async (url: string, init: RequestInit = {}) => {
    const headers = new Headers(init.headers)
    headers.set('x-service-world', world)
    const path = url.replace(/^https?:\/\/[^/]+/, '')
    if (!path.startsWith('/dev')) asked.push(`${init.method ?? 'GET'} ${path}`)
    const reply = await answer(new Request(`http://localhost${path}`, { ...init, headers, signal: null }), {
      isLocal: true,
    })
    if (reply.type === 'error') throw new TypeError('The connection broke')
    return reply
  })
})
afterEach(() => {
  scopes.forEach((scope) => scope.stop())
  app.close()
  vi.useRealTimers()
})

const order = (fault: object) => call('/dev/faults', fault)
const sentTo = (route: string) => asked.filter((one) => one.includes(route))
const usesOf = async (productionId: string) =>
  ((await call(`/api/v2/promo-creations/${productionId}/asset-workbench/person-uses`)) as { items: PersonUse[] }).items

/** With everything read that the wizard reads before it shows persons. */
async function openReady(productionId: string, owner: string, roleId?: string) {
  const opened = await openLibrary(productionId, owner, roleId)
  await opened.library.prepareDisplay()
  await until(() => expect(opened.library.restored).toBe(true))
  return opened
}

it('shows persons together with their faces, four at a time; a lost picture costs only itself', async () => {
  const owner = await signIn('linwan')
  const { library } = await openReady(await produce('direct'), owner)
  const shown = () => library.libraryItems.map((item) => [item.display_name, item.thumbnail !== ''])
  const first = ['青禾', '沈舟', '苏云', '建国'].map((name) => [name, true])
  expect(shown()).toEqual(first)
  const more = library.refresh(true)
  expect(library.moreState).toBe('loading')
  expect(shown()).toEqual(first)
  await more
  expect(shown().slice(4)).toEqual([
    ['晚晴', true],
    ['阿浪', true],
    ['无名氏', false],
    ['雅兰', true],
  ])
  expect(library.libraryItems[6]).toMatchObject({ thumbnailFailed: true, ready: true })
  expect([library.entryError, library.moreState, library.hasMore]).toEqual(['', null, true])
})

it('shows whoever was tapped last', async () => {
  const owner = await signIn('linwan')
  const { library } = await openReady(await produce('direct'), owner)
  await order({ path: '/api/v2/*', method: 'GET', does: 'answer-late', delayMs: 80, times: 1 })
  const late = library.openLibraryItem('person-qinghe')
  await library.openLibraryItem('person-suyun')
  await late
  expect(library.preview).toMatchObject({ personId: 'person-suyun', loading: false })
  expect(library.preview?.periods.flatMap((period) => period.images.map((image) => image.key)).join()).not.toContain(
    'qinghe',
  )
  expect([library.imageReady, library.error]).toEqual([true, ''])
})

it('reads a person again, without a word, when the library changes meanwhile', async () => {
  const owner = await signIn('linwan')
  const { library } = await openReady(await produce('direct'), owner)
  await order({ path: '/api/v2/*', method: 'GET', does: 'answer-late', delayMs: 60, times: 1 })
  const opening = library.openLibraryItem('person-shenzhou')
  await library.refresh(true)
  await opening
  expect(library.items.length).toBeGreaterThan(4)
  expect([library.preview?.readFailed, library.imageReady, library.error]).toEqual([undefined, true, ''])
})

/** Goes on with what was interrupted, as often as the sheet offers it. */
async function retry({ library }: Awaited<ReturnType<typeof openLibrary>>): Promise<void> {
  expect([library.pending, library.recoverable]).toEqual([true, true])
  await library.recover(true)
}

it('gives a role once, although the answer was lost and the app was closed', async () => {
  const owner = await signIn('linwan')
  const productionId = await produce('direct')
  const before = await openReady(productionId, owner)
  await before.library.openLibraryItem('person-qinghe')
  const confirmations = `/api/v2/promo-creations/${productionId}/asset-workbench/person-uses`
  await order({ path: confirmations, method: 'POST', does: 'drop-answer', times: 1 })
  await before.library.confirm()
  expect([before.library.error, before.library.action]).toEqual(['确认未完成，请重试', 'confirm'])
  before.close()

  const after = await openReady(productionId, owner)
  const { library, heard } = after
  await library.openLibraryItem('person-qinghe')
  expect([library.preview?.loading, library.imageReady, library.confirmationPending]).toEqual([false, true, true])
  pass(5)
  await library.recover()
  expect([library.selected, library.pending, library.confirmedPreview]).toEqual(['person-qinghe', false, true])
  await library.confirm()
  expect(library.preview === null).toBe(true)
  expect((await usesOf(productionId)).map((use) => use.kind)).toEqual(['person-role'])
  expect(heard.bindings).toBe(1)
})

it('sends a confirmation again that never reached the server', async () => {
  const owner = await signIn('linwan')
  const productionId = await produce('direct')
  const opened = await openReady(productionId, owner)
  const { library } = opened
  await library.openLibraryItem('person-qinghe')
  const confirmations = `/api/v2/promo-creations/${productionId}/asset-workbench/person-uses`
  await order({ path: confirmations, method: 'POST', does: 'drop-request', times: 1 })
  await library.confirm()
  await library.recover()
  await retry(opened)
  pass(5)
  await library.recover()
  expect([library.selected, library.preview === null, library.pending]).toEqual(['person-qinghe', true, false])
  expect(new Set(sentTo('POST /api/v2').filter((one) => one.endsWith('/person-uses'))).size).toBe(1)
})

it('keeps a choice on the phone until all are sent together', async () => {
  const owner = await signIn('linwan')
  const { library, staged } = await openReady(await produce('staged'), owner)
  await library.openLibraryItem('person-suyun')
  await library.confirm()
  expect([library.preview === null, library.selected, sentTo('POST /api/v2')]).toEqual([true, 'person-suyun', []])
  const [confirmation] = Object.values(staged.value)
  expect(validatePromoLocalConfirmation(confirmation)).toMatchObject({ roleId: 'role-1', personId: 'person-suyun' })
  expect(Object.keys(confirmation?.bindingRevisions ?? {})).toEqual(['role-1-identity', 'role-1-young', 'role-1-old'])
  const images = confirmation && (await library.restoreConfirmationImages(confirmation, () => true))
  expect(Object.values(images ?? {}).map((url) => url.slice(0, 11))).toEqual(['data:image/', 'data:image/'])
  await library.openLibraryItem('person-suyun')
  expect(library.confirmedPreview).toBe(true)
  await library.openLibraryItem('person-shenzhou')
  expect(library.confirmedPreview).toBe(false)
})

const generations = async (productionId: string) =>
  (await usesOf(productionId)).filter((use) => use.kind === 'person-generation')
const isWanted = () => true

it('draws somebody once, however often the same form is sent', async () => {
  const owner = await signIn('linwan')
  const productionId = await produce('staged')
  const { library, page, heard } = await openReady(productionId, owner)
  page.isFormOpen = true
  const path = `/api/v2/promo-creations/${productionId}/asset-workbench/*`
  await order({ path, method: 'POST', does: 'drop-answer', times: 1 })
  expect(await library.prepareGenerate('短发，爱笑', undefined, isWanted, '')).toBe(true)
  expect(library.formGenerating).toBe(true)
  expect(await library.prepareGenerate('短发，爱笑', undefined, isWanted, '')).toBe(true)
  expect(await library.prepareGenerate('长发', undefined, isWanted, '')).toBe(false)
  expect(library.error).toBe('当前人物仍在处理中，请稍后再试')
  expect((await generations(productionId)).length).toBe(1)
  expect(library.generatingPeople.map((person) => person.name)).toEqual(['青禾'])
  pass(30)
  await library.recover()
  await until(() => expect(heard.finished).toEqual(['completed']))
  const chosen = { label: '青禾', selected: true, source: 'generation', ready: true }
  await until(() => expect(library.libraryItems[0]).toMatchObject(chosen))
  expect([library.pending, library.formGenerating]).toEqual([false, false])
})

it('lets a refused description be changed', async () => {
  const owner = await signIn('linwan')
  const productionId = await produce('staged')
  const { library, page, heard } = await openReady(productionId, owner)
  page.isFormOpen = true
  expect(await library.prepareGenerate('不通过', undefined, isWanted, '')).toBe(false)
  expect([library.error, library.pending]).toEqual(['提交内容未通过检查，请检查照片或填写内容后重试', false])
  expect(heard.finished).toEqual([])
  expect(await library.prepareGenerate('短发', undefined, isWanted, '')).toBe(true)
})

it('lets another person be chosen after a drawing has failed, also after a restart', async () => {
  const owner = await signIn('linwan')
  const productionId = await produce('staged')
  const before = await openReady(productionId, owner)
  before.page.isFormOpen = true
  await before.library.prepareGenerate('失败', undefined, isWanted, '')
  pass(5)
  await before.library.recover()
  expect([before.heard.finished, before.library.pending]).toEqual([['failed'], true])
  before.close()
  const { library } = await openReady(productionId, owner)
  expect(library.pending).toBe(true)
  await library.openLibraryItem('person-suyun')
  expect([library.pending, library.imageReady]).toEqual([false, true])
  await library.confirm()
  expect(library.selected).toBe('person-suyun')
})
