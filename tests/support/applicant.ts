/*
 * Poses an author's phone whose fetch is answered by the back end's own handlers in the same
 * process. Chance decides which calls are lost or late, while the shared phone object holds what a
 * test can switch: isWell ends the losses by chance, and isFull limits the store. A test signs in,
 * starts an app, works with its draft lines and moves time on with pass. It can then compare the
 * orders sent and the recordings kept with the premieres that the back end granted.
 */
import { vi } from 'vitest'
import { getConsumerSession } from '@/api/consumer-auth'
import { getAccountState } from '@/features/account/account-state'
import type { CeremonyRecording } from '@/features/launch/apply/ceremony-recording'
import { createDraftLines } from '@/features/launch/apply/draft-line'
import { createCeremonyDraftStore } from '@/features/launch/apply/draft-store'
import { pageNavigator } from '@/platform/page-host/host'
import { findSamplePerson } from '../../service/people'
import { creationOf } from '../../service/creation/creation-world'
import { authRoutes } from '../../service/auth'
import { addSampleChats } from '../../service/creation/sample-chats'
import { deskOf } from '../../service/premieres/applications/desk'
import { applicationRoutes } from '../../service/premieres/applications/application-routes'
import { eveningsOf, placeAt } from '../../service/premieres/evening'
import { faultRoutes, strike } from '../../service/faults'
import type { FaultOrder } from '../../service/fault-orders'
import { createRouter } from '../../service/router'
import { findSession, openSession } from '../../service/sessions'
import { uploadRoutes } from '../../service/uploads'
import { createWorld } from '../../service/world'
import type { Chance } from './chance'
import { secureSession } from './voice-phone'

const route = createRouter({ ...authRoutes, ...applicationRoutes, ...uploadRoutes })
/**
 * Orders for faults have a router of their own, so they reach the world without passing strike or
 * the losses of the stubbed fetch.
 */
const order = createRouter(faultRoutes)

const pause = (ms: number) => new Promise<void>((resolve) => setTimeout(resolve, ms))
/**
 * Whoever awaits this stops there for good, without an error, which is how a closed app is
 * silenced.
 */
const never = new Promise<never>(() => undefined)

/** An author whose drama may have a premiere. */
export const AUTHOR = findSamplePerson('heqingshan')?.userId ?? ''
export const DRAMA = 'finished-well-water-asset'

export interface SentOrder {
  senderId: string
  slotId: string
  ceremony: { creatorWords: string; curtainThanks: string; sampleAssetId: string | null; maximumPoints?: number }
}

/**
 * An author's phone and the local back end. Calls get lost on the way there or back, or come late; a store may be full; and an app
 * that is closed does nothing more, wherever it was.
 */
export function openApplicantPhone(chance: Chance) {
  const world = createWorld()
  const phone = { isWell: false, isFull: false, life: 0, takes: 0 }
  // Entries and recordings belong to the phone and not to an app, so they outlast each startApp.
  const entries = new Map<string, string>()
  const voices = new Set<string>()
  const orders: SentOrder[] = []
  const opened: string[] = []
  const answering = new Set<Request>()

  const isLost = (share: number): boolean => !phone.isWell && chance.isIn(share)

  async function answer(request: Request): Promise<Response> {
    answering.add(request)
    try {
      return await strike(request, world, () => route(request, world))
    } finally {
      // Also runs when the answer fails; a request left in the set would keep pass turning
      // forever.
      answering.delete(request)
    }
  }
  vi.stubGlobal('fetch', async (url: string, { method = 'GET', headers, body }: RequestInit = {}) => {
    if (url.startsWith('blob:')) return new Response(new Uint8Array([1, 2, 3]), { status: voices.has(url) ? 200 : 404 })
    const { life } = phone
    const { pathname, search } = new URL(url, 'http://localhost')
    const request = new Request(`http://localhost${pathname}${search}`, { method, headers, body })
    // Notes the order before any loss is drawn, so orders also holds those that never reached the
    // back end.
    if (method === 'POST' && pathname === '/api/v1/premieres' && typeof body === 'string') {
      orders.push({ ...JSON.parse(body), senderId: findSession(world, request)?.userId })
    }
    if (isLost(0.08)) throw new TypeError('lost')
    await pause(isLost(0.08) ? 18_000 : 60)
    const response = await answer(request)
    // By now the back end may have done its work. A closed app hears nothing of it, and a lost
    // answer throws the same error as a lost call, so the app can't tell which it was.
    if (life !== phone.life) return never
    if (isLost(0.09)) throw new TypeError('lost')
    return response
  })
  vi.spyOn(pageNavigator, 'run').mockImplementation(async (call) => {
    if (call.kind !== 'back') opened.push(call.url)
    return { ok: true }
  })

  function signIn(userId = AUTHOR): void {
    getConsumerSession().clearSession()
    const session = openSession(world, userId)
    getConsumerSession().setSession(session)
    getAccountState().login(userId)
  }

  /** Of an app that was started now. */
  function startApp() {
    // A new start raises the count, which ends the app before it: what that one still awaits finds
    // 2 where it noted 1, and never returns.
    const life = (phone.life += 1)
    const inLife = async <T>(act: () => T): Promise<T> => {
      await pause(2)
      // Checked after the pause, so a write that is waiting when the app closes isn't carried out.
      return life === phone.life ? act() : never
    }
    const storage = {
      listKeys: () => inLife(() => [...entries.keys()]),
      read: (key: string) => inLife((): unknown => JSON.parse(entries.get(key) ?? 'null')),
      write: (key: string, value: unknown) =>
        inLife(() => {
          const text = JSON.stringify(value)
          // A full store still takes what doesn't grow: over an entry of 120 characters, 120 pass
          // and 121 are refused, and a new key counts as 0.
          if (phone.isFull && text.length > (entries.get(key)?.length ?? 0)) throw new Error('QuotaExceededError')
          entries.set(key, text)
        }),
      remove: (key: string) => inLife(() => void entries.delete(key)),
    }
    const fileStore = {
      deleteRecording: (path: string) => inLife(() => void voices.delete(path)),
      statRecording: (path: string) =>
        inLife(() => {
          if (!voices.has(path)) throw new Error('ENOENT')
          return takeOf(path)
        }),
    }
    window.tavloShell = {
      ready: Promise.resolve(),
      modules: {
        lumoPremiereCeremonyNative: { ...speechless, ...fileStore },
        'lumo-secure-session': secureSession,
      },
    }
    return {
      isRunning: () => life === phone.life,
      lineOf: createDraftLines((accountId) => createCeremonyDraftStore({ accountId, storage, fileStore })),
      record(): CeremonyRecording {
        // Takes are numbered across restarts, so no path comes twice on one phone.
        const path = `blob:take-${(phone.takes += 1)}`
        voices.add(path)
        return takeOf(path)
      },
    }
  }

  /** Requests and answers are read outside the clock that a test has in its hands. */
  async function pass(ms: number): Promise<void> {
    // Counts in the test's own clock, walked in steps of at most 100 ms: pass(250) takes 100, 100
    // and 50, and pass(0) still makes one round.
    const endMs = Date.now() + ms
    do {
      await vi.advanceTimersByTimeAsync(Math.min(100, endMs - Date.now()))
      // At least three turns, and more while the back end is answering, let replies arrive before
      // the clock moves on. setImmediate has to stay real for this.
      for (let turn = 0; turn < 3 || answering.size > 0; turn += 1) await new Promise((done) => setImmediate(done))
    } while (Date.now() < endMs)
  }

  /** What was granted until now, the newest last. */
  const listPremieres = () =>
    [...eveningsOf(world).values()]
      .filter(({ application, ownerId }) => ownerId === AUTHOR && application?.slotId !== 'slot-of-a-sample')
      .map((evening) => ({ evening, isActive: !['cancelled', 'ended'].includes(placeAt(evening, Date.now()).state) }))

  /** The files that a draft or a submitted application needs. */
  const listNamedVoices = (): string[] =>
    [...entries].filter(([key]) => !key.includes('.retired.')).flatMap(([, text]) => text.match(/blob:take-\d+/g) ?? [])

  return {
    phone,
    voices,
    orders,
    opened,
    signIn,
    startApp,
    pass,
    listPremieres,
    listNamedVoices,
    /** Calls come late by themselves: the local back end would wait outside the clock that a test has in its hands. */
    fail: async (fault: FaultOrder) => void (fault.does !== 'answer-late' && (await order(faultOrder(fault), world))),
    // Empties the array in place, because the world holds that same array.
    endFaults: (): void => void (world.faults.length = 0),
    desk: deskOf(world),
    creation: creationOf(world, addSampleChats),
  }
}

const faultOrder = (fault: FaultOrder): Request =>
  new Request('http://localhost/dev/faults', {
    method: 'POST',
    headers: { 'content-type': 'application/json' },
    body: JSON.stringify(fault),
  })

const speechless = {
  prepareReaderAudio: vi.fn(),
  playReaderAudio: vi.fn(),
  pauseReaderAudio: vi.fn(),
  closeReaderAudio: vi.fn(),
}

/**
 * Each take has the same measures; its three bytes are as many as the stubbed fetch gives for a
 * recording.
 */
const takeOf = (savedFilePath: string): CeremonyRecording => ({
  savedFilePath,
  durationMs: 9000,
  sizeBytes: 3,
  fileExtension: 'm4a',
  mimeType: 'audio/mp4',
})
