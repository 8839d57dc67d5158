import { readFile } from 'node:fs/promises'
import { resolve } from 'node:path'
import type { Connect, Plugin, PreviewServer, RunnableDevEnvironment, ViteDevServer } from 'vite'
import { runnerImport } from 'vite'
import type * as Service from '../service/index.ts'
import { bundleDevScript } from './dev-script.ts'
import { answerWith } from './node-http.ts'

type ServiceModule = typeof Service

const SERVICE = '/service/index.ts'
const POSED_PHONE = '<script type="module" src="/dev/posed-phone.js"></script>'

/**
 * Mounts the local back end into the development server and into the preview of a production build, and puts the posed
 * phone before the app's own script. Nothing of either is in a build.
 */
export function localService({ isPhone }: { isPhone: boolean }): Plugin {
  return {
    name: 'local-service',
    apply: 'serve',

    configureServer(server) {
      const { runner } = server.environments.ssr as RunnableDevEnvironment
      useService(server, () => runner.import<ServiceModule>(SERVICE))
      server.middlewares.use(openAppOnPagePaths)
      server.printUrls = printInstructions(server, () => runner.import<ServiceModule>(SERVICE), isPhone)
    },

    configurePreviewServer(server) {
      const { root, resolve: resolving, define } = server.config
      const options = { root, define, resolve: { alias: resolving.alias }, configFile: false as const }
      const service = runnerImport<ServiceModule>(SERVICE, options).then(({ module }) => module)
      useService(server, () => service)
      server.middlewares.use(openAppOnPagePaths)
      if (isPhone) server.middlewares.use(servePosedPage(resolve(root, server.config.build.outDir, 'index.html')))
    },

    transformIndexHtml: { order: 'pre', handler: (html) => (isPhone ? poseAsPhone(html) : html) },
  }
}

function useService(server: ViteDevServer | PreviewServer, load: () => Promise<ServiceModule>): void {
  const { root, resolve: resolving } = server.config
  const isDevelopment = 'environments' in server
  server.middlewares.use(bundleDevScript({ root, alias: resolving.alias, isCached: !isDevelopment }))
  server.middlewares.use(answerWith(load))
}

/** Shared links arrive as paths. */
const openAppOnPagePaths: Connect.NextHandleFunction = (request, _response, next) => {
  if (/^\/pages\//.test(request.url ?? '')) request.url = request.url?.replace(/^[^?]*/, '/index.html')
  next()
}

function servePosedPage(file: string): Connect.NextHandleFunction {
  return (request, response, next) => {
    const path = request.url?.split('?')[0]
    if (path !== '/' && path !== '/index.html') return next()
    readFile(file, 'utf8').then((html) => {
      response.setHeader('Content-Type', 'text/html; charset=utf-8')
      response.setHeader('Cache-Control', 'no-cache')
      response.end(poseAsPhone(html))
    }, next)
  }
}

const poseAsPhone = (html: string): string => html.replace('<script type="module"', `${POSED_PHONE}\n    $&`)

function printInstructions(server: ViteDevServer, load: () => Promise<ServiceModule>, isPhone: boolean) {
  return async (): Promise<void> => {
    const origin = server.resolvedUrls?.local[0]?.replace(/\/$/, '') ?? ''
    const { samplePeople } = await load()
    const say = (text = ''): void => server.config.logger.info(text)
    say(`\n  Tavlo ${isPhone ? 'on a posed phone' : 'in the browser'}: ${origin}/`)
    if (isPhone) {
      say(`  Signed in: ${origin}/?as=${samplePeople[0]?.signInName}`)
      say(`  as one of: ${samplePeople.map(({ signInName, name }) => `${signInName} (${name})`).join(', ')}`)
      say(`  Another phone: ${origin}/?phone=ios (or android, harmony)`)
    }
    say(`  Codes sent by SMS appear here and at ${origin}/dev/sms-codes\n`)
  }
}
