import { createHash } from 'node:crypto'
import * as v from 'valibot'
import { MEDIA_ORIGIN } from '../../dev/media-places'
import { checked } from '../promo/checked'
import { success } from '../replies'
import type { Routes } from '../router'
import { updateSchema, type AnnouncedUpdate } from './announced-update'

/** Its first line says which version it is; the rest is there to be downloaded. */
const packageOf = (version: number): string => `tavlo ${version}\n${'新的页面和脚本。'.repeat(20_000)}`

/** A version that phones can install. With `isBroken` its bytes aren't those that were announced. */
const packageSchema = v.strictObject({ package: v.pipe(v.number(), v.integer()), isBroken: v.optional(v.boolean()) })

function announce({ package: version, isBroken }: v.InferOutput<typeof packageSchema>): AnnouncedUpdate {
  const digest = createHash('md5')
    .update(packageOf(isBroken ? version + 1 : version))
    .digest('hex')
  return {
    hasUpdate: true,
    latestVersion: `1.0.${version}`,
    latestVersionCode: version,
    forceUpdate: false,
    updateType: 'wgt',
    title: null,
    changelog: '首映礼更快开场，修复了几个小问题',
    fileSize: '0.5 MB',
    wgtUrl: `${MEDIA_ORIGIN}/app-packages/${version}.wgt`,
    md5: digest,
    nativeMinVersionCode: 1,
    nativeMaxVersionCode: 999,
  }
}

export const appUpdateRoutes: Routes = {
  'GET /api/v1/app/check-update': ({ world, url }) => {
    const { appUpdate } = world
    const isNewer = appUpdate && appUpdate.latestVersionCode > Number(url.searchParams.get('versionCode'))
    return success(isNewer ? appUpdate : { hasUpdate: false })
  },
  'GET /media/app-packages/:version.wgt': ({ params }) =>
    new Response(packageOf(Number(params.version)), { headers: { 'Access-Control-Allow-Origin': '*' } }),
}

export const appUpdateTools: Routes = {
  /** Announces a new version, such as `{"package": 140}`; an empty record takes it back. */
  'POST /dev/app-update': ({ world, body }) => {
    if ('package' in body) world.appUpdate = announce(checked(packageSchema, body))
    else world.appUpdate = Object.keys(body).length > 0 ? checked(updateSchema, body) : undefined
    return success({})
  },
}
