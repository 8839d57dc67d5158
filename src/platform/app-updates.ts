import { shellModule, type UpdateModule } from './shell'

export type { UpdateModule }

/** Null where the app can't renew itself. */
export const updateModule = (): UpdateModule | null => shellModule('updates') ?? null
