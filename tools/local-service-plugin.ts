import { readFile } from 'node:fs/promises'
import { resolve } from 'node:path'
import { runnerImport, type Connect, type Plugin, type RunnableDevEnvironment, type ViteDevServer } from 'vite'
import type * as Service from '../service/index.ts'
import { bundleDevScript } from './dev-script.ts'
import { answerWith } from './node-http.ts'
import { acceptSockets } from './service-sockets.ts'

type ServiceModule = typeof Service

const SERVICE = '/service/index.ts'

/**
 * Mounts the local back end into the development server and into the preview of a production build, and lets the app
 * start in a posed phone, or in a browser that knows the sample pictures. Nothing of it is in a build.
 */
export function localService({ isPhone }: { isPhone: boolean }): Plugin {
  const stage = isPhone ? poseAsPhone : startWithMedia
  return {
    name: 'local-service',
    apply: 'serve',

    configureServer(server) {
      const { runner } = server.environments.ssr as RunnableDevEnvironment
      const load = () => runner.import<ServiceModule>(SERVICE)
      const { root, resolve: resolving } = server.config
      server.middlewares.use(bundleDevScript({ root, alias: resolving.alias, isCached: false }))
      server.middlewares.use(answerWith(load))
      acceptSockets(server.httpServer, load)
      server.middlewares.use(openAppOnPagePaths)
      server.printUrls = () => void load().then(({ signInPeople }) => printInstructions(server, isPhone, signInPeople))
    },

    configurePreviewServer({ config, middlewares, httpServer }) {
      const { root, define, resolve: resolving } = config
      const options = { root, define, resolve: { alias: resolving.alias }, configFile: false as const }
      const service = runnerImport<ServiceModule>(SERVICE, options).then(({ module }) => module)
      middlewares.use(bundleDevScript({ root, alias: resolving.alias, isCached: true }))
      middlewares.use(answerWith(() => service))
      acceptSockets(httpServer, () => service)
      middlewares.use(openAppOnPagePaths)
      middlewares.use(serveStagedPage(resolve(root, config.build.outDir, 'index.html'), stage))
    },

    // Last of all, because Vite would look into scripts that it finds earlier.
    transformIndexHtml: { order: 'post', handler: stage },
  }
}

/** Shared links arrive as paths. */
const openAppOnPagePaths: Connect.NextHandleFunction = (request, _response, next) => {
  if (request.url?.startsWith('/pages/')) request.url = request.url.replace(/^[^?]*/, '/index.html')
  next()
}

function serveStagedPage(file: string, stage: (html: string) => string): Connect.NextHandleFunction {
  return (request, response, next) => {
    const path = request.url?.split('?')[0]
    if (path !== '/' && path !== '/index.html') return next()
    readFile(file, 'utf8').then((html) => {
      response.setHeader('Content-Type', 'text/html; charset=utf-8')
      response.setHeader('Cache-Control', 'no-cache')
      response.end(stage(html))
    }, next)
  }
}

const APP_SCRIPT = /<script type="module"[^>]* src="(\/(?:src|assets)\/[^"]+)"><\/script>/

const poseAsPhone = (html: string): string =>
  html.replace(APP_SCRIPT, '<script type="module" src="/dev/posed-phone.js"></script>\n    $&')

const startWithMedia = (html: string): string =>
  html.replace(APP_SCRIPT, '<script type="module" src="/dev/web-start.js?app=$1"></script>')

function printInstructions(server: ViteDevServer, isPhone: boolean, people: ServiceModule['signInPeople']): void {
  const origin = server.resolvedUrls?.local[0]?.replace(/\/$/, '')
  const names = people.map(({ signInName, name }) => `${signInName} (${name})`)
  const lines = isPhone
    ? [
        `Tavlo on a posed phone: ${origin}/`,
        `Signed in: ${origin}/?as=${people[0]?.signInName}`,
        `as one of: ${names.join(', ')}`,
        `On another phone: ${origin}/?phone=ios, or android, harmony`,
      ]
    : [`Tavlo in the browser: ${origin}/`]
  lines.push(`Codes sent by SMS appear here and at ${origin}/dev/sms-codes`)
  server.config.logger.info(`\n  ${lines.join('\n  ')}\n`)
}
