import type { Rolldown } from 'vite'

type ChunkingContext = Rolldown.ChunkingContext

const CREATE_TAB = 'src/pages/create/create-entry.vue'

/** The pages that need a module sooner or later. Previews for developers show what others are made of, and don't count. */
function findPages(id: string, context: ChunkingContext, seen = new Set<string>()): string[] {
  if (seen.has(id) || id.includes('src/pages/_preview/')) return []
  seen.add(id)
  if (/src\/(pages\/|main\.ts)/.test(id)) return [id.replace(/\?.*/, '')]
  const { importers = [], dynamicImporters = [] } = context.getModuleInfo(id) ?? {}
  return [...importers, ...dynamicImporters].flatMap((user) => findPages(user, context, seen))
}

/** Whether a module comes as soon as a page is opened. */
function isNeededAtOnce(id: string, page: string, context: ChunkingContext, seen = new Set<string>()): boolean {
  if (id.endsWith(page)) return true
  if (seen.has(id)) return false
  seen.add(id)
  return (context.getModuleInfo(id)?.importers ?? []).some((user) => isNeededAtOnce(user, page, context, seen))
}

/**
 * Which modules come in one file: on a slow network fifty small ones take much longer than one. A group takes along what its
 * modules import; the one with the higher priority goes first.
 */
export const SCRIPT_FILES = [
  { name: 'start', test: /src\/main\.ts/, priority: 5 },
  // Every start opens the home page.
  { name: 'home', test: /pages\/consume\/home\.vue/, priority: 4 },
  // What many pages need. It comes right after the first picture, with the next group.
  {
    name: 'common',
    test: /src\/(components|platform|lib|api|features\/(account|images))\//,
    minShareCount: 6,
    priority: 3,
  },
  { name: 'home-late', test: /consume\/home\/late-parts\.ts/, priority: 2 },
  // How much is unread, which every start asks after the first picture.
  { name: 'inbox', test: /runtime\/late-inbox\.ts/, priority: 2 },
  // Works and people that can be shared. The names of many small files would make the first script longer.
  {
    name: 'shared',
    test: /consume\/content\/(release-card|public-profile)\.ts|premiere-entry-api\.ts|relationship-page\.ts/,
    priority: 2,
  },
  // What the create tab shares with the pages of stories. The chat itself stays out: a preview for developers shows it too,
  // and would bring it to all of them.
  {
    name: 'creating',
    test: /src\/features\/create\/(?!tab|project|chat\/(api|messages|stream|voice\/outbox\/describe))/,
    minShareCount: 3,
    priority: 1,
  },
  // The create tab comes in one file, and its previews take all of that.
  {
    name(id: string, context: ChunkingContext) {
      const isOwn = findPages(id, context).every((page) => page.endsWith(CREATE_TAB))
      return isOwn && isNeededAtOnce(id, CREATE_TAB, context) ? 'create-entry' : null
    },
    includeDependenciesRecursively: false,
  },
]
