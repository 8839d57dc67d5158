import { success } from './replies'
import type { Routes } from './router'

export const appVersionRoutes: Routes = {
  /** There is no app to install from here. */
  'GET /api/v1/app/install/:os': () => success({ available: false }),
}
