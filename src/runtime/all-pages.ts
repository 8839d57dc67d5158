import type { Component } from 'vue'
import { addPageStyles } from '@/lib/routes/page-style'
import { PAGE_TABLE } from '@/lib/routes/page-table'

export type PageModule = { default: Component }

// A page is loaded when it is first opened. The page in the home ad's window is never opened here.
const modules = import.meta.glob<PageModule>(['../pages/*/*.vue', '!../pages/consume/home-ad-carrier.vue'])

const loaders = Object.fromEntries(
  Object.entries(modules).map(([file, load]) => [file.slice('../'.length, -'.vue'.length), load]),
)

addPageStyles(PAGE_TABLE)

export function loadPage(route: string): Promise<PageModule> {
  const load = loaders[route] ?? loaders['pages/common/not-found']
  if (!load) throw new Error('The not-found page is missing')
  return load()
}
