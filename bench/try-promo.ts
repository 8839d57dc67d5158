/*
 * Runs the promo measurement once by itself, without a limit, and logs its result or its error.
 */
import { chromium } from 'playwright-core'
import { findChromium } from '../tools/chromium'
import { previewProduction } from '../tools/production-preview'
import { measurePromoOpening } from './promo'
const app = await previewProduction('phone')
const browser = await chromium.launch(await findChromium())
const context = await browser.newContext({ viewport: { width: 390, height: 844 } })
// Shows when each matching request goes out, in milliseconds since this process started.
context.on('request', (r) => /promo-creations/.test(r.url()) && console.log(Math.round(performance.now()), r.method(), r.url().replace(/.*promo-creations/, '').slice(0, 110)))
// After an error, the picture shows where the first page got stuck.
try { context.setDefaultTimeout(20000); console.log(await measurePromoOpening(context, app.origin)) } catch (e) { console.log(e); await context.pages()[0]?.screenshot({ path: '/tmp/bp.png' }) }
await browser.close(); await app.close(); process.exit()
