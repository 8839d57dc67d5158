import { readBuildSetting } from '@/lib/build-settings'

const WORKBENCH = /^\/api\/v2\/promo-creations\/[^/?]+\/asset-workbench(\/[^?]*)?(?:\?|$)/
const QUICK_MS = 10_000
const SLOW_MS = 120_000

/** Asked again and again until something has happened. */
const QUICK_READS = /^\/(uses|selections\/(confirm|bind|publish))\/[^/]+$/
const SLOW_READS =
  /^$|^\/(entry|person-entry|uses)$|^\/(persons|person-preparations|person-use-views|use-views)(\/|$)|^\/results\/[^/]+\/candidates\/[^/]+\/[^/]+\/media\/[^/]+$/
const SLOW_QUERIES = /^\/(candidates\/(query|preview)|results\/preview|preparation-snapshots\/(query|prepare))$/

/** A server is the same one at every port. */
const plainOrigin = (origin: string): string =>
  origin
    .trim()
    .toLowerCase()
    .replace(/(:\d{1,5})?\/?$/, '')

/** How long the assets of a production may take to answer; undefined leaves it to the client. */
export function assetWorkbenchRouteTimeout(
  path: string,
  method: string,
  origin: string,
  slowOrigins = readBuildSetting('LUMO_PROMO_SLOW_ORIGINS'),
): number | undefined {
  const match = WORKBENCH.exec(path)
  if (!match) return undefined
  const route = match[1] ?? ''
  if (method === 'GET' && QUICK_READS.test(route)) return QUICK_MS
  const isSlow = slowOrigins.split(',').filter(Boolean).map(plainOrigin).includes(plainOrigin(origin))
  const takesLong = method === 'GET' ? SLOW_READS.test(route) : method === 'POST' && SLOW_QUERIES.test(route)
  return isSlow && takesLong ? SLOW_MS : undefined
}
