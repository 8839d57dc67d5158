// Draws the pictures of the welcome page into public/static/app-startup. Run by hand: node dev/artwork/app-startup/render.mjs
import { execFileSync } from 'node:child_process'
import { readFile, rm, writeFile } from 'node:fs/promises'
import { fileURLToPath } from 'node:url'
import { chromium } from 'playwright-core'
import { scenes } from './scenes.mjs'
import { loginBackground } from './login-background.mjs'
import { welcomeBackground } from './welcome-background.mjs'

const target = new URL('../../../public/static/app-startup/', import.meta.url)
const filters = `<filter id="soft3"><feGaussianBlur stdDeviation="3"/></filter><filter id="soft9"><feGaussianBlur stdDeviation="9"/></filter>
<filter id="grain" x="0" y="0" width="1" height="1"><feTurbulence type="fractalNoise" baseFrequency=".9" numOctaves="2" seed="4"/><feColorMatrix values="0 0 0 0 .5  0 0 0 0 .5  0 0 0 0 .5  0 0 0 .9 -.28"/></filter>
<radialGradient id="edge" r=".78"><stop offset=".55" stop-opacity="0"/><stop offset="1" stop-opacity=".55"/></radialGradient>`

/** Grain and darker corners make one film out of all frames. */
const film = (width, height, drawing) =>
  `<svg xmlns="http://www.w3.org/2000/svg" width="${width}" height="${height}" viewBox="0 0 ${width} ${height}">${filters}${drawing}<path fill="url(#edge)" d="M0 0h${width}v${height}H0z"/><path filter="url(#grain)" style="mix-blend-mode:overlay" opacity=".5" d="M0 0h${width}v${height}H0z"/></svg>`

const browser = await chromium.launch({ executablePath: process.env.CHROMIUM ?? '/usr/bin/chromium' })

async function draw(name, width, height, drawing, options) {
  const page = await browser.newPage({ viewport: { width, height } })
  await page.setContent(`<body style="margin:0;background:transparent">${drawing}`)
  await writeFile(new URL(name, target), await page.screenshot(options))
  await page.close()
}

for (const [name, scene] of Object.entries(scenes)) {
  await draw(`frame-${name}.jpg`, 300, 400, film(300, 400, scene()), { type: 'jpeg', quality: 74 })
}
await draw('welcome-bg.jpg', 720, 1280, film(720, 1280, welcomeBackground()), { type: 'jpeg', quality: 66 })
await draw('login-bg.png', 720, 1560, film(720, 1560, loginBackground()), { type: 'png' })
const drawn = fileURLToPath(new URL('login-bg.png', target))
execFileSync('convert', [drawn, '-quality', '74', fileURLToPath(new URL('../auth/login-bg.webp', target))])
await rm(drawn)
const logo = await readFile(new URL('../lumo-logo.svg', import.meta.url), 'utf8')
const sized = logo.replace('<svg ', '<svg width="192" height="192" ')
await draw('brand-logo.png', 192, 192, sized, { type: 'png', omitBackground: true })
await browser.close()
