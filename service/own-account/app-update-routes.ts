import { checked } from '../promo/checked'
import { success } from '../replies'
import type { Routes } from '../router'
import { updateSchema } from './announced-update'

export const appUpdateRoutes: Routes = {
  'GET /api/v1/app/check-update': ({ world, url }) => {
    const { appUpdate } = world
    const isNewer = appUpdate && appUpdate.latestVersionCode > Number(url.searchParams.get('versionCode'))
    return success(isNewer ? appUpdate : { hasUpdate: false })
  },
}

export const appUpdateTools: Routes = {
  /** Announces a new version; an empty record takes it back. */
  'POST /dev/app-update': ({ world, body }) => {
    world.appUpdate = Object.keys(body).length > 0 ? checked(updateSchema, body) : undefined
    return success({})
  },
}
