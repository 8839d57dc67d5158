import { createHash } from 'node:crypto'
import { existsSync } from 'node:fs'
import { resolve } from 'node:path'
import { build, type Alias, type Connect } from 'vite'

interface DevScriptOptions {
  root: string
  alias: Alias[]
  isCached: boolean
}

/**
 * Serves `dev/NAME.ts` as the one file `/dev/NAME.js`, so that a page and a service worker can both load it. A browser that has
 * the file keeps it: the posed phone is longer than the app's own start, and no real phone loads it.
 */
export function bundleDevScript({ root, alias, isCached }: DevScriptOptions): Connect.NextHandleFunction {
  const bundles = new Map<string, Promise<string>>()
  return (request, response, next) => {
    const name = /^\/dev\/([a-z-]+)\.js(\?|$)/.exec(request.url ?? '')?.[1]
    const file = name && resolve(root, `dev/${name}.ts`)
    if (!file || !existsSync(file)) return next()
    const bundle = (isCached && bundles.get(file)) || bundleFile(file, root, alias)
    bundles.set(file, bundle)
    bundle.then((code) => {
      const tag = `"${createHash('sha1').update(code).digest('hex')}"`
      response.setHeader('Content-Type', 'text/javascript; charset=utf-8')
      response.setHeader('Cache-Control', 'no-cache')
      response.setHeader('Service-Worker-Allowed', '/')
      response.setHeader('ETag', tag)
      response.statusCode = request.headers['if-none-match'] === tag ? 304 : 200
      response.end(response.statusCode === 200 ? code : undefined)
    }, next)
  }
}

interface ScriptForm {
  format?: 'es' | 'iife'
  minify?: boolean
}

export async function bundleFile(
  file: string,
  root: string,
  alias: Alias[],
  { format = 'es', minify = false }: ScriptForm = {},
): Promise<string> {
  const result = await build({
    root,
    configFile: false,
    logLevel: 'warn',
    publicDir: false,
    resolve: { alias },
    build: {
      write: false,
      target: 'es2022',
      minify,
      modulePreload: false,
      rolldownOptions: { input: file, output: { format, codeSplitting: false } },
    },
  })
  const output = Array.isArray(result) ? result[0] : result
  if (!output || !('output' in output)) throw new Error(`No script came out of ${file}`)
  return output.output[0].code
}
