export { default as AppFrame } from './AppFrame.vue'
export { default as PageStack } from './PageStack.vue'
export { pageElement } from './page-element'
export { finishHostStart, isReloaded, startPageHost } from './host'
export * from './navigation'
export { onBackRequest, onHide, onLoad, onReady, onResize, onShow, onUnload, tryUsePage, usePage } from './use-page'
export { usePageWays, waysFromHere, type PageWays } from './use-page-ways'
export type {
  AppHooks,
  BackOrigin,
  NavigationCall,
  NavigationInterceptor,
  NavigationOutcome,
  PageHooks,
  PageLoader,
  PageMotion,
  PageRecord,
} from './page-types'
