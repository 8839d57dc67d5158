/*
 * Runs the person library's controller without a page, against the service's own `answer` function
 * in place of the network. A stubbed `fetch` passes requests on under one random world id and
 * notes them, so a test can look up what was sent. The order of use is to sign in, produce, then
 * open a library for that production and owner. Sign-in comes first because `call` takes its token
 * from the consumer session at the moment of each request. Closing the app ends every library that
 * was opened through it.
 */
import { randomUUID } from 'node:crypto'
import { effectScope, shallowReactive, shallowRef, type EffectScope } from 'vue'
import { expect, vi } from 'vitest'
import { getConsumerSession, type SessionRecord } from '@/api/consumer-auth'
import { getConsumerLoginIdentity } from '@/features/account/login-identity'
import { createPersonWorkbenchClient } from '@/features/promo/characters/person-client'
import type { PersonLibraryContext, StagedPersonConfirmation } from '@/features/promo/characters/person-library-types'
import type { PersonUse } from '@/features/promo/characters/person-records'
import { createPersonLibraryController } from '@/features/promo/characters/use-person-library'
import {
  decodePromoImagePayload,
  decodePromoPreview,
  decodePromoThumbnail,
} from '@/features/promo/workbench/records/image-payload'
import { decodePromoWorkspace, type PromoWorkspace } from '@/features/promo/workbench/records/promo-workspace'
import { answer } from '../../service/index'
import { openAccountApp } from './account-app'

/** Choices are told to the server one by one, or sent together. */
const CHOICES = {
  direct: { asset_confirmation_snapshot: false, automatic_object_assets: true },
  staged: { asset_confirmation_snapshot: true, automatic_object_assets: false },
}

export type PersonApp = ReturnType<typeof openPersonApp>

/** The persons of a promo video on a phone, with the local back end behind it and a clock of its own. */
export function openPersonApp() {
  // Only `Date` is faked, so promises and timeouts run in real time while the date stands still.
  // It moves when `pass` sets it, and by a small step with each check of `vi.waitFor`.
  vi.useFakeTimers({ toFake: ['Date'] })
  const app = openAccountApp()
  const world = randomUUID()
  const scopes: EffectScope[] = []
  const asked: string[] = []
  // The origin is cut off, so full and relative addresses reach the same route. Requests under
  // `/dev` steer the test server and stay out of `asked`. The caller's abort signal is dropped, so
  // an aborted request is still answered here. An error response is turned into a `TypeError`,
  // because a real `fetch` rejects when the connection breaks.
  vi.stubGlobal('fetch', async (url: string, init: RequestInit = {}) => {
    const headers = new Headers(init.headers)
    headers.set('x-service-world', world)
    const path = url.replace(/^https?:\/\/[^/]+/, '')
    if (!path.startsWith('/dev')) asked.push(`${init.method ?? 'GET'} ${path}`)
    const request = new Request(`http://localhost${path}`, { ...init, headers, signal: null })
    const reply = await answer(request, { isLocal: true })
    if (reply.type === 'error') throw new TypeError('The connection broke')
    return reply
  })

  // A body makes it a POST, no body a GET. The status isn't looked at: a refusal comes back as its
  // parsed body, like any other answer. `data` is unwrapped when it is there, and otherwise the
  // whole record is returned.
  async function call(path: string, body?: object): Promise<unknown> {
    const reply = await fetch(`http://localhost${path}`, {
      method: body ? 'POST' : 'GET',
      body: body && JSON.stringify(body),
      headers: {
        Authorization: `Bearer ${getConsumerSession().getAccessToken()}`,
        ...(body && { 'Content-Type': 'application/json' }),
      },
    })
    const record = (await reply.json()) as { data?: unknown }
    return record.data ?? record
  }

  // Gets a refresh token for the named user and trades it for a session. `refreshToken` is spread
  // last, so it is the one stored even if the answer brings another. Gives the user id that
  // `openLibrary` takes as `owner`, or an empty string when the session shows no identity.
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
    // The capabilities are set before the creation is asked for. Each call makes a fresh operation
    // key, so two calls are two separate requests to create. The date then moves on by seven
    // seconds, in which the story gets read.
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
    // The context below reads these fields through getters, so a test changes the owner, the role
    // or the visibility by writing to `page`, and the controller sees it at its next read.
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
      // Empty while no character is on the screen.
      role: () => (page.roleId ? { entityRef: page.roleId, name: '林晚' } : null),
      workspace: () => workspace.value,
      runtime: createPersonWorkbenchClient,
      stagedPerson: (role) => staged.value[role],
      // The record is replaced as a whole, since a shallow ref doesn't notice a change inside its
      // value. A second confirmation for the same role takes the place of the first.
      stageConfirmation: (one) => void (staged.value = { ...staged.value, [one.roleId]: one }),
      bindingChanged: () => void (heard.bindings += 1),
      generationStarted: () => undefined,
      generationFinished: (_key, outcome) => void heard.finished.push(outcome),
      // `size` chooses both the rendition asked for and the decoder, and the two must agree:
      // `true` means thumbnail and `'preview'` means preview. Without a size no rendition is sent,
      // and the full payload is decoded.
      async generationImage(job, candidate, size) {
        const { candidate_set_ref, candidate_key, outputs } = candidate
        const source_result = { operation_key: job.operation_key, candidate_set_ref, candidate_key }
        const query = { requirement_id: job.requirement_id, source_result }
        const rendition = size === 'preview' ? 'preview' : size ? 'thumbnail' : undefined
        const image = await call(`${path}/results/preview`, { ...query, ...(rendition && { rendition }) })
        const { image: medium } = outputs
        if (!medium) throw new Error('no picture')
        if (size === true) return decodePromoThumbnail(image, medium).url
        return (size ? decodePromoPreview : decodePromoImagePayload)(image, medium).url
      },
      formOpen: () => page.isFormOpen,
      previewHidden: () => false,
      refreshBindings: async () => void (workspace.value = await readWorkspace()),
      invalidated: () => void (heard.invalidated += 1),
    }
    // There is no component here to own the controller's watchers and effects, so a scope collects
    // them. Stopping it twice does no harm, which lets a test close one library and later the
    // whole app.
    const scope = effectScope()
    scopes.push(scope)
    const library = scope.run(() => createPersonLibraryController(context))
    if (!library) throw new Error('no library')
    return { library, page, workspace, staged, heard, close: () => scope.stop() }
  }

  // Checks every 10 ms for up to 8 seconds of real time. The check has to throw while it isn't
  // satisfied, as `expect` does; returning false would count as success.
  const until = (check: () => void) => vi.waitFor(check, { timeout: 8000, interval: 10 })

  /** With everything read that the wizard reads before it shows persons. */
  async function openReady(productionId: string, owner: string, roleId?: string) {
    // Without a `roleId` the default `role-1` applies, whereas an empty string is passed on and
    // means that no role is on the screen.
    const opened = await openLibrary(productionId, owner, roleId)
    await opened.library.prepareDisplay()
    await until(() => expect(opened.library.restored).toBe(true))
    return opened
  }

  return {
    asked,
    call,
    signIn,
    pass,
    produce,
    openLibrary,
    openReady,
    until,
    signedIn: getConsumerLoginIdentity,
    order: (fault: object) => call('/dev/faults', fault),
    // It uses `fetch` directly because `call` knows only GET and POST. The stub still adds the
    // world id.
    forgetOrders: () => fetch('/dev/faults', { method: 'DELETE' }),
    // Matches any part of the method and path together, so `POST /api` narrows by method too.
    sentTo: (route: string) => asked.filter((one) => one.includes(route)),
    pathOf: (productionId: string, route: string) => `/api/v2/promo-creations/${productionId}/asset-workbench/${route}`,
    async usesOf(productionId: string): Promise<PersonUse[]> {
      const uses = await call(`/api/v2/promo-creations/${productionId}/asset-workbench/person-uses`)
      return (uses as { items: PersonUse[] }).items
    },
    close(): void {
      // The libraries stop first, while the app and the faked date they rely on are still there.
      scopes.forEach((scope) => scope.stop())
      app.close()
      vi.useRealTimers()
    },
  }
}
