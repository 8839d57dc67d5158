import { BUILD_SETTINGS } from '@/lib/build-settings'
import { isAbsoluteHttpUrl } from '@/lib/http-url'
import {
  createServiceLaneSwitcher,
  isAlipaySandboxBuild,
  type ConsumerServiceScope,
  type ServiceLaneSwitcher,
} from './service-lanes'

export type { ConsumerServiceScope, ServiceLane } from './service-lanes'

export interface ResolvedRuntime {
  readonly mode: 'api'
  /** As it was set; "" means the page's own origin. */
  readonly apiBaseUrl: string
}

export interface RuntimeOptions {
  nativePlatform?: string
  allowRelativeApiBaseUrl?: boolean
}

type Settings = Readonly<Partial<Record<'LUMO_API_BASE_URL' | 'REVIEW_API_ORIGIN' | 'BUILD_PLATFORM', string>>>

/** Throws when the build's settings name no service that the app could reach. */
export function resolveRuntime(
  settings: Settings,
  { nativePlatform, allowRelativeApiBaseUrl = true }: RuntimeOptions = {},
): ResolvedRuntime {
  const platform = nativePlatform || settings.BUILD_PLATFORM
  const apiBaseUrl = settings.LUMO_API_BASE_URL
  if (apiBaseUrl === undefined) {
    throw new Error(
      "LUMO runtime: LUMO_RUNTIME_MODE=api requires LUMO_API_BASE_URL to be set (use an absolute URL, or '' to rely on the same-origin '/api' proxy).",
    )
  }
  const received = `received ${JSON.stringify(apiBaseUrl)}.`
  const isAbsolute = isAbsoluteHttpUrl(apiBaseUrl)
  if (platform && platform !== 'h5' && !isAbsolute) {
    throw new Error(
      `LUMO runtime: native builds (BUILD_PLATFORM=${platform}) require an absolute LUMO_API_BASE_URL; ${received}`,
    )
  }
  if (!allowRelativeApiBaseUrl && !isAbsolute && apiBaseUrl !== '') {
    throw new Error(`LUMO runtime: relative LUMO_API_BASE_URL is not allowed by policy; ${received}`)
  }
  return { mode: 'api', apiBaseUrl }
}

/** The service that the app talks to. Without a review origin there is one scope for the whole life of the app. */
export function createServiceRuntime(settings: Settings, hasLanes: boolean) {
  const runtime = resolveRuntime(settings)
  const lanes: ServiceLaneSwitcher | null =
    hasLanes && settings.REVIEW_API_ORIGIN
      ? createServiceLaneSwitcher({
          productionOrigin: runtime.apiBaseUrl,
          reviewOrigin: settings.REVIEW_API_ORIGIN,
        })
      : null
  const onlyScope: ConsumerServiceScope = Object.freeze({
    lane: 'production',
    origin: runtime.apiBaseUrl,
    generation: 0,
  })
  const captureScope = (): ConsumerServiceScope => lanes?.capture() ?? onlyScope

  return {
    runtime,
    lanes,
    captureScope,
    assertScope(scope: ConsumerServiceScope): void {
      if (!isCurrent(scope)) throw new Error('consumer_service_changed')
    },
    /** The callback runs when the app moves to another service. Gives the way to withdraw it. */
    registerCancellation: (callback: () => unknown): (() => void) =>
      lanes?.registerCancellation(callback) ?? (() => undefined),
  }

  function isCurrent(scope: ConsumerServiceScope): boolean {
    try {
      return captureScope() === scope
    } catch {
      return false
    }
  }
}

/** Says which service the app talks to. */
export type ServiceRuntime = ReturnType<typeof createServiceRuntime>

export const consumerService = createServiceRuntime(BUILD_SETTINGS, __PHONE__ && !isAlipaySandboxBuild())

export const runtimeMode = 'api'
export const resolvedRuntime = consumerService.runtime
export const getResolvedRuntime = (): ResolvedRuntime => resolvedRuntime
export const apiBaseUrl = (): string => captureConsumerScope().origin
export const captureConsumerScope = consumerService.captureScope
/** Throws "consumer_service_changed" when the app talks to another service by now. */
export const assertConsumerScope = consumerService.assertScope
export const registerConsumerCancellation = consumerService.registerCancellation
/** The lane switcher; null in a build that has only one service. */
export const consumerServiceContext = consumerService.lanes
