import { chromium } from 'playwright-core'
import type { TestProject } from 'vitest/node'
import { findChromium } from '../../tools/chromium.ts'
import { previewProduction, type BuildName } from '../../tools/production-preview.ts'
import { startDevelopmentServer } from './development-server.ts'

declare module 'vitest' {
  export interface ProvidedContext {
    origins: Record<BuildName, string>
    /** Where the files of both builds are. */
    folders: Record<BuildName, string>
    developmentOrigin: string
    browserAddress: string
  }
}

/** Once per run: both production builds and the app's own modules, with the local back end, and one browser for all tests. */
export default async function startServers(project: TestProject): Promise<() => Promise<void>> {
  if (process.env.LAGGING) process.env.LUMO_READ_LAG_MS ??= '1000'
  const [developed, phone, web, browser] = await Promise.all([
    startDevelopmentServer('phone'),
    previewProduction('phone'),
    previewProduction('web'),
    findChromium().then((options) => chromium.launchServer(options)),
  ])
  project.provide('origins', { phone: phone.origin, web: web.origin })
  project.provide('folders', { phone: phone.folder, web: web.folder })
  project.provide('developmentOrigin', developed.origin)
  project.provide('browserAddress', browser.wsEndpoint())
  return async () => {
    await Promise.all([browser, developed, phone, web].map((one) => one.close()))
  }
}
