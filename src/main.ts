/*
 * Starts the app: waits for the shell, then either fills a window of its own or builds the main
 * app and mounts it. `createApp` connects the features and installs the gates and hooks, while
 * `start` decides whether that happens at all. The page host is started between the two steps of
 * creating and mounting, so the first page meets everything in place.
 */
import { createApp as createVueApp, type App as VueApp } from 'vue'
import App from './App.vue'
import { readBuildSetting } from '@/lib/build-settings'
import { installAppFontRuntime } from '@/platform/app-font-runtime'
import { writeLog } from '@/platform/log'
import { showModal } from '@/platform/messages'
import { readOwnWindowPage } from '@/platform/native-windows'
import { startPageHost } from '@/platform/page-host'
import { installPermissionAlertFallback } from '@/platform/permission-fallback-android'
import { whenShellReady } from '@/platform/shell'
import { removeStartPicture, showsStartNotice } from '@/platform/splash'
import { keepTranslatedTexts } from '@/platform/translated-texts'
import { appHooks } from '@/runtime/app-lifecycle'
import { connectFeatures } from '@/runtime/connections'
import { startMinorModeTracking } from '@/runtime/minor-mode-tracking'
import { installAiConsentGate, installBackGate, installMinorModeGate } from '@/runtime/navigation-gates'
import { pageLoader } from '@/runtime/page-components'
import { installSharedPageHooks } from '@/runtime/page-hooks'
import { createRuntimeErrorHandler } from '@/runtime/runtime-error-handler'
import { installSignInGate } from '@/runtime/sign-in-gate'
import '@/styles/base.css'

/** Everything that must stand before the first page opens, in this order. */
export function createApp(): { app: VueApp } {
  const app = createVueApp(App)
  connectFeatures()
  if (__PHONE__) installPermissionAlertFallback()
  installAppFontRuntime()
  installBackGate()
  installAiConsentGate()
  installMinorModeGate()
  installSignInGate()
  startMinorModeTracking()
  installSharedPageHooks()
  // Takes the errors that Vue catches in components; each sink below is handed the message, and
  // the log also gets the error itself.
  app.config.errorHandler = createRuntimeErrorHandler({
    diagnostics: readBuildSetting('LUMO_DIAGNOSTICS') === '1',
    sink: {
      alert: (message) => void showModal({ title: '运行时异常', content: message, showCancel: false }),
      log: (message, error) => writeLog({ level: 'error', source: 'main', message, error }),
    },
  })
  return { app }
}

async function start(): Promise<void> {
  // Leaves before anything is installed or mounted, also where the engine has no
  // `structuredClone`.
  if (showsStartNotice() || typeof structuredClone === 'undefined') return
  if (!__PHONE__) keepTranslatedTexts()
  // The picture lies over everything, also over the notice that the phone's app is needed.
  if (!(await whenShellReady())) return removeStartPicture()
  // A window with a page of its own never reaches `createApp`, so it gets no gates, page host or
  // main app.
  const onlyPage = readOwnWindowPage()
  if (onlyPage) {
    removeStartPicture()
    // Phones make the ad's window for every build. One without ads leaves it empty, or a second app would run unseen.
    if (__HOME_AD_PROBE__) (await import('@/runtime/window-page')).openWindowPage(onlyPage)
    return
  }
  // The check is imported inside the branch, so a production build doesn't load it at start.
  if (!__PRODUCTION__) (await import('@/lib/routes/root-tab-screens')).checkRootTabs()
  const { app } = createApp()
  startPageHost({ pages: pageLoader, hooks: appHooks })
  // Mounting comes last because it renders the app, which relies on the hooks and the page host
  // set up above.
  app.mount('#app')
}

void start()
