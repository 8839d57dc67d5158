// Imports run downwards only, so whoever reads a file needs to know nothing of what stands above it.
const LAYERS = ['lib', 'platform', 'api', 'components', 'features', 'pages', 'runtime']

/**
 * Each layer gets one rule, whose target pattern is built from the names after it in LAYERS. For
 * components (index 3) that gives ^src/(features/|pages/|runtime/|[^/]+$), while for runtime
 * nothing is left but the files directly in src/. The order of LAYERS therefore decides what is
 * allowed, and a folder that isn't listed there gets no rule of its own from this.
 */
const upwards = LAYERS.map((layer, index) => ({
  name: `${layer}-imports-from-above`,
  comment: `${layer}/ may import only what stands below it. Offer a subscription or take a function instead, and let runtime/ connect the two.`,
  severity: 'error',
  from: { path: `^src/${layer}/` },
  // The files beside the folders are the app's top.
  to: { path: `^src/(${[...LAYERS.slice(index + 1).map((above) => `${above}/`), '[^/]+$'].join('|')})` },
}))

/**
 * Exceptions are made by file name: tests may import tools and development packages, and .d.ts
 * files only the latter. Moving or renaming one of the wallet files means changing its pattern
 * too. With tsPreCompilationDeps, imports of types alone count as well, so two files that share
 * only types can still form a circle.
 */
export default {
  forbidden: [
    ...upwards,
    {
      name: 'circle',
      comment: 'These files need each other. Move what both need to a third one.',
      severity: 'error',
      from: {},
      to: { circular: true },
    },
    {
      name: 'app-imports-tools',
      comment: 'Nothing that helps to develop or test the app may become part of it.',
      severity: 'error',
      from: { path: '^src/', pathNot: '[.]test[.]ts$' },
      to: { path: '^(service|dev|tests|tools|bench)/' },
    },
    {
      name: 'app-imports-development-package',
      severity: 'error',
      from: { path: '^src/', pathNot: '[.](test|d)[.]ts$' },
      to: { dependencyTypes: ['npm-dev', 'npm-no-pkg', 'core'] },
    },
    {
      name: 'wallet-opened-elsewhere',
      comment: 'Whoever opens a wallet has to ask the server afterwards, and to go on asking. Use checkoutOrder.',
      severity: 'error',
      from: {
        path: '^src/',
        pathNot:
          '^src/features/wallet/(payments/(order-checkout|point-order-checkout)|promo-support/sponsorship-payment)[.]ts$|[.]test[.]ts$',
      },
      to: { path: '^src/features/wallet/payments/(order-hand-off|pay-in-app)[.]ts$' },
    },
    { name: 'not-found', severity: 'error', from: {}, to: { couldNotResolve: true } },
  ],
  options: {
    doNotFollow: { path: 'node_modules' },
    tsPreCompilationDeps: true,
    tsConfig: { fileName: 'tsconfig.json' },
    enhancedResolveOptions: {
      extensions: ['.ts', '.vue', '.js', '.mjs', '.json'],
      exportsFields: ['exports'],
      conditionNames: ['import', 'default', 'types'],
    },
  },
}
