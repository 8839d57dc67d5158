/**
 * Files that a browser keeps for the app, also over a reload: recordings of the web build. Phones have a file interface of
 * their own. Every call may fail.
 */
export interface UserFiles {
  /** How the paths of all these files begin. */
  readonly folder: string
  has(path: string): Promise<boolean>
  /** Fails when there is no such file. */
  read(path: string): Promise<Uint8Array>
  /** At once and never in part. */
  write(path: string, content: Blob): Promise<void>
  /** The same, from another of these files or a "blob:" address. */
  copy(source: string, path: string): Promise<void>
  /** A file that is gone already is no failure. */
  remove(path: string): Promise<void>
}

const STORE = 'tavlo-user-files'

/** Nothing on a phone, and in browsers that keep no files. */
export const userFiles = (): UserFiles | undefined =>
  !__PHONE__ && typeof caches === 'object' ? browserFiles : undefined

// Kept in the cache storage: other than a file system of the page, all browsers can write to it, and only whole files.
const store = (): Promise<Cache> => caches.open(STORE)

async function find(path: string): Promise<Response> {
  const file = path.startsWith('blob:') ? await fetch(path) : await (await store()).match(path)
  if (!file) throw new Error(`no such file: ${path}`)
  return file
}

const browserFiles: UserFiles = {
  folder: '/user-files',
  has: async (path) => (await (await store()).match(path)) !== undefined,
  read: async (path) => new Uint8Array(await (await find(path)).arrayBuffer()),
  write: async (path, content) => (await store()).put(path, new Response(content)),
  copy: async (source, path) => (await store()).put(path, await find(source)),
  remove: async (path) => void (await (await store()).delete(path)),
}
