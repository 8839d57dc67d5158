import { readBuildSetting } from './build-settings'

export type EnvironmentName = 'production' | 'test' | 'staging'

interface EnvironmentOrigins {
  /** The service. */
  readonly api: string
  /** The creators' web site. */
  readonly pc: string
  /** The pages that shared links open. */
  readonly share: string
  /** The web build of this app. */
  readonly h5: string
}

/** A local service takes the place of the test environment's, so that invitations and share links work with it. */
export const ENVIRONMENT_ORIGINS: Readonly<Record<EnvironmentName, EnvironmentOrigins>> = {
  production: {
    api: 'https://api.tavlo.example',
    pc: 'https://www.tavlo.example',
    share: 'https://share.tavlo.example',
    h5: 'https://m.tavlo.example',
  },
  test: {
    api: readBuildSetting('LUMO_API_BASE_URL_TEST'),
    pc: 'https://www.test.tavlo.example',
    share: 'https://m.test.tavlo.example',
    h5: 'https://m.test.tavlo.example',
  },
  staging: {
    api: 'https://api.staging.tavlo.example',
    pc: 'https://www.staging.tavlo.example',
    share: 'https://m.staging.tavlo.example',
    h5: 'https://m.staging.tavlo.example',
  },
}

const ENVIRONMENT_NAMES: readonly EnvironmentName[] = ['production', 'test', 'staging']

/** With a page's origin, that page must belong to the environment too, and the service may be the page's own. */
export function environmentForOrigin(apiOrigin: string, pageOrigin?: string): EnvironmentName | null {
  const service = normalizeOrigin(apiOrigin)
  const page = pageOrigin && normalizeOrigin(pageOrigin)
  const matches = (name: EnvironmentName): boolean => {
    const { api, pc, share, h5 } = ENVIRONMENT_ORIGINS[name]
    const pages = [h5, share, pc]
    if (page && !pages.includes(page)) return false
    return service ? [normalizeOrigin(api), ...pages].includes(service) : Boolean(page)
  }
  return ENVIRONMENT_NAMES.find(matches) ?? null
}

export function shareOriginForEnvironment(name: EnvironmentName | null): string | null {
  return name && ENVIRONMENT_ORIGINS[name].share
}

/** Whether the app's own pages, as shared links open them, live at this origin. */
export function isAppPageOrigin(origin: string, name: EnvironmentName | null): boolean {
  if (!name) return false
  const { h5, share } = ENVIRONMENT_ORIGINS[name]
  return [h5, share].includes(normalizeOrigin(origin))
}

function normalizeOrigin(origin: string): string {
  return origin.trim().toLowerCase().replace(/\/$/, '')
}
