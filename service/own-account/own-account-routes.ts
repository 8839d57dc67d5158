/*
 * Joins the route tables of this folder into one for the app and one for development tools. Keys
 * are method and path, so if two tables shared a key, the one spread later would silently win.
 */
import type { Routes } from '../router'
import { appUpdateRoutes, appUpdateTools } from './app-update-routes'
import { authorizationRoutes } from './authorization-routes'
import { blacklistRoutes } from './blacklist-routes'
import { closureRoutes, closureTools } from './closure-routes'
import { deviceRoutes } from './device-routes'
import { phoneChangeRoutes } from './phone-change-routes'
import { preferenceRoutes } from './preference-routes'
import { profileEditRoutes } from './profile-edit-routes'

/** What people change about their own account. */
export const ownAccountRoutes: Routes = {
  ...appUpdateRoutes,
  ...authorizationRoutes,
  ...blacklistRoutes,
  ...closureRoutes,
  ...deviceRoutes,
  ...phoneChangeRoutes,
  ...preferenceRoutes,
  ...profileEditRoutes,
}

/**
 * Kept apart from the table above, so the two can be mounted separately.
 */
export const ownAccountTools: Routes = { ...appUpdateTools, ...closureTools }
