import { randomUUID } from 'node:crypto'
import { onTestFinished, vi } from 'vitest'
import { getConsumerApiClient, getConsumerSession } from '@/api/consumer-auth'
import type { NativeFileModule } from '@/platform/native-files'
import type { SecureSessionModule, ShellModules } from '@/platform/shell'
import { answer } from '../../service/index'

type Reply = Record<string, unknown>

/**
 * The app's voice code on a phone that talks to the real local back end, without a browser. What it stores and keeps can
 * be looked at and broken.
 */
export async function openVoicePhone({ as = 'linwan', modules = {} as Partial<ShellModules> } = {}) {
  // A new name for each phone, sent with its requests, so that phones can be told apart by the
  // service.
  const world = randomUUID()
  const stored = createStorage()
  const files = createFiles()
  const sent: string[] = []
  const network = { isCut: false }

  async function call(method: string, path: string, body?: object): Promise<Reply> {
    const headers = { 'x-service-world': world, ...(body && { 'content-type': 'application/json' }) }
    const request = new Request(`http://localhost${path}`, { method, headers, body: body && JSON.stringify(body) })
    const { data } = (await (await answer(request, { isLocal: true })).json()) as { data: Reply }
    return data
  }

  vi.stubGlobal('localStorage', stored.storage)
  vi.stubGlobal('tavloShell', {
    ready: Promise.resolve(),
    modules: { nativeFiles: files.module, 'lumo-secure-session': secureSession, ...modules },
  })
  vi.stubGlobal('fetch', async (url: string, init: RequestInit = {}) => {
    const request = new Request(url, init)
    // Noted before the network is looked at, so a request that was cut off is in the list too.
    sent.push(`${request.method} ${new URL(url).pathname}`)
    if (network.isCut) throw new TypeError('Failed to fetch')
    request.headers.set('x-service-world', world)
    const response = await answer(request, { isLocal: true })
    // The service has answered by now. A caller that gave up in the meantime gets its abort, but
    // what the request did in the service stays done.
    init.signal?.throwIfAborted()
    // A network error given as a response becomes the TypeError with which a real fetch rejects.
    if (response.type === 'error') throw new TypeError('Failed to fetch')
    return response
  })

  /** A test that starts the app anew gives the new app's own modules. */
  async function signIn(name: string, auth = { getConsumerSession, getConsumerApiClient }): Promise<void> {
    const { refreshToken } = await call('GET', `/dev/sign-in?as=${name}`)
    // The access token is only a placeholder. The refresh that follows uses the refresh token to
    // get a working one.
    auth.getConsumerSession().setSession({ accessToken: 'old', refreshToken: String(refreshToken) })
    await auth.getConsumerApiClient().refreshSession()
  }
  await signIn(as)
  await call('POST', '/dev/interviewer', { pace: 0 })
  onTestFinished(() => {
    getConsumerSession().clearSession()
    vi.unstubAllGlobals()
  })
  return { call, signIn, files: files.contents, stored, sent, network }
}

/** Forgets what it is given. */
export const secureSession: SecureSessionModule = {
  read: async () => undefined,
  write: async () => undefined,
  delete: async () => undefined,
  readSandbox: async () => undefined,
  writeSandbox: async () => undefined,
  deleteSandbox: async () => undefined,
}

function createStorage() {
  const values = new Map<string, string>()
  const state = { isFull: false }
  const storage: Storage = {
    get length() {
      return values.size
    },
    key: (index) => [...values.keys()][index] ?? null,
    getItem: (key) => values.get(key) ?? null,
    setItem(key, value) {
      // Browsers throw an error of this name when storage is full. The old value stays, and
      // reading and removing still work.
      if (state.isFull) throw Object.assign(new Error('full'), { name: 'QuotaExceededError' })
      values.set(key, value)
    },
    removeItem: (key) => void values.delete(key),
    clear: () => values.clear(),
  }
  // Adds the storage to the state object itself, so a test that sets isFull changes what setItem
  // sees. A copy would break that link.
  return Object.assign(state, { storage })
}

/** The phone's own file interface, kept in memory. */
function createFiles() {
  const contents = new Map<string, Uint8Array>()
  const open = async (path: string) => {
    const bytes = contents.get(path)
    if (!bytes) throw Object.assign(new Error('not found'), { code: 14 })
    return { fullPath: path, localUrl: path, size: bytes.length, read: async () => bytes }
  }
  const module: NativeFileModule = {
    open,
    async copy(path, folder, name) {
      const { read } = await open(path)
      contents.set(`${folder}/${name}`, await read())
      return open(`${folder}/${name}`)
    },
    async rename(path, name) {
      // Replaces what follows the last slash: _doc/takes/1.wav with the name 2.wav becomes
      // _doc/takes/2.wav.
      const renamed = path.replace(/[^/]*$/, name)
      contents.set(renamed, await (await open(path)).read())
      contents.delete(path)
      return open(renamed)
    },
    async remove(path) {
      // Opened just for its error: a missing file rejects with code 14, where deleting from the
      // map would pass in silence.
      await open(path)
      contents.delete(path)
    },
    toLocalUrl: () => '',
    toAbsolutePath: () => '',
  }
  return { contents, module }
}

/** A take as recorders write it: a steady tone, or nothing. */
export function recordTone(seconds: number, volume = 8000): Uint8Array {
  // Two bytes for each sample after a header of 44: five seconds are 80,000 samples and 160,044
  // bytes. Of the header, only the RIFF mark and the sample rate are filled in; the rest stays
  // zero.
  const samples = Math.round(seconds * 16_000)
  const file = Buffer.alloc(44 + samples * 2)
  file.write('RIFF', 0, 'latin1')
  file.writeUInt32LE(16_000, 24)
  for (let index = 0; index < samples; index += 1) {
    // A wave takes about 75 samples, which is some 212 Hz. Volume 0 gives silence, and above
    // 32,767 the peaks no longer fit into 16 bits and the write throws.
    file.writeInt16LE(Math.round(Math.sin(index / 12) * volume), 44 + index * 2)
  }
  return new Uint8Array(file)
}

/** Waits until this holds, also on a busy machine. */
export const eventually = <T>(check: () => T | Promise<T>): Promise<T> => vi.waitFor(check)
