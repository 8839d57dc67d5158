import { chromium } from 'playwright-core'
import type { TestProject } from 'vitest/node'
import { findChromium } from '../../tools/chromium.ts'
import { previewProduction } from '../../tools/production-preview.ts'

declare module 'vitest' {
  export interface ProvidedContext {
    origins: { phone: string; web: string }
    browserAddress: string
  }
}

/** Once per run: both production builds with the local back end, and one browser for all tests. */
export default async function startServers(project: TestProject): Promise<() => Promise<void>> {
  const [phone, web, browser] = await Promise.all([
    previewProduction('phone'),
    previewProduction('web'),
    findChromium().then((options) => chromium.launchServer(options)),
  ])
  project.provide('origins', { phone: phone.origin, web: web.origin })
  project.provide('browserAddress', browser.wsEndpoint())
  return async () => {
    await Promise.all([browser.close(), phone.close(), web.close()])
  }
}
