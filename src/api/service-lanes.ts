import { readBuildSetting } from '@/lib/build-settings'
import { createListeners } from '@/lib/listeners'

/** Which of the maker's services an account lives on. */
export type ServiceLane = 'production' | 'review'

/** What an operation starts under. The record itself is the proof: a copy of it counts as outdated. */
export interface ConsumerServiceScope {
  readonly lane: ServiceLane
  readonly origin: string
  /** Grows with each switch of the lane. */
  readonly generation: number
}

export type ReviewLaneErrorCode =
  | 'invalid_lane_origin'
  | 'insecure_lane_origin'
  | 'lane_origins_not_isolated'
  | 'lane_transition_in_progress'
  | 'stale_lane_context'
  | 'invalid_lane'
  | 'review_lane_disabled'
  | 'invalid_session_envelope'

export class ReviewLaneError extends Error {
  override readonly name = 'ReviewLaneError'

  constructor(readonly code: ReviewLaneErrorCode) {
    super(code)
  }
}

export function isServiceLane(value: unknown): value is ServiceLane {
  return value === 'production' || value === 'review'
}

/** True for a build that talks to the payment sandbox's service. It has one lane and a secure slot of its own. */
export function isAlipaySandboxBuild(
  apiBaseUrl = readBuildSetting('LUMO_API_BASE_URL'),
  sandboxOrigin = readBuildSetting('LUMO_PAYMENT_SANDBOX_ORIGIN'),
): boolean {
  const origin = apiBaseUrl.toLowerCase().replace(/\.?(:0*443)?\/?$/, '')
  return sandboxOrigin !== '' && origin === sandboxOrigin
}

const ORIGIN_PATTERN = /^(https?):\/\/(\[[\da-f:]+\]|[a-z\d.-]+)(?::(\d{1,5}))?\/?$/
const LABEL_PATTERN = /^[a-z\d]([a-z\d-]{0,61}[a-z\d])?$/
const MAX_ORIGIN_LENGTH = 2048
const MAX_HOST_LENGTH = 253

/** Gives an https origin in the one form in which origins are compared. */
export function normalizeLaneOrigin(text: string): string {
  const [, scheme, host = '', port = '443'] = ORIGIN_PATTERN.exec(text.toLowerCase()) ?? []
  const isPossible = scheme && text.length <= MAX_ORIGIN_LENGTH && Number(port) > 0
  const origin = isPossible ? parseOrigin(`https://${host}:${port}`) : null
  if (!origin || !(host.startsWith('[') || isPlainHostName(host, origin))) {
    throw new ReviewLaneError('invalid_lane_origin')
  }
  if (scheme !== 'https') throw new ReviewLaneError('insecure_lane_origin')
  return origin.origin
}

function parseOrigin(text: string): URL | null {
  try {
    return new URL(text)
  } catch {
    return null
  }
}

/** Browsers also read "127.1" and "0x7f.0.0.1" as addresses; a host that they would rewrite is refused. */
function isPlainHostName(host: string, parsed: URL): boolean {
  const hasValidLabels = host.split('.').every((label) => LABEL_PATTERN.test(label))
  return hasValidLabels && host.length <= MAX_HOST_LENGTH && parsed.hostname === host
}

export interface ServiceLaneSwitcher {
  readonly reviewEnabled: boolean
  capture(): ConsumerServiceScope
  assertCurrent(scope: ConsumerServiceScope): void
  /** The callback runs once: at the next switch, or at once when the scope is outdated. Gives the way to withdraw it. */
  registerCancellation(callback: () => unknown, scope?: ConsumerServiceScope): () => void
  originForLane(lane: ServiceLane): string
  switchLane(lane: ServiceLane): ConsumerServiceScope
  subscribe(listener: (scope: ConsumerServiceScope) => unknown): () => void
}

export function createServiceLaneSwitcher(origins: {
  productionOrigin: string
  reviewOrigin?: string
}): ServiceLaneSwitcher {
  const production = normalizeLaneOrigin(origins.productionOrigin)
  const review = origins.reviewOrigin === undefined ? undefined : normalizeLaneOrigin(origins.reviewOrigin)
  if (production === review) throw new ReviewLaneError('lane_origins_not_isolated')

  let current: ConsumerServiceScope = Object.freeze({ lane: 'production', origin: production, generation: 0 })
  let phase: 'idle' | 'cancelling' | 'telling' = 'idle'
  let cancellations = new Set<() => void>()
  const listeners = createListeners<[scope: ConsumerServiceScope]>()

  function capture(): ConsumerServiceScope {
    if (phase === 'cancelling') throw new ReviewLaneError('lane_transition_in_progress')
    return current
  }

  function originForLane(lane: ServiceLane): string {
    if (!isServiceLane(lane)) throw new ReviewLaneError('invalid_lane')
    const origin = lane === 'production' ? production : review
    if (!origin) throw new ReviewLaneError('review_lane_disabled')
    return origin
  }

  return {
    reviewEnabled: review !== undefined,
    capture,
    originForLane,
    assertCurrent(scope) {
      if (phase === 'cancelling' || scope !== current) throw new ReviewLaneError('stale_lane_context')
    },
    registerCancellation(callback, scope = capture()) {
      const cancel = (): void => runGuarded(callback)
      if (phase === 'cancelling' || scope !== current) cancel()
      else cancellations.add(cancel)
      return () => void cancellations.delete(cancel)
    },
    switchLane(lane) {
      const origin = originForLane(lane)
      if (phase !== 'idle') throw new ReviewLaneError('lane_transition_in_progress')
      if (lane === current.lane) return current
      phase = 'cancelling'
      const cancelled = cancellations
      cancellations = new Set()
      for (const cancel of cancelled) cancel()
      current = Object.freeze({ lane, origin, generation: current.generation + 1 })
      phase = 'telling'
      const scope = current
      listeners.tell(scope)
      phase = 'idle'
      return scope
    },
    subscribe: (listener) => listeners.add((scope) => runGuarded(() => listener(scope))),
  }
}

/** A callback that throws or rejects doesn't stop the switch half-way. */
function runGuarded(callback: () => unknown): void {
  try {
    void Promise.resolve(callback()).catch(() => undefined)
  } catch {
    // See above.
  }
}
