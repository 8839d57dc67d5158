import { resolve } from 'node:path'
import type { Plugin, ResolvedConfig } from 'vite'
import { bundleFile } from './dev-script.ts'

const NAME = 'old-browsers.js'

/**
 * Gives old browsers the functions that they lack. `index.html` has them load `/old-browsers.js` before the app. A module would run
 * too late, so it is bundled apart.
 */
export function fillOldBrowsers(): Plugin {
  let config: ResolvedConfig
  const bundle = (isMinified: boolean): Promise<string> => {
    const { root, resolve: resolving } = config
    const form = { format: 'iife', minify: isMinified } as const
    return bundleFile(resolve(root, 'src/platform/old-browsers.ts'), root, resolving.alias, form)
  }
  return {
    name: 'fill-old-browsers',
    configResolved: (resolved) => void (config = resolved),

    configureServer({ middlewares }) {
      middlewares.use(`/${NAME}`, (_request, response, next) => {
        response.setHeader('Content-Type', 'text/javascript')
        bundle(false).then((code) => response.end(code), next)
      })
    },

    async renderStart() {
      this.emitFile({ type: 'asset', name: NAME, source: await bundle(true) })
    },

    transformIndexHtml: {
      order: 'post',
      handler(html, { bundle: files = {} }) {
        const script = Object.values(files).find((file) => file.type === 'asset' && file.names.includes(NAME))
        return script ? html.replace(NAME, script.fileName) : html
      },
    },
  }
}
