import type { HtmlTagDescriptor, Plugin } from 'vite'

const HOME = 'home'

/**
 * Every start opens the home page, but its code is asked for only once the app runs. Told of it in the document, the browser
 * fetches both files at the same time.
 */
export function preloadHome(): Plugin {
  return {
    name: 'preload-home',
    apply: 'build',
    transformIndexHtml: {
      order: 'post',
      handler(html, { bundle = {} }) {
        const home = Object.values(bundle).find((file) => file.type === 'chunk' && file.name === HOME)
        if (home?.type !== 'chunk') return []
        const scripts = [home.fileName, ...home.imports].filter((file) => !html.includes(file))
        const styles = [...(home.viteMetadata?.importedCss ?? [])]
        const link = (attrs: HtmlTagDescriptor['attrs']): HtmlTagDescriptor => ({
          tag: 'link',
          attrs: { crossorigin: true, ...attrs },
          injectTo: 'head',
        })
        return [
          ...scripts.map((file) => link({ rel: 'modulepreload', fetchpriority: 'low', href: `/${file}` })),
          ...styles.map((file) => link({ rel: 'stylesheet', href: `/${file}` })),
        ]
      },
    },
  }
}
