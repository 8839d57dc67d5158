import type { Component } from 'vue'
import { PAGE_TABLE } from '@/lib/routes/page-table'

type PageModule = { default: Component }

// A page is loaded when it is first opened. A route whose page isn't there yet shows the not-found page. The page in the
// home ad's window is never opened here.
const modules = import.meta.glob<PageModule>(['../pages/*/*.vue', '!../pages/consume/home-ad-carrier.vue'])

const loaders = Object.fromEntries(
  Object.entries(modules).map(([file, load]) => [file.slice('../'.length, -'.vue'.length), load]),
)

export const hasPage = (route: string): boolean => route in loaders

export function pageLoader(route: string): (() => Promise<PageModule>) | undefined {
  if (!(route in PAGE_TABLE)) return undefined
  return loaders[route] ?? loaders['pages/common/not-found']
}
