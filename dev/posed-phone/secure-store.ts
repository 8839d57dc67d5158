import type { SecureSessionModule } from '@/platform/shell'
import type { Pose } from './pose'

type Slot = 'session' | 'sandbox'

interface SealedText {
  iv: Uint8Array<ArrayBuffer>
  bytes: ArrayBuffer
}

/** Texts are encrypted with a key that the browser uses but never hands out. */
export interface SecureStore {
  read(slot: Slot): Promise<string | null>
  write(slot: Slot, text: string): Promise<void>
  delete(slot: Slot): Promise<void>
}

export function createSecureStore(): SecureStore {
  // Over plain http, as on a phone that opens this computer's address, there is no encryption: nothing is kept then.
  return window.isSecureContext ? createSealedStore() : createForgetfulStore()
}

function createForgetfulStore(): SecureStore {
  const texts = new Map<Slot, string>()
  return {
    read: async (slot) => texts.get(slot) ?? null,
    write: async (slot, text) => void texts.set(slot, text),
    delete: async (slot) => void texts.delete(slot),
  }
}

function createSealedStore(): SecureStore {
  const database = openDatabase()
  const key = database.then(readOrMakeKey)
  return {
    async read(slot) {
      const sealed = await run<SealedText | undefined>(await database, 'readonly', (entries) => entries.get(slot))
      if (!sealed) return null
      const bytes = await crypto.subtle.decrypt({ name: 'AES-GCM', iv: sealed.iv }, await key, sealed.bytes)
      return new TextDecoder().decode(bytes)
    },
    async write(slot, text) {
      const iv = crypto.getRandomValues(new Uint8Array(12))
      const bytes = await crypto.subtle.encrypt({ name: 'AES-GCM', iv }, await key, new TextEncoder().encode(text))
      await run(await database, 'readwrite', (entries) => entries.put({ iv, bytes } satisfies SealedText, slot))
    },
    async delete(slot) {
      await run(await database, 'readwrite', (entries) => entries.delete(slot))
    },
  }
}

const STORE = 'entries'

function openDatabase(): Promise<IDBDatabase> {
  const request = indexedDB.open('posed-secure-store', 1)
  request.addEventListener('upgradeneeded', () => request.result.createObjectStore(STORE))
  return settle(request)
}

async function readOrMakeKey(database: IDBDatabase): Promise<CryptoKey> {
  const made = await crypto.subtle.generateKey({ name: 'AES-GCM', length: 256 }, false, ['encrypt', 'decrypt'])
  // Two pages may start at the same time: only the first key is kept, and both use that one.
  await run(database, 'readwrite', (entries) => entries.add(made, 'key')).catch(() => undefined)
  return run<CryptoKey>(database, 'readonly', (entries) => entries.get('key'))
}

function run<T>(database: IDBDatabase, mode: IDBTransactionMode, ask: (entries: IDBObjectStore) => IDBRequest<T>) {
  return settle(ask(database.transaction(STORE, mode).objectStore(STORE)))
}

function settle<T>(request: IDBRequest<T>): Promise<T> {
  return new Promise((resolve, reject) => {
    request.addEventListener('success', () => resolve(request.result))
    request.addEventListener('error', () => reject(request.error))
  })
}

/** The app's own module over the store, which can also be told to fail or to hang. */
export function poseSecureSession(store: SecureStore, pose: Pose): SecureSessionModule {
  const behave = async <T>(action: () => Promise<T>): Promise<T> => {
    if (pose.secureStore === 'fails') throw Object.assign(new Error('The secure store is locked'), { code: -25308 })
    return pose.secureStore === 'hangs' ? new Promise<T>(() => undefined) : action()
  }
  return {
    read: () => behave(() => store.read('session')),
    write: (text) => behave(() => store.write('session', text)),
    delete: () => behave(() => store.delete('session')),
    readSandbox: () => behave(() => store.read('sandbox')),
    writeSandbox: (text) => behave(() => store.write('sandbox', text)),
    deleteSandbox: () => behave(() => store.delete('sandbox')),
  }
}

/** `?as=NAME` starts signed in as one of the local back end's people, and `?as=` signed out. */
export async function signInAs(name: string, store: SecureStore, phone: string): Promise<void> {
  await store.delete('session')
  if (!name) return
  const response = await fetch(`/dev/sign-in?as=${encodeURIComponent(name)}&phone=${phone}`)
  const reply: { data?: { refreshToken: string }; error?: { message: string } } = await response.json()
  if (!reply.data) return console.warn(`Nobody here is called "${name}". ${reply.error?.message ?? ''}`)
  const { refreshToken } = reply.data
  await store.write('session', JSON.stringify({ version: 1, lane: 'production', refreshToken }))
}
